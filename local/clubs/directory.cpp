// How public clubs are found.
#include "core/base/text.h"
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

using model::ClubMatch;
using model::DiscoveredClub;
using Found = std::vector<DiscoveredClub>;

constexpr std::size_t friends_on_card = 3;

// Counts the active members who show their membership and whom the viewer follows. The total goes
// on past the people listed: with five such friends, people holds the first three and total is 5.
// With none the answer is empty rather than a count of zero, so callers can test it as a yes or
// no.
std::optional<model::ClubFriends> friends_in(const Club& club) {
  const Community& community = club.community;
  model::ClubFriends friends;
  for (const Member& member : club.members) {
    if (member.record.state != MemberState::active || !member.record.show_membership ||
        !community.is(community.viewer, social::Tie::follows, member.reader))
      continue;
    if (++friends.total <= friends_on_card) friends.people.push_back(community.summary(member.reader));
  }
  return friends.total > 0 ? std::optional(friends) : std::nullopt;
}

// Clubs marked for purging are left out, and so are those whose card the viewer may not see. The
// sort is stable, and what callers do afterwards keeps the order of equals, so size still decides
// between ties in the lists made from this one.
Found directory(const Community& community) {  // the largest first
  Found all;
  for (const Club& club : all_clubs(community))
    if (club.record.visibility == model::ClubVisibility::public_ && !club.record.purge_after &&
        club.may(&May::see_card))
      all.push_back({club.card(), friends_in(club)});
  std::ranges::stable_sort(all, std::greater(), [](const DiscoveredClub& found) { return found.club.member_count; });
  return all;
}

// The query must arrive in lower case, as only the club's texts are lowered here. The first test
// that holds decides. For a club named "Night Readers", "night" gives name_prefix, "read" gives
// name_word, and "eade" gives name_fuzzy unless the current pick's title or an author has it. A
// blank query matches every club by its name.
std::optional<ClubMatch> match(const model::Club& club, const std::string& query) {
  const auto has_it = [&](const std::string& text) { return core::lower(text).contains(query); };
  const std::string name = core::lower(club.name);
  if (name.starts_with(query)) return name == query ? ClubMatch::name : ClubMatch::name_prefix;
  if (name.contains(' ' + query)) return ClubMatch::name_word;
  if (club.current_pick && has_it(club.current_pick->work.title)) return ClubMatch::book;
  if (club.current_pick && std::ranges::any_of(club.current_pick->authors, has_it)) return ClubMatch::author;
  if (name.contains(query)) return ClubMatch::name_fuzzy;
  return has_it(club.description) ? std::optional(ClubMatch::description) : std::nullopt;
}

Found matching(const Asked& asked) {  // the best match first
  Found all = directory(asked);
  for (DiscoveredClub& found : all)
    found.matched = match(found.club, core::lower(core::trim(asked.request.query["q"])));
  // Must come before the sort, since an empty optional would sort ahead of every real match. The
  // sort itself goes by the values of ClubMatch, so reordering that enum changes the ranking.
  std::erase_if(all, [](const DiscoveredClub& found) { return !found.matched; });
  std::ranges::stable_sort(all, {}, &DiscoveredClub::matched);
  return all;
}

model::Page<model::Club> discover(Asked& asked) {
  std::vector<model::Club> cards;
  for (const DiscoveredClub& found : matching(asked)) cards.push_back(found.club);
  return page_of(asked, cards);
}

model::Page<DiscoveredClub> all_that(const Asked& asked, const std::function<bool(const DiscoveredClub&)>& is_wanted) {
  Found all = directory(asked);
  std::erase_if(all, std::not_fn(is_wanted));
  return page_of(asked, all);
}

}  // namespace

Found clubs_to_join(const Community& community) {
  Found all = directory(community);
  std::erase_if(all, [](const DiscoveredClub& found) {
    return found.club.me || found.club.member_count >= found.club.member_cap;
  });
  // Stable, so both halves keep the largest clubs first.
  std::ranges::stable_partition(all, [](const DiscoveredClub& found) { return found.friends.has_value(); });
  return all;
}

std::vector<model::ClubSuggestion> suggestions(const Community& community) {
  std::vector<model::ClubSuggestion> all;
  // Days compare as text, year first. With sections due on 2024-05-01, 2024-05-08 and 2024-05-15,
  // the 8th as today counts one as over, because a section due today is still open.
  const std::string today = core::day_text(core::local_day(community.now_ms));
  for (const DiscoveredClub& found : clubs_to_join(community)) {
    if (!found.friends || !found.club.current_pick) continue;
    // The club is opened for the pick's sections and the next meeting. The card was just seen to
    // have a current pick, so the pointer is followed without another test.
    const Club club = open(community, found.club.id, &May::see_card);
    const model::ClubPick& pick = club.current_pick()->record;
    all.push_back({"club:" + club.id().text(), "Readers you follow are in this club", found.club, found.friends,
                   pick.work, pick.sections.size(),
                   std::ranges::count_if(pick.sections, [&](const auto& section) { return section.due_on < today; })});
    if (const Meeting* meeting = club.next_meeting()) all.back().next_meeting_at = meeting->record.starts_at;
  }
  return all;
}

void add_directory(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/search", [](Asked& asked) { return page_of(asked, matching(asked)); });
  add(routes, "GET /clubs/discover", discover);
  add(routes, "GET /clubs/friends", [](Asked& asked) {
    return all_that(asked, [](const DiscoveredClub& found) { return found.friends && !model::is_member(found.club); });
  });
  add(routes, "GET /clubs/popular", [](Asked& asked) {
    return all_that(asked, [](const DiscoveredClub& found) { return !model::is_member(found.club); });
  });
  add(routes, "GET /works/{id}/clubs", [](Asked& asked) {
    return all_that(asked, [work = asked.request.id()](const DiscoveredClub& found) {
      return found.club.current_pick && found.club.current_pick->work.id == work;
    });
  });
}

}  // namespace local::clubs
