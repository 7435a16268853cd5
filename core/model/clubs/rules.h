#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/base/time.h"
#include "core/model/clubs/club.h"

// Who may do what in a club, and how far its members have read. The service applies the same.
namespace model {

inline constexpr std::uint32_t default_member_cap = 50, least_members = 2, most_members = 1000;
inline constexpr std::uint32_t most_sections = 52, most_nominations = 30, most_own_nominations = 3;
inline constexpr std::uint32_t longest_link_days = 90;

struct ClubPermissions {
  bool see_card = false, read = false, participate = false, invite = false, manage_links = false, edit = false,
       organise = false, moderate = false, change_roles = false, own = false;
  bool operator==(const ClubPermissions&) const = default;
};
ClubPermissions permissions(const Club& club);  // of its `me`
bool is_member(const Club& club);               // an active one
bool shares_progress(const Club& club);
bool outranks(Role actor, Role other);  // may remove and ban

bool is_same_reader(std::string_view handle, const std::optional<std::string>& me);  // `me` in any case, with at signs

using ClubProgressValue = PutClubProgress;
ClubProgressValue progress_value(const ClubProgress& progress);
ClubProgressValue further(const ClubProgressValue& a, const ClubProgressValue& b);  // of each part, the larger
// What the club is to be told, if anything: never less than it has.
std::optional<ClubProgressValue> progress_to_share(const std::optional<ClubProgressValue>& shared,
                                                   const std::optional<ClubProgressValue>& local);

struct Pace {
  enum Kind : std::uint8_t { not_started, finished, on_track, behind, ahead } kind{};
  std::uint32_t sections = 0;
  bool operator==(const Pace&) const = default;
};

// One that keeps the rules: 1 to 52 sections, due in their order between start and finish.
struct Schedule {
  struct Section {
    std::string label;
    core::Day due_on;
    std::optional<std::uint8_t> end_percent;
  };
  core::Day starts_on, finish_by;
  SectionMode mode{};
  std::vector<Section> sections;

  std::uint32_t section_for_day(core::Day day) const;
  bool reached(std::size_t section, const ClubProgressValue& progress) const;
  Pace pace(core::Day today, const ClubProgressValue& progress) const;
};
// Its issues are of "starts_on", "finish_by", "sections" and "sections.0.label", ".due_on", ".end_percent".
core::Result<Schedule> check_schedule(const ClubScheduleInput& form);
std::optional<Schedule> schedule_of(const ClubPick& pick);
// Equal parts.
core::Result<std::vector<ClubSectionInput>> default_schedule(std::string_view starts_on, std::string_view finish_by,
                                                             std::uint32_t sections, SectionMode mode);
core::Result<core::Day> check_day(std::string_view typed, const std::string& field);

bool thread_unlocked(ThreadKind kind, std::optional<std::uint32_t> section, const std::optional<Schedule>& schedule,
                     const ClubProgressValue& progress);

// Orders and ranks the nominations by their approvals, and names the leader.
void tally(ClubPoll& poll);

}  // namespace model
