/*
 * Decides what a reader may do in a club, whether a schedule holds together, how far along it a
 * reader is, and how a poll stands. A Schedule is built here only by check_schedule, which
 * schedule_of also goes through; the questions asked of a schedule rely on what it has proved,
 * that there is a section and that the due dates are in order. No state is kept between calls, and
 * tally alone changes its argument.
 */
#include "core/model/clubs/rules.h"

#include <algorithm>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/model/clubs/fields.h"

namespace model {
namespace {

using core::Day;
using core::FieldIssue;

constexpr std::size_t longest_label = 120;
constexpr char bad_date[] = "dates must be YYYY-MM-DD";
constexpr char finish_before_start[] = "the finish-by date must not be before the start date";

std::unexpected<core::CoreError> invalid(std::string field, std::string message) {
  return std::unexpected(core::CoreError::invalid({{std::move(field), std::move(message)}}));
}

std::string section_field(std::size_t index, const char* part) { return "sections." + std::to_string(index) + part; }

// The field counts from 0 and the message from 1: index 2 gives "sections.2.due_on" and "section
// 3: ".
std::unexpected<core::CoreError> invalid_section(std::size_t index, const char* part, const char* message) {
  return invalid(section_field(index, part), "section " + std::to_string(index + 1) + ": " + message);
}

// Each by itself.
core::Result<std::vector<Schedule::Section>> read_sections(const std::vector<ClubSectionInput>& typed) {
  // Holds only sections whose label and date are both good. It is given out only when there are no
  // issues, so its indexes then match the typed ones.
  std::vector<Schedule::Section> sections;
  std::vector<FieldIssue> issues;
  for (std::size_t index = 0; index < typed.size(); ++index) {
    const auto label = check_line(typed[index].label, "section label", longest_label, false);
    const auto due = core::parse_day(core::trim(typed[index].due_on));
    if (!label) issues.push_back({section_field(index, ".label"), label.error()});
    if (!due) issues.push_back({section_field(index, ".due_on"), bad_date});
    if (label && due) sections.push_back({*label, *due, typed[index].end_percent});
  }
  if (!issues.empty()) return std::unexpected(core::CoreError::invalid(std::move(issues)));
  return sections;
}

}  // namespace

bool is_member(const Club& club) { return club.me && club.me->state == MemberState::active; }
bool shares_progress(const Club& club) { return is_member(club) && club.me->share_progress; }
// Rests on the order of the values of Role. Equals do not outrank each other.
bool outranks(Role actor, Role other) { return actor > other; }

ClubPermissions permissions(const Club& club) {
  const bool is_public = club.visibility == ClubVisibility::public_;
  // Who is not an active member gets the card at most. A banned reader is refused even that, in a
  // public club too; another with a `me` sees it even in a private one.
  if (!is_member(club)) return {.see_card = club.me ? club.me->state != MemberState::banned : is_public};
  const bool leads = club.me->role != Role::member, owns = club.me->role == Role::owner;
  // Filled by position, so this must follow the order of the members of ClubPermissions. Any
  // member may invite to a public club, only those who lead to a private one.
  return {true, true, true, is_public || leads, leads, leads, leads, leads, owns, owns};
}

bool is_same_reader(std::string_view handle, const std::optional<std::string>& me) {
  // When `me` is empty or only at signs, the search gives npos, and substr would throw; the min
  // turns that into an empty name. "@@Ann" is compared as "Ann".
  return me && core::is_same_ascii(handle, me->substr(std::min(me->find_first_not_of('@'), me->size())));
}

ClubProgressValue progress_value(const ClubProgress& progress) {
  return {progress.percent, progress.finished, progress.through_section};
}

ClubProgressValue further(const ClubProgressValue& a, const ClubProgressValue& b) {
  return {std::max(a.percent, b.percent), a.finished || b.finished, std::max(a.through_section, b.through_section)};
}

std::optional<ClubProgressValue> progress_to_share(const std::optional<ClubProgressValue>& shared,
                                                   const std::optional<ClubProgressValue>& local) {
  const ClubProgressValue known = shared.value_or(ClubProgressValue());
  // Without local progress this compares the known value with itself, so there is nothing to tell.
  // With 40 percent shared, a local 30 gives nothing and a local 55 gives 55.
  const ClubProgressValue now = further(known, local.value_or(known));
  return now == known ? std::nullopt : std::optional(now);
}

std::uint32_t Schedule::section_for_day(Day day) const {
  // Finds the first section due on this day or later, which works only because the due dates are
  // in order.
  const auto due = std::ranges::lower_bound(sections, day, {}, &Section::due_on);
  // After the last due date the last section stays the answer: of three, 3 - 1 gives index 2. This
  // needs at least one section, or the result would wrap around.
  return static_cast<std::uint32_t>(due - sections.begin() - (due == sections.end()));
}

bool Schedule::reached(std::size_t section, const ClubProgressValue& progress) const {
  // Ends the counting loop in pace, and catches the index that thread_unlocked gets from size() -
  // 1 when there are no sections.
  if (section >= sections.size()) return false;
  const auto& end = sections[section].end_percent;
  // The test of `end` is needed because any number compares as greater than an empty optional;
  // without it, chapter sections would count as reached.
  return progress.finished || progress.through_section >= section || (end && progress.percent >= end);
}

Pace Schedule::pace(Day today, const ClubProgressValue& progress) const {
  if (progress.finished) return {Pace::finished};
  if (today < starts_on) return {Pace::not_started};
  // A section due today is not yet counted as due. `done` counts from the first section and stops
  // at the first one not reached. With 3 due and 1 done the reader is 2 behind.
  std::uint32_t due = 0, done = 0;
  while (due < sections.size() && sections[due].due_on < today) ++due;
  while (reached(done, progress)) ++done;
  if (done == due) return {Pace::on_track};
  return done > due ? Pace{Pace::ahead, done - due} : Pace{Pace::behind, due - done};
}

// Works in stages, each relying on the one before: the sections by themselves, the two dates,
// their order, the number of sections, then the sections against each other. The first stage that
// fails gives the issues.
core::Result<Schedule> check_schedule(const ClubScheduleInput& form) {
  const auto sections = read_sections(form.sections);
  if (!sections) return std::unexpected(sections.error());
  const auto start = core::parse_day(core::trim(form.starts_on)), finish = core::parse_day(core::trim(form.finish_by));
  if (!start || !finish) return invalid(start ? "finish_by" : "starts_on", bad_date);
  if (*finish < *start) return invalid("finish_by", finish_before_start);
  if (sections->empty() || sections->size() > most_sections)
    return invalid("sections", "a schedule needs between 1 and " + std::to_string(most_sections) + " sections");

  // The lowest date the next section may have. Equal dates pass, so two sections may be due on one
  // day.
  Day due = *start;
  std::uint8_t end = 0;
  for (std::size_t index = 0; index < sections->size(); ++index) {
    const Schedule::Section& section = (*sections)[index];
    if (section.due_on < due || section.due_on > *finish)
      return invalid_section(index, ".due_on", "due dates must be in order, between the start and the finish-by date");
    due = section.due_on;
    if (form.mode == SectionMode::chapters) {
      if (section.end_percent) return invalid_section(index, ".end_percent", "chapter sections don't take a percent");
      continue;
    }
    // A missing percent compares as less than `end` and is refused here, so it can be dereferenced
    // below. 30, 60, 100 passes; 50, 50, 100 fails at the second, and 40, 90 at the last.
    if (section.end_percent <= end || section.end_percent > 100 ||
        (index + 1 == sections->size() && section.end_percent != 100))
      return invalid_section(index, ".end_percent", "percent sections need an end percent that rises to 100");
    end = *section.end_percent;
  }
  return Schedule{*start, *finish, form.mode, *sections};
}

std::optional<Schedule> schedule_of(const ClubPick& pick) {
  ClubScheduleInput input{pick.starts_on, pick.finish_by, pick.mode};
  for (const ClubSection& section : pick.sections)
    input.sections.push_back({section.label, section.due_on, section.end_percent});
  // A pick whose stored dates or sections break the rules counts as having no schedule.
  auto schedule = check_schedule(input);
  return schedule ? std::optional(*std::move(schedule)) : std::nullopt;
}

core::Result<Day> check_day(std::string_view typed, const std::string& field) {
  if (const auto day = core::parse_day(core::trim(typed))) return *day;
  return invalid(field, "Use a date like 2026-11-21.");
}

core::Result<std::vector<ClubSectionInput>> default_schedule(std::string_view starts_on, std::string_view finish_by,
                                                             std::uint32_t wanted, SectionMode mode) {
  const auto start = check_day(starts_on, "starts_on"), finish = check_day(finish_by, "finish_by");
  if (!start || !finish) return std::unexpected(start ? finish.error() : start.error());
  if (*finish < *start) return invalid("finish_by", finish_before_start);

  const int count = static_cast<int>(std::clamp(wanted, 1u, most_sections));
  std::vector<ClubSectionInput> sections;
  for (int part = 1; part <= count; ++part) {
    // Adding half the count rounds to the nearest day: 10 days in 3 parts fall due after 3, 7 and
    // 10. The last part always lands on the finish date.
    const std::string due = core::day_text(*start + ((*finish - *start) * part + std::chrono::days(count / 2)) / count);
    // Each part starts where the one before ended: three parts give 0–33, 33–66 and 66–100. With
    // at most 52 parts the ends always rise, as check_schedule demands.
    const int from = 100 * (part - 1) / count, to = 100 * part / count;
    if (mode == SectionMode::chapters)
      sections.push_back({"Part " + std::to_string(part), due});
    else
      sections.push_back({std::to_string(from) + "–" + std::to_string(to) + "%", due, static_cast<std::uint8_t>(to)});
  }
  return sections;
}

bool thread_unlocked(ThreadKind kind, std::optional<std::uint32_t> section, const std::optional<Schedule>& schedule,
                     const ClubProgressValue& progress) {
  if (kind == ThreadKind::general) return true;
  // Stays locked without a schedule or a section number, even for a reader who has finished.
  if (kind == ThreadKind::section) return schedule && section && schedule->reached(*section, progress);
  // Who reads on paper can only mark the parts, and has read the book with the last.
  return progress.finished || (schedule && schedule->reached(schedule->sections.size() - 1, progress));
}

void tally(ClubPoll& poll) {
  auto& rows = poll.nominations;
  std::ranges::sort(rows, [](const ClubNomination& a, const ClubNomination& b) {
    // Approvals are swapped between the sides to put the most first. Equal counts go by the
    // smaller created_at, then by id, so the order does not depend on how the rows came in.
    return std::tie(b.approvals, a.created_at, a.id) < std::tie(a.approvals, b.created_at, b.id);
  });
  // Equal approvals share a rank and the next rank skips: 5, 5, 3 gives 1, 1, 3. This needs the
  // sorted order.
  for (std::uint32_t at = 0; at < rows.size(); ++at)
    rows[at].rank = at > 0 && rows[at].approvals == rows[at - 1].approvals ? rows[at - 1].rank : at + 1;
  const bool has_leader = !rows.empty() && rows[0].approvals > 0;
  // With no approvals there is no leader, and an earlier winner is cleared. In a tie the first row
  // is still named, and `tied` tells of it.
  poll.winner_nomination_id = has_leader ? std::optional(rows[0].id) : std::nullopt;
  poll.tied = has_leader && rows.size() > 1 && rows[1].rank == 1;
}

}  // namespace model
