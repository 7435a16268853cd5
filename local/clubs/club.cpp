/*
 * Loads clubs, checks what the viewer may do with them and stores them, each as one JSON record. A
 * request goes through open, which reads the clubs with all_clubs, picks the one with the id and
 * lets need refuse the viewer. all_clubs also brings each club up to date and purges those whose
 * time is over, so even a reading can delete. Callers change the Club in memory and then call
 * save, which writes it and tells the active members. A Club refers to its Community and must not
 * outlive it.
 */
#include "local/clubs/club.h"

#include "core/json/codec.h"
#include "local/live.h"
#include "local/social/notifications.h"

namespace local::clubs {

JSON_DECLARE(Member);
JSON_DECLARE(Link);
JSON_DECLARE(Pick);
JSON_DECLARE(Poll);
JSON_DECLARE(Meeting);
JSON_DECLARE(Logged);
JSON_DECLARE(Kept);
JSON_RECORD(Member, F(reader), F(record), F(created_at), F(invited_by))
JSON_RECORD(Link, F(record), F(by), F(token_digest))
JSON_RECORD(Pick, F(record), F(by), F(progress))
JSON_RECORD(Poll, F(record), F(by), F(nominators), F(votes))
JSON_RECORD(Meeting, F(record), F(by), F(created_at), F(answers))
JSON_RECORD(Logged, F(record), F(by), F(member))
JSON_RECORD(Kept, F(record), F(edits), F(members), F(removed), F(links), F(picks), F(threads), F(polls), F(meetings),
            F(log))

namespace {

using model::PickState;

// What comes about by waiting: polls close, and a planned book takes the place of one whose time is over.
void pass_time(Club& club) {
  // The first ten characters are the date. Times are compared as text here, which works because
  // year, month and day come in that order with fixed widths. Nothing is stored, so each reading
  // repeats this until a save.
  const std::string now = club.community.now(), today = now.substr(0, 10);
  // closed_at takes the planned time, not now, so it does not depend on when somebody next looks.
  for (Poll& poll : club.polls)
    if (model::ClubPoll& record = poll.record; !record.closed_at && record.closes_at && *record.closes_at <= now)
      record.state = model::PollState::closed, record.closed_at = record.closes_at;
  // finish_by still belongs to the current book: if that is the 10th and the next book starts on
  // the 8th, the next one waits until the 11th. As each step looks up the current book again, a
  // club that nobody opened for long catches up over several books in one pass.
  for (Pick& next : club.picks) {
    model::ClubPick& planned = next.record;
    if (planned.state != PickState::upcoming || planned.starts_on > today) continue;
    if (const Pick* current = club.current_pick()) {
      if (current->record.finish_by >= today) continue;
      // current_pick gives a const pointer, so part finds the same pick again for changing.
      part(club.picks, current->record.id).record.state = PickState::past;
    }
    planned.state = PickState::current;
  }
}

}  // namespace

void prepare(core::Database& database) {
  database.script(
      "CREATE TABLE IF NOT EXISTS clubs(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, record TEXT);"
      "CREATE TABLE IF NOT EXISTS club_posts(number INTEGER PRIMARY KEY AUTOINCREMENT, id TEXT UNIQUE, club TEXT,"
      " thread TEXT, reader TEXT, at TEXT, record TEXT);"
      "CREATE INDEX IF NOT EXISTS club_posts_of_thread ON club_posts(thread)");
}

std::vector<Club> all_clubs(const Community& community) {
  std::vector<Club> all;
  // Purging waits until the query has ended, so that no rows are deleted from the table while it
  // is being read.
  std::vector<Id> due;
  for (core::Statement row = community.database.query("SELECT record FROM clubs ORDER BY number DESC"); row.next();) {
    Club club{social::record_of<Kept>(row.text(0)), community};
    pass_time(club);
    if (club.record.purge_after && *club.record.purge_after <= community.now())
      due.push_back(club.id());
    else
      all.push_back(std::move(club));
  }
  for (const Id& club : due) purge(community, club);
  return all;
}

void purge(const Community& community, const Id& club) {
  // Likes go first, because they are found through the club's posts, which the next statement
  // deletes.
  for (const char* rest : {"DELETE FROM likes WHERE post IN (SELECT id FROM club_posts WHERE club = ?)",
                           "DELETE FROM club_posts WHERE club = ?", "DELETE FROM clubs WHERE id = ?"})
    community.database.run(rest, club.text());
}

Club open(const Community& community, const Id& id, Right right) {
  const auto is_among = [&](const auto& parts) { return find(parts, id) != parts.end(); };
  for (Club& club : all_clubs(community)) {
    if (club.id() != id && !is_among(club.threads) && !is_among(club.polls) && !is_among(club.meetings)) continue;
    club.need(right);
    return std::move(club);
  }
  throw not_found("there is no such club");
}

Club open(const Asked& asked, Right right) {
  Club club = open(asked, asked.request.id(), right);
  // Even the owner can change nothing in a club with purge_after, except through routes that ask
  // for own, as restoring does, or for see_card. Reading with GET goes on.
  if (club.record.purge_after && asked.request.visit.method != "GET" && right != &May::own && right != &May::see_card)
    throw forbidden("this club is being deleted");
  return club;
}

model::Club Club::card() const {
  model::Club card = record;
  card.member_count = count(MemberState::active);
  for (const Member& each : members)
    if (each.record.role == Role::owner) card.owner = person(community, each.reader);
  if (const Member* me = member(community.viewer)) {
    // Must come before the next line, which writes into card.me. A member in any state gets this,
    // not just an active one.
    card.me = me->record;
    if (me->invited_by) card.me->invited_by = person(community, *me->invited_by);
  }
  if (const Pick* pick = current_pick()) card.current_pick = summary_of(pick->record);
  return card;
}

bool Club::may(Right right) const {
  const Member* const me = member(community.viewer);
  // This holds for see_card too, so need answers everyone but the owner as if the club did not
  // exist.
  if (record.purge_after && (!me || me->record.role != Role::owner)) return false;  // who alone can restore it
  return model::permissions(card()).*right;
}

void Club::need(Right right) const {
  if (may(right)) return;
  // Being allowed to see the card decides between 404 and 403; the latter would reveal that a
  // hidden club exists.
  if (!may(&May::see_card)) throw not_found("there is no such club");
  throw forbidden(is_active(community.viewer) ? "your role in this club does not allow that"
                                              : "only members may do that");
}

const Member* Club::member(const Id& reader) const {
  const auto found = std::ranges::find(members, reader, &Member::reader);
  return found == members.end() ? nullptr : &*found;
}
Member* Club::member(const Id& reader) { return const_cast<Member*>(std::as_const(*this).member(reader)); }

bool Club::is_active(const Id& reader) const {
  const Member* found = member(reader);
  return found && found->record.state == MemberState::active;
}

std::uint32_t Club::count(MemberState state) const {
  return std::ranges::count(members, state, [](const Member& each) { return each.record.state; });
}

// Votes go only from polls that are still open, so the result of a closed one stays as it was.
// Posts are not touched here, and nothing is stored before save.
void Club::drop(const Id& reader) {
  for (auto* list : {&members, &removed})
    std::erase_if(*list, [&](const Member& each) { return each.reader == reader; });
  for (Pick& pick : picks) pick.progress.erase(reader);
  for (Meeting& meeting : meetings) meeting.answers.erase(reader);
  for (Poll& poll : polls)
    if (!poll.record.closed_at) poll.votes.erase(reader);
}

const Pick* Club::current_pick() const {
  const auto found = std::ranges::find(picks, PickState::current, [](const Pick& pick) { return pick.record.state; });
  return found == picks.end() ? nullptr : &*found;
}

const Meeting* Club::next_meeting() const {
  const auto start = [](const Meeting& meeting) { return core::parse_time(meeting.record.starts_at).value(); };
  const Meeting* next = nullptr;
  for (const Meeting& each : meetings) {
    // A meeting counts until its end: one of 90 minutes that starts at 18:00 is still the next one
    // at 19:00. The ull suffix makes the product 64 bits wide.
    if (each.record.cancelled || start(each) + each.record.duration_minutes * 60'000ull < community.now_ms) continue;
    if (!next || start(each) < start(*next)) next = &each;
  }
  return next;
}

void Club::save(ClubChange what, std::optional<Id> thread, const Id& also_tell) const {
  // An update keeps the row's number, so all_clubs keeps its order. Encoding as Kept leaves out
  // community.
  community.database.run("INSERT INTO clubs(id, record) VALUES (?1, ?2) ON CONFLICT(id) DO UPDATE SET record = ?2",
                         id().text(), json::encode<Kept>(*this));
  if (community.is_quiet) return;
  const std::string event = json::encode(model::ClubUpdated{id(), what, std::move(thread)});
  for (const Member& each : members)
    if (each.record.state == MemberState::active) Live::store(community.database, each.reader, "club.updated", event);
  // For a reader whom the loop has passed over, such as one who is no longer active; the check
  // prevents a second event.
  if (also_tell && !is_active(also_tell)) Live::store(community.database, also_tell, "club.updated", event);
}

void Club::notify(const Id& reader, const std::string& deed, model::Notification notification) const {
  // An invited reader need not be a member yet, so an invitation skips the membership test. For
  // other kinds is_active comes first, which makes sure that member does not return null.
  const bool is_wanted =
      notification.kind == model::NotificationKind::club_invite || (is_active(reader) && member(reader)->record.notify);
  if (community.is_quiet || !is_wanted) return;
  notification.club = ref();
  notification.text = person(community, community.viewer).display_name + ' ' + deed + ' ' + record.name;
  social::notify(community, reader, std::move(notification));
}

void Club::announce(const Id& item, const char* kind) const {
  if (community.is_quiet) return;
  const model::TimelineNew news{item, person(community, community.viewer).handle, community.now(), kind};
  for (const Member& each : members) {
    // Left out are the viewer, readers whom the viewer may not see by name, and those who mute the
    // viewer.
    const bool is_heard = each.reader != community.viewer && community.sight(each.reader) >= social::Sight::name &&
                          !community.is(each.reader, social::Tie::mutes, community.viewer);
    if (is_heard && each.record.state == MemberState::active)
      Live::store(community.database, each.reader, "timeline.new", json::encode(news));
  }
}

// Records keep ids of readers whose profile may be gone, so a placeholder stands in for them.
model::ProfileSummary person(const Community& community, const Id& reader) {
  return community.profile(reader) ? community.summary(reader) : model::ProfileSummary{"deleted", "Former member"};
}

model::ClubPickSummary summary_of(const model::ClubPick& pick) {
  return {pick.id, pick.work, pick.authors, pick.state, pick.starts_on, pick.finish_by};
}

Refused forbidden(std::string why) { return refused(403, "forbidden", core::ErrorCategory::forbidden, std::move(why)); }
Refused conflict(std::string_view type, std::string why) {
  return refused(409, type, core::ErrorCategory::conflict, std::move(why));
}

}  // namespace local::clubs
