// The books of a club, their schedules, and how far the members have come.
#include <ranges>

#include "local/catalog.h"
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

using model::PickState;
using model::ThreadKind;

// Any row counts, also a hidden post or one by a reader the viewer doesn't hear, so a section can
// be held back by posts that the viewer is not shown.
bool has_posts(const Club& club, const Id& thread) {
  return club.community.database.query("SELECT 1 FROM club_posts WHERE thread = ?", thread.text()).next();
}

// A section keeps the thread of its place. One in which something was said is not taken away, nor opened to members who
// have not come as far.
void take_schedule(Club& club, model::ClubPick& pick, const model::ClubScheduleInput& wish) {
  // The checked result is used from here on, not the wish. A throw further down leaves before the
  // callers reach club.save.
  const model::Schedule schedule = passed(model::check_schedule(wish));
  pick.starts_on = core::day_text(schedule.starts_on), pick.finish_by = core::day_text(schedule.finish_by);
  pick.mode = schedule.mode;
  // Surplus sections go from the back, so those that stay keep their position and thread. Going
  // from 5 sections to 3 tries position 4, then 3, and stops at the first that has posts.
  for (; pick.sections.size() > schedule.sections.size(); pick.sections.pop_back()) {
    // The reference points into the last section. It holds through the body because pop_back runs
    // after it, as the loop's step.
    const Id& thread = pick.sections.back().thread_id;
    if (has_posts(club, thread)) throw conflict("section-has-posts", "A section with posts can't be removed.");
    club.threads.erase(find(club.threads, thread));
  }
  // Taken after the shrinking and before the growing, so it is the number of old sections that
  // stay. For a new pick it is 0, and was_last below is false throughout.
  const std::size_t before = pick.sections.size();
  for (std::uint32_t at = 0; at < schedule.sections.size(); ++at) {
    // Sections grow by one per pass, so position and size meet exactly when a section is missing.
    if (at == pick.sections.size()) {
      const Id thread = Id::at(club.community.now_ms);
      pick.sections.push_back({.id = Id::at(club.community.now_ms), .position = at, .thread_id = thread});
      // Inserting ahead of the book's thread puts the sections in order with the whole book last.
      // The book's thread must therefore be in club.threads already. The empty title is filled in
      // below.
      club.threads.insert(find(club.threads, pick.book_thread_id), {thread, ThreadKind::section, "", pick.id, at});
    }
    model::ClubSection& section = pick.sections[at];
    const auto& end = schedule.sections[at].end_percent;
    // Parts by chapters have no percent, but the last one ends with the book.
    const bool was_last = at + 1 == before && before < schedule.sections.size();
    // Growing from 3 sections to 5 makes position 2 the old last one: it used to reach the end of
    // the book and now stops earlier. Otherwise an end that moves from 49 to 40 is refused if
    // there are posts, while 49 to 60 passes. The query comes last and runs just for an end that
    // moves forward.
    if ((was_last || (end && end < section.end_percent)) && has_posts(club, section.thread_id))
      throw conflict("section-has-posts", "A section with posts can't end earlier.");
    // Section and thread get the same label in one step, so a renamed section renames its thread
    // too.
    section.label = part(club.threads, section.thread_id).title = schedule.sections[at].label;
    section.due_on = core::day_text(schedule.sections[at].due_on);
    // Written after the check above, which needs the old end to compare with.
    section.end_percent = end;
  }
}

// Keeps at most one pick current. When the pick itself is in club.picks, the loop may turn it to
// past as well, and the last line sets it right, so that line must stay last.
void take_state(Club& club, model::ClubPick& pick, PickState state) {
  for (Pick& other : club.picks)
    if (state == PickState::current && other.record.state == state) other.record.state = PickState::past;
  pick.state = state;
}

model::Page<model::ClubPick> picks(Asked& asked) {
  const Club club = open(asked, &May::read);
  model::Page<model::ClubPick> page;
  for (const Pick& pick : club.picks | std::views::reverse) page.items.push_back(pick_of(club, pick));
  return page;
}

model::ClubPick edit_pick(Asked& asked) {
  Club club = open(asked, &May::organise);
  Pick& pick = part(club.picks, asked.request.id("pick"));
  const auto wish = asked.body<model::UpdateClubPick>();
  // Both parts are optional and share the one save below. If the schedule is refused, the state
  // has not been touched.
  if (wish.schedule) take_schedule(club, pick.record, *wish.schedule);
  if (wish.state) take_state(club, pick.record, *wish.state);
  club.save(ClubChange::pick);
  return pick_of(club, pick);
}

void delete_pick(Asked& asked) {
  Club club = open(asked, &May::organise);
  // The id is copied, since the pick it comes from is erased before the function ends.
  const Id pick = part(club.picks, asked.request.id("pick")).record.id;
  // The posts are found through the pick's threads, so they must go while club.threads still lists
  // those threads.
  for (const model::ClubThread& thread : club.threads)
    if (thread.pick_id == pick) asked.database.run("DELETE FROM club_posts WHERE thread = ?", thread.id.text());
  std::erase_if(club.threads, [&](const model::ClubThread& thread) { return thread.pick_id == pick; });
  club.picks.erase(find(club.picks, pick));
  club.save(ClubChange::pick);
}

}  // namespace

model::ClubPick pick_of(const Club& club, const Pick& pick) {
  model::ClubPick record = pick.record;
  // The stored record carries no person. The name is looked up for each answer and set on the copy
  // alone.
  record.set_by = person(club.community, pick.by);
  return record;
}

model::ClubPick create_pick(Club& club, const model::CreateClubPick& wish) {
  const Community& community = club.community;
  const sample::Work work = community.work(wish.work_id);
  if (wish.edition_id && wish.edition_id != work.edition()) throw invalid("that is no edition of this work");
  model::ClubPick pick{.id = Id::at(community.now_ms),
                       .work = {wish.work_id, work.title},
                       .authors = author_names(community.catalog, work),
                       .edition_id = wish.edition_id,
                       .book_thread_id = Id::at(community.now_ms),
                       .created_at = community.now()};
  // The book's thread has to come first, because take_schedule places the section threads in front
  // of it.
  club.threads.push_back({pick.book_thread_id, ThreadKind::book, work.title, pick.id});
  take_schedule(club, pick, wish.schedule);
  // Without a wish the pick becomes current if the club has no current one, else upcoming. The
  // pick is not yet in club.picks here, so current_pick() speaks of the others.
  take_state(club, pick, wish.state.value_or(club.current_pick() ? PickState::upcoming : PickState::current));
  club.picks.push_back({pick, community.viewer});
  club.save(ClubChange::pick);
  // A book entered as already past is saved without telling the members.
  if (pick.state != PickState::past) {
    club.announce(pick.id, "club_pick");
    for (const Member& member : club.members)
      club.notify(member.reader, "picked " + work.title + " for",
                  {.kind = model::NotificationKind::club_pick, .work = pick.work});
  }
  return pick_of(club, club.picks.back());
}

void put_progress(Club& club, const Id& id, const model::PutClubProgress& wish) {
  Pick& pick = part(club.picks, id);
  if (!model::shares_progress(club.card())) throw forbidden("you do not share your progress with this club");
  if (wish.percent > 100) throw invalid("the percent must be between 0 and 100");
  // The first report of a reader creates an empty entry, which then serves as the value to compare
  // with.
  model::ClubProgress& kept = pick.progress[club.community.viewer];
  const model::ClubProgressValue before = model::progress_value(kept), now = model::further(before, wish);
  // A report that changes nothing leaves the old time in place and causes no save.
  if (now == before) return;
  kept = {{}, now.percent, now.finished, now.through_section, club.community.now()};
  club.save(ClubChange::progress);
}

void add_picks(Routes& routes) {
  using social::add;
  add(routes, "GET /clubs/{id}/picks", picks);
  add(routes, "POST /clubs/{id}/picks", [](Asked& asked) {
    Club club = open(asked, &May::organise);
    asked.status = 201;
    return create_pick(club, asked.body<model::CreateClubPick>());
  });
  add(routes, "PATCH /clubs/{id}/picks/{pick}", edit_pick);
  add(routes, "DELETE /clubs/{id}/picks/{pick}", delete_pick);
  add(routes, "PUT /clubs/{id}/picks/{pick}/my-progress", [](Asked& asked) {
    // Reporting one's own progress takes the right to participate, while adding, editing and
    // deleting picks take the right to organise.
    Club club = open(asked, &May::participate);
    put_progress(club, asked.request.id("pick"), asked.body<model::PutClubProgress>());
  });
}

}  // namespace local::clubs
