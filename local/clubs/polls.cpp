// How a club chooses its next book.
#include <ranges>

#include "core/base/text.h"
#include "core/model/clubs/forms.h"
#include "local/catalog.h"
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

constexpr std::uint32_t usual_weeks = 4;  // of a winner without a schedule; a section each

// Judges by closed_at, the time at which the poll was closed, and not by the planned closes_at.
void need_open(const Poll& poll) {
  if (poll.record.closed_at) throw conflict("poll-closed", "This poll has closed.");
}

// A handler that changes the poll of the path, and answers with it.
auto changing(Right right, void (*change)(Asked&, Club&, Poll&)) {
  // Captures by value, since the handler outlives this call. Saving is left to the change
  // function, so a new one must call club.save itself.
  return [=](Asked& asked) {
    Club club = open(asked, right);
    Poll& poll = part(club.polls, asked.request.id());
    change(asked, club, poll);
    return poll_of(club, poll);
  };
}

model::ClubPoll latest(Asked& asked) {
  const Club club = open(asked, &May::read);
  if (club.polls.empty()) throw not_found("this club has no poll");
  // open_poll appends, so the last poll is the newest, whether open or closed.
  return poll_of(club, club.polls.back());
}

void withdraw(Asked& asked, Club& club, Poll& poll) {
  need_open(poll);
  // Copied, because the nomination that holds the id is erased before the id is used again.
  const Id id = part(poll.record.nominations, asked.request.id("nomination")).id;
  // The route admits those who may participate. That is enough for one's own nomination, and
  // another's takes the right to organise.
  if (poll.nominators.at(id) != asked.viewer) club.need(&May::organise);
  poll.record.nominations.erase(find(poll.record.nominations, id));
  poll.nominators.erase(id);
  // Nomination, nominator and votes must go together: poll_of looks up the nominator of each
  // nomination and the nomination of each vote.
  for (auto& [reader, votes] : poll.votes) std::erase(votes, id);
  club.save(ClubChange::poll);
}

// One whose time has run out can still be given its winner.
void close(Asked& asked, Club& club, Poll& poll) {
  const auto wish = asked.body<model::CloseClubPoll>();
  model::ClubPoll& record = poll.record;
  // A poll without a pick may be closed again to name its winner. Once it has a pick, a second
  // close is refused, so one poll yields one pick.
  if (record.pick_id) need_open(poll);
  // A closing time that is already there is kept, so naming the winner later does not move it.
  record.state = model::PollState::closed, record.closed_at = record.closed_at.value_or(asked.now());
  if (wish.nomination_id) {
    const core::Day today = core::local_day(asked.now_ms);
    // The fallback runs from today for four weeks, that is 28 days, cut into four sections by
    // percent. It is used when the wish brings no schedule.
    model::ClubScheduleInput usual{core::day_text(today), core::day_text(today + std::chrono::weeks(usual_weeks)),
                                   model::SectionMode::percent};
    usual.sections = model::default_schedule(usual.starts_on, usual.finish_by, usual_weeks, usual.mode).value();
    const Id work = part(record.nominations, *wish.nomination_id).work.id;
    record.winner_nomination_id = wish.nomination_id;
    // create_pick saves before its id is stored here, so the save below is what keeps the link
    // from poll to pick.
    record.pick_id = create_pick(club, {work, {}, wish.pick_state, wish.schedule.value_or(usual)}).id;
  }
  club.save(ClubChange::poll);
}

}  // namespace

model::ClubPoll poll_of(const Club& club, const Poll& poll) {
  // Approvals, voters and names are worked out on a copy at each answer. The stored poll holds
  // just the votes per reader.
  model::ClubPoll record = poll.record;
  record.created_by = person(club.community, poll.by);
  for (model::ClubNomination& each : record.nominations)
    each.nominated_by = person(club.community, poll.nominators.at(each.id));
  for (const auto& [reader, votes] : poll.votes) {
    for (const Id& vote : votes) ++part(record.nominations, vote).approvals;
    // Adds 1 for a reader with votes and 0 for one who took them all back, whose empty list stays
    // in the map. With lists {A, B}, {A} and {}, A has 2 approvals, B has 1, and there are 2
    // voters.
    record.voters += !votes.empty();
    if (reader == club.community.viewer) record.my_votes = votes;
  }
  model::tally(record);
  // Once a pick was made, the stored winner stands over whatever the tally has put there.
  if (record.pick_id) record.winner_nomination_id = poll.record.winner_nomination_id;
  return record;
}

Poll& open_poll(Club& club, const model::OpenClubPoll& wish) {
  const Community& community = club.community;
  // Looking at the last poll is enough, since a poll is added here just when the one before it has
  // closed.
  if (!club.polls.empty() && !club.polls.back().record.closed_at)
    throw conflict("poll-open", "A poll is already open.");
  model::ClubPoll poll{.id = Id::at(community.now_ms), .created_at = community.now()};
  if (wish.closes_at) {
    // A time that can't be read becomes 0, which is not after now, and so gets the same refusal as
    // a past time.
    const std::uint64_t end = core::parse_time(core::trim(*wish.closes_at)).value_or(0);
    if (end <= community.now_ms) throw invalid("Choose a time that is still to come.");
    // Milliseconds become whole seconds: 1999 gives 1.
    poll.closes_at = core::utc_text(end / 1000);
  }
  club.polls.push_back({poll, community.viewer});
  club.save(ClubChange::poll);
  club.announce(poll.id, "club_poll");
  // The reference points into club.polls and holds until that list changes.
  return club.polls.back();
}

Id nominate(Club& club, Poll& poll, const model::NominateWork& wish) {
  const Community& community = club.community;
  need_open(poll);
  const sample::Work work = community.work(wish.work_id);
  std::vector<model::ClubNomination>& all = poll.record.nominations;
  if (std::ranges::any_of(all, [&](const auto& each) { return each.work.id == wish.work_id; }))
    throw conflict("already-nominated", "That book is already nominated.");
  // The first limit is for the whole poll, the second for the viewer's own nominations. A
  // withdrawal removes the entry from both lists and so frees the place again.
  if (all.size() >= model::most_nominations ||
      std::ranges::count(std::views::values(poll.nominators), community.viewer) >= model::most_own_nominations)
    throw conflict("too-many-nominations", "There's no room for another nomination.");
  // The note is checked while the element is being built, so a refused note leaves the list as it
  // was.
  all.push_back({.id = Id::at(community.now_ms),
                 .work = {wish.work_id, work.title},
                 .authors = author_names(community.catalog, work),
                 .note = passed(model::clean_nomination_note(wish.note.value_or(""))),
                 .created_at = community.now()});
  // Needed with each nomination, as poll_of and withdraw read the nominator with at(), which
  // throws if there is none.
  poll.nominators[all.back().id] = community.viewer;
  club.save(ClubChange::poll);
  return all.back().id;
}

// A vote for what was withdrawn meanwhile is dropped, and the others count.
void put_votes(Club& club, Poll& poll, const model::PutClubVotes& wish) {
  need_open(poll);
  // A new list replaces the old one, so an empty wish takes all votes back.
  std::vector<Id>& mine = poll.votes[club.community.viewer] = {};
  // Walks the nominations and not the wish, so an id sent twice counts once. With A and B
  // nominated, a wish of A, A, X stores just A.
  for (const model::ClubNomination& each : poll.record.nominations)
    if (std::ranges::count(wish.nomination_ids, each.id)) mine.push_back(each.id);
  club.save(ClubChange::poll);
}

void add_polls(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/{id}/poll", latest);
  add(routes, "POST /clubs/{id}/poll", [](Asked& asked) {
    Club club = open(asked, &May::organise);
    asked.status = 201;
    return poll_of(club, open_poll(club, asked.body<model::OpenClubPoll>()));
  });
  add(routes, "POST /club-polls/{id}/nominations",
      changing(&May::participate,
               [](Asked& asked, Club& club, Poll& poll) { nominate(club, poll, asked.body<model::NominateWork>()); }));
  add(routes, "DELETE /club-polls/{id}/nominations/{nomination}", changing(&May::participate, withdraw));
  add(routes, "PUT /club-polls/{id}/votes", changing(&May::participate, [](Asked& asked, Club& club, Poll& poll) {
        put_votes(club, poll, asked.body<model::PutClubVotes>());
      }));
  add(routes, "POST /club-polls/{id}/close", changing(&May::organise, close));
}

}  // namespace local::clubs
