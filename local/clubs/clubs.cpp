// A club as a whole: its beginning, its page, its settings and its end.
#include "local/clubs/clubs.h"

#include "core/model/clubs/forms.h"

namespace local::clubs {
namespace {

// 2,592,000,000 ms, the time between deleting a club and its purge, in which the owner can still
// restore it.
constexpr std::uint64_t grace_ms = 30 * day_ms;

// With edits at 3 the tag is "3", quotes included. take raises edits; set_deleted does not, so the
// tag stays the same through deleting and restoring.
std::string etag(const Club& club) { return '"' + std::to_string(club.edits) + '"'; }

// Fields missing from the wish are filled from the record before cleaning, so the rules see the
// club as it would become and not just the changed parts. create_club uses this too, which gives a
// new club the tag "1".
void take(Club& club, const model::UpdateClub& wish) {
  model::Club& record = club.record;
  const model::CreateClub clean = passed(model::clean_club_form(
      {wish.name.value_or(record.name), wish.description.value_or(record.description),
       wish.emoji ? wish.emoji : record.emoji, wish.visibility.value_or(record.visibility),
       wish.join_policy.value_or(record.join_policy), wish.member_cap.value_or(record.member_cap)}));
  record.name = clean.name;
  record.description = clean.description.value_or("");
  record.emoji = clean.emoji;
  record.visibility = clean.visibility;
  record.join_policy = clean.join_policy.value_or(model::JoinPolicy::request);
  record.member_cap = *clean.member_cap;  // below the number of members it only keeps new ones out
  record.updated_at = club.community.now();
  ++club.edits;
}

model::ClubPage page(Asked& asked) {
  const Club club = open(asked, &May::see_card);
  asked.headers.push_back({"ETag", etag(club)});
  model::ClubPage page{club.card()};
  if (!club.may(&May::read)) return page;
  if (const Pick* pick = club.current_pick()) {
    page.pick = pick_of(club, *pick);
    // Copies each entry, so that the member's summary is filled in for this answer and not in the
    // club. Members whom the viewer may not see by name are skipped.
    for (auto [reader, progress] : pick->progress) {
      if (asked.sight(reader) < social::Sight::name) continue;
      progress.member = asked.summary(reader);
      page.progress.push_back(progress);
      if (reader == asked.viewer) page.my_progress = progress;
    }
  }
  // Of other books only those in which something was said, behind all else.
  const auto is_of_now = [&](const model::ClubThread& thread) {
    // Threads without a pick belong to the club as a whole and always count. The lambda reads
    // page.pick, so that must be filled before the threads are chosen.
    return !thread.pick_id || (page.pick && thread.pick_id == page.pick->id);
  };
  for (const model::ClubThread& kept : club.threads)
    if (const model::ClubThread thread = thread_of(club, kept); thread.post_count > 0 || is_of_now(thread))
      page.threads.push_back(thread);
  // Being stable, this keeps the stored order within both groups.
  std::ranges::stable_partition(page.threads, is_of_now);
  for (const Pick& pick : club.picks)
    if (pick.record.state == model::PickState::upcoming) page.upcoming.push_back(summary_of(pick.record));
  std::ranges::stable_sort(page.upcoming, {}, &model::ClubPickSummary::starts_on);
  if (const Meeting* meeting = club.next_meeting()) page.next_meeting = meeting_of(club, *meeting);
  // Only the last poll is looked at, and pass_time has already closed it if its time was over.
  if (!club.polls.empty() && !club.polls.back().record.closed_at) page.poll = poll_of(club, club.polls.back());
  if (club.may(&May::moderate)) page.pending_requests = club.count(MemberState::requested);
  return page;
}

model::Club edit_club(Asked& asked) {
  Club club = open(asked, &May::edit);
  // Without If-Match the edit goes through unchecked. With it, a client that read tag "3" is
  // refused once another edit has made it "4", instead of overwriting that edit.
  if (const std::string tag = asked.request.visit.header("If-Match"); !tag.empty() && tag != etag(club))
    throw refused(412, "precondition-failed", core::ErrorCategory::conflict, "the club has changed meanwhile");
  take(club, asked.body<model::UpdateClub>());
  club.save(ClubChange::club);
  // Made after take has raised edits, so the client can use it for its next edit.
  asked.headers.push_back({"ETag", etag(club)});
  return club.card();
}

model::Club set_deleted(Asked& asked, bool is_deleted) {
  Club club = open(asked, &May::own);
  // Deleting twice keeps the first date, so a repeated request does not put off the purge.
  if (is_deleted == club.record.purge_after.has_value()) return club.card();
  club.record.state = is_deleted ? model::ClubState::pending_deletion : model::ClubState::active;
  club.record.purge_after = is_deleted ? std::optional(core::utc_text((asked.now_ms + grace_ms) / 1000)) : std::nullopt;
  club.save(ClubChange::club);
  return club.card();
}

model::Page<model::Club> my_clubs(Asked& asked) {
  asked.my_profile();
  std::vector<model::Club> mine;
  // Membership in any state is enough, so requests still waiting are listed if the card may be
  // seen. A club being deleted appears only for its owner.
  for (const Club& club : all_clubs(asked))
    if (club.member(asked.viewer) && club.may(&May::see_card)) mine.push_back(club.card());
  return page_of(asked, mine);
}

}  // namespace

Club create_club(const Community& community, const model::CreateClub& wish) {
  const Id id = Id::at(community.now_ms);
  Club club{{{.id = id,
              .join_policy = model::JoinPolicy::request,
              .member_cap = model::default_member_cap,
              .path = "/clubs/" + id.text(),
              .created_at = community.now()}},
            community};
  // The record must have its defaults by now, since take falls back on them for whatever the wish
  // leaves open.
  take(club, {wish.name, wish.description, wish.emoji, wish.visibility, wish.join_policy, wish.member_cap});
  admit(club, community.viewer);
  // The club had no members before admit, so the first one is its creator.
  club.members[0].record.role = Role::owner;
  club.threads.push_back({Id::at(community.now_ms), model::ThreadKind::general, "General"});
  club.save(ClubChange::club);
  return club;
}

json::Value own_clubs(const Community& community) {
  json::Value::List memberships, meetings, posts;
  for (const Club& club : all_clubs(community)) {
    if (!club.member(community.viewer) || !club.may(&May::see_card)) continue;
    memberships.push_back(json::to_value(club.card()));
    for (const Meeting& meeting : club.meetings)
      if (meeting.by == community.viewer || meeting.answers.contains(community.viewer))
        meetings.push_back(json::to_value(meeting_of(club, meeting)));
  }
  // Posts are found by reader and not by club, so those in clubs the viewer has left are included.
  core::Statement row = community.database.query("SELECT record FROM club_posts WHERE reader = ? ORDER BY number",
                                                 community.viewer.text());
  while (row.next()) {
    auto post = social::record_of<model::ClubPost>(row.text(0));
    post.author = person(community, community.viewer);
    posts.push_back(json::to_value(post));
  }
  return json::Value::Object{
      {"memberships", std::move(memberships)}, {"meetings", std::move(meetings)}, {"posts", std::move(posts)}};
}

void forget_viewer(const Community& community) {
  community.database.run("DELETE FROM club_posts WHERE reader = ?", community.viewer.text());
  for (Club& club : all_clubs(community)) {
    club.drop(community.viewer);
    // Counted after drop, so the viewer is no longer among the active. Going on only with at least
    // one active member also means that max_element below never meets an empty list.
    if (club.count(MemberState::active) == 0) {
      purge(community, club.id());
      continue;
    }
    // The owner, or else the first of the highest rank.
    const auto rank = [](const Member& each) {
      // Pairs compare their first part first, so an active plain member comes before a higher role
      // that is not active. An owner who is still there simply stays owner.
      return std::pair(each.record.state == MemberState::active, each.record.role);
    };
    std::ranges::max_element(club.members, {}, rank)->record.role = Role::owner;
    club.save(ClubChange::members);
  }
}

}  // namespace local::clubs

namespace local {

void add_clubs(Routes& routes, State& state) {
  using namespace clubs;
  // The tables must exist before a route can read or store a club.
  prepare(*state.database.lock());
  social::add(routes, "POST /clubs", [](Asked& asked) {
    asked.status = 201;
    return create_club(asked, asked.body<model::CreateClub>()).card();
  });
  social::add(routes, "GET /clubs/{id}", page);
  social::add(routes, "PATCH /clubs/{id}", edit_club);
  social::add(routes, "DELETE /clubs/{id}", [](Asked& asked) { return set_deleted(asked, true); });
  social::add(routes, "POST /clubs/{id}/restore", [](Asked& asked) { return set_deleted(asked, false); });
  social::add(routes, "GET /me/clubs", my_clubs);
  for (const auto add : {add_members, add_picks, add_posts, add_polls, add_meetings, add_directory}) add(routes);
}

}  // namespace local
