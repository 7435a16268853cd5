#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/clubs/club.h"
#include "core/model/clubs/offline.h"
#include "core/model/social/markdown.h"

// What the sheets of clubs check while the reader types, and the core again before it sends. Each `clean_` gives what
// is sent or all issues; `issues_of(clean_club_form(form))` is what a sheet shows.
namespace model {

template <class T>
std::vector<core::FieldIssue> issues_of(const core::Result<T>& cleaned) {
  return cleaned ? std::vector<core::FieldIssue>() : cleaned.error().issues;
}

struct ClubForm {
  std::string name, description;
  std::optional<std::string> emoji;
  std::optional<ClubVisibility> visibility;
  std::optional<JoinPolicy> join_policy;
  std::optional<std::uint32_t> member_cap;
  bool operator==(const ClubForm&) const = default;
};
core::Result<CreateClub> clean_club_form(const ClubForm& form);  // "name", "description", "emoji", "member_cap"

using ClubScheduleForm = ClubScheduleInput;
ClubScheduleForm schedule_form(const ClubPick& pick);                               // what the form shows of it
core::Result<ClubScheduleInput> clean_schedule_form(const ClubScheduleForm& form);  // the issues of check_schedule
// As core::merged, also within each section. Who has divided the book anew decides about all of them.
ClubScheduleForm merged_schedule(const ClubScheduleForm& seen, ClubScheduleForm mine, const ClubScheduleForm& now);

struct ClubMeetingForm {
  std::string starts_at;  // RFC 3339
  std::optional<std::uint32_t> duration_minutes;
  std::string time_zone, location, video_url, note;
  bool operator==(const ClubMeetingForm&) const = default;
};
ClubMeetingForm meeting_form(const ClubMeeting& meeting);  // what the form shows of it
// Trimmed. Issues of "starts_at", "duration_minutes", "time_zone", "location", "video_url", "note".
core::Result<ClubMeetingForm> clean_meeting_form(const ClubMeetingForm& form);

core::Result<std::optional<std::string>> clean_nomination_note(std::string_view typed);  // "note"; a blank one is none

inline constexpr std::size_t longest_club_post = 4000;

struct ClubPostCheck {
  std::vector<core::FieldIssue> issues;  // of "quote" and "body"
  std::vector<TextBlock> preview;
  std::vector<std::string> mentions;
  std::uint32_t spoiler_spans = 0;
  std::size_t chars = 0, max_chars = longest_club_post, quote_chars = 0, quote_max_chars = 0;
  bool operator==(const ClubPostCheck&) const = default;
};
// `quote_cap` is the service's, or 0 while that is not known.
ClubPostCheck check_club_post(std::string_view body, const std::optional<ClubQuoteDraft>& quote,
                              std::uint32_t quote_cap);
core::Result<CreateClubPost> clean_post(const ClubPostInput& input, std::uint32_t quote_cap);

}  // namespace model
