/*
 * Words club records as short English strings for screens, and turns typed or pasted text into a
 * search query or a club id. The functions keep no state and read no clock, so the same arguments
 * give the same text; whoever needs the date passes it in. Those that return an optional leave it
 * empty when there is nothing to show.
 */
#include "core/model/clubs/texts.h"

#include <utility>
#include <vector>

#include "core/base/enumeration.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/social/share.h"

namespace model {
namespace {

constexpr std::uint64_t nearly_full = 5;  // places left
constexpr std::size_t most_friends_named = 3, longest_query = 80;

// Blank names are skipped, so the result can be shorter than `people`, or empty. friends_text
// makes up for the skipped ones by counting them among the others.
std::vector<std::string> named_friends(const ClubFriends& friends) {
  std::vector<std::string> names;
  for (const ProfileSummary& person : friends.people)
    if (!core::trim(person.display_name).empty() && names.size() < most_friends_named)
      names.push_back(person.display_name);
  return names;
}

}  // namespace

std::string_view club_role_label(Role role) {
  static constexpr std::string_view labels[] = {"Member", "Moderator", "Owner"};
  return core::row_of(labels, role);
}

std::string_view club_mod_action_label(ClubModAction action) {
  static constexpr std::string_view labels[] = {"Hid a post",        "Restored a post",  "Locked a thread",
                                                "Unlocked a thread", "Removed a member", "Restored a member",
                                                "Banned a member",   "Unbanned a member"};
  return core::row_of(labels, action);
}

std::optional<std::string> status_label(const Club& club) {
  // Comes before the membership, so a reader invited to a club that is being deleted sees
  // "Deleting".
  if (club.state == ClubState::pending_deletion) return "Deleting";
  // A reader without a membership is handled as an active one and gets no label.
  switch (club.me ? club.me->state : MemberState::active) {
    case MemberState::invited: return "Invited";
    case MemberState::requested: return "Requested";
    case MemberState::banned: return "Banned";
    case MemberState::active: break;
  }
  return {};
}

std::string member_text(const Club& club) {
  // A cap of 0 sets no limit. With a cap of 20, 14 members give "14 members" (20 > 19), and 15
  // give "15 of 20 members". Adding to the count instead of subtracting it from the cap also holds
  // when a club is over its cap.
  if (club.member_cap == 0 || club.member_cap > club.member_count + nearly_full)
    return core::counted(club.member_count, "member");
  return std::to_string(club.member_count) + " of " + std::to_string(club.member_cap) +
         (club.member_count == 1 ? " member" : " members");
}

std::string join_message(const ClubJoinResult& outcome) {
  // Every result other than a request reads as having joined.
  if (outcome.result == JoinResult::requested) return "Request sent. A moderator will let you in.";
  return "You joined " + outcome.club.name + ".";
}

std::string uses_text(const ClubInviteLink& link) {
  // The noun follows the limit, not the uses so far: "1 of 5 uses", "0 of 1 use".
  if (!link.max_uses) return core::counted(link.uses, "use");
  return std::to_string(link.uses) + " of " + core::counted(*link.max_uses, "use");
}

std::string rsvp_text(const RsvpCounts& counts) {
  std::vector<std::string> parts;
  // The first pair is written out to give the braced ones after it their type. Answers that nobody
  // gave are left out.
  for (const auto& [count, words] :
       {std::pair(counts.yes, " going"), {counts.maybe, " maybe"}, {counts.no, " can't go"}})
    if (count > 0) parts.push_back(std::to_string(count) + words);
  return parts.empty() ? "No replies yet" : core::joined(parts, " · ");
}

std::string pace_text(const Pace& pace) {
  switch (pace.kind) {
    case Pace::not_started: return "Starts soon";
    case Pace::finished: return "Finished";
    case Pace::behind: return core::counted(pace.sections, "section") + " behind";
    case Pace::ahead: return core::counted(pace.sections, "section") + " ahead";
    case Pace::on_track: break;
  }
  return "On track";
}

std::string due_text(std::int64_t days) {
  // The sign is turned before the cast, as a negative number would become a huge unsigned one: -2
  // gives "2 days overdue".
  if (days < 0) return core::counted(static_cast<std::uint64_t>(-days), "day") + " overdue";
  return days == 0 ? "Due today" : days == 1 ? "Due tomorrow" : "Due in " + std::to_string(days) + " days";
}

std::string starts_text(std::int64_t days) {
  // Negative days also read "Starts today"; pick_due_text passes them for a pick that is still
  // upcoming after its start day.
  return days <= 0 ? "Starts today" : days == 1 ? "Starts tomorrow" : "Starts in " + std::to_string(days) + " days";
}

std::optional<std::string> pick_due_text(const ClubPickSummary& pick, core::Day today) {
  const auto start = core::parse_day(core::trim(pick.starts_on)), finish = core::parse_day(core::trim(pick.finish_by));
  // Without a readable start nothing is said, even if the finish is known.
  if (pick.state == PickState::past || !start) return {};
  // The state counts as well as the date: a pick still upcoming two days after its start gives -2
  // here.
  if (today < *start || pick.state == PickState::upcoming) return starts_text((*start - today).count());
  return finish ? std::optional(due_text((*finish - today).count())) : std::nullopt;
}

std::optional<std::string> friends_text(const ClubFriends& friends) {
  std::vector<std::string> names = named_friends(friends);
  if (names.empty()) return {};
  // Both tests are needed: one name out of a total of two gives "Ana and 1 other", which takes the
  // plural.
  const bool is_one = friends.total <= 1 && names.size() == 1;
  // `total` includes the friends already named. The comparison keeps the unsigned difference from
  // wrapping when it is lower than the number of names.
  if (friends.total > names.size()) names.push_back(core::counted(friends.total - names.size(), "other"));
  return core::listed(names) + (is_one ? " is a member" : " are members");
}

std::optional<std::string> match_text(const DiscoveredClub& found) {
  if (found.matched == ClubMatch::description) return "Matches its description";
  const auto& pick = found.club.current_pick;
  // A match on the book or author can only be explained by the current pick; other kinds of match
  // get no text.
  if (!pick || (found.matched != ClubMatch::book && found.matched != ClubMatch::author)) return {};
  const bool names_author = found.matched == ClubMatch::author && !pick->authors.empty();
  return "Reading " + pick->work.title + (names_author ? " by " + pick->authors[0] : "");
}

std::optional<std::string> club_search_query(std::string_view typed) {
  // Collapsed before it is cut, so that surplus blanks do not use up the permitted length.
  const std::string words = core::collapse(typed);
  return words.empty() ? std::nullopt : std::optional(std::string(core::cut(words, longest_query)));
}

// Nothing of the reader's own membership goes into the card, and each visibility but public_
// becomes false.
SharedClub shared_club(const Club& club) {
  return {club.id,
          club.name,
          club.description,
          club.emoji,
          club.visibility == ClubVisibility::public_,
          club.member_count,
          club.current_pick ? std::optional(club.current_pick->work.title) : std::nullopt};
}

std::optional<Id> parse_club_page_link(std::string_view input) {
  const std::size_t start = input.find("/clubs/");
  // An invitation also contains "/clubs/" but does not name a club's page, so it is refused here.
  if (start == input.npos || input.contains("/clubs/join/")) return {};
  const std::string_view path = input.substr(start);
  // Whatever precedes "/clubs/" is already gone; now a query or fragment goes too:
  // "/clubs/abc?tab=1" becomes "/clubs/abc".
  const auto target = parse_share_link(path.substr(0, path.find_first_of("?#")));
  return target && target->kind == ShareTarget::club ? std::optional(Id::parse(target->id)) : std::nullopt;
}

}  // namespace model
