#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/model/social/markdown.h"
#include "core/model/social/report.h"

// What forms check while the reader types, and the core again before it sends.
namespace model {

struct MyProfile;

struct ProfileInput {
  std::string handle, display_name, bio;
  std::optional<AccountVisibility> account_visibility{};
  std::optional<Audience> default_audience{};
  std::optional<bool> discoverable{};
  bool operator==(const ProfileInput&) const = default;
};
ProfileInput profile_input(const MyProfile& profile);          // what the form shows of it
core::Result<ProfileInput> clean_profile(ProfileInput input);  // issues of "handle", "display_name", "bio"
std::vector<core::FieldIssue> validate_profile(const ProfileInput& input);

core::Result<std::string> check_handle(std::string_view typed);    // one to look for; an issue of "handle"
core::Result<std::uint8_t> check_rating(std::int64_t half_stars);  // 2 to 10; an issue of "half_stars"

struct ReviewCheck {
  std::vector<core::FieldIssue> issues;  // of "body"
  std::vector<TextBlock> preview;
  std::uint32_t spoiler_spans = 0;
  std::size_t chars = 0, max_chars = longest_post;
  bool operator==(const ReviewCheck&) const = default;
};
ReviewCheck check_review(std::string_view body);

struct ProgressNoteCheck {
  std::size_t count = 0, max = 0;
  std::optional<std::string> error;
  bool operator==(const ProgressNoteCheck&) const = default;
};
ProgressNoteCheck check_progress_note(std::string_view note);

struct ReportReasonOption {
  ReportReason reason{};
  std::string_view label;
};
std::span<const ReportReasonOption> report_reasons();

}  // namespace model
