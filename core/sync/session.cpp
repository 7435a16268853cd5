/*
 * Keeps the list of times a work was read. The latest read may stand in the work's own fields
 * alone, while others are "reading_session" entities; own_read decides whether the fields tell of
 * a read that no session holds. The functions that take Edits store nothing themselves: they
 * append operations to a list, and several look at what is already in it, so the order of calls
 * matters. Standing describes how things were before those edits.
 */
#include "core/sync/session.h"

#include <algorithm>

#include "core/base/time.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {

using model::Shelf;

namespace {

constexpr std::size_t largest_session = 2048;  // bytes as JSON

// An id that can't be parsed counts as missing, so a damaged optional field doesn't cost the
// session.
std::optional<model::Id> id_of(const model::EntityState& state, std::string_view field) {
  const model::Id id = model::Id::parse(text_of(state, field).value_or(""));
  return id ? std::optional(id) : std::nullopt;
}

std::optional<std::string> day_of(const model::EntityState& state, std::string_view field) {
  const auto day = text_of(state, field);
  return day && is_day(*day) ? day : std::nullopt;
}

// The day that a time begins with.
std::optional<std::string> day_at(const std::optional<std::string>& time) {
  // Takes the date as written, without converting zones: "2026-05-01T10:00:00Z" gives
  // "2026-05-01".
  const std::string day = time.value_or("").substr(0, 10);
  return is_day(day) ? std::optional(day) : std::nullopt;
}

// day_at gets the same day back from this. Noon UTC also falls on that date in zones less than
// twelve hours away.
std::string noon_of(const std::string& day) { return day + "T12:00:00Z"; }

// That which only the work's own status and times tell of. Who begins the work anew, or wishes to, frees the fields. So
// where a finish stands beside such a status, whoever set that has not heard of it.
std::optional<model::WorkRead> own_read(const std::vector<model::ReadingSession>& sessions,
                                        const model::BookReading& reading) {
  const auto finished = day_at(reading.finished_at);
  // Needs the status read, or a finish beside a status that is_to_read accepts. While the work is
  // being read, its fields tell of no finished read.
  if (reading.status != Shelf::read && !(finished && is_to_read(reading.status))) return {};
  // With a finish, a session of the same day already holds the read. Without one there is nothing
  // to match by, so any session at all is taken to cover it.
  if (finished ? std::ranges::count(sessions, finished, &model::ReadingSession::finished_on) : !sessions.empty())
    return {};
  const auto started = day_at(reading.started_at);
  // The empty session id marks a read that stands in the fields alone. A start after the finish
  // belongs to another read and is left out: started 2026-06-01, finished 2026-05-01 gives a read
  // without a start.
  return model::WorkRead{{}, finished && started > finished ? std::nullopt : started, finished};
}

}  // namespace

// Work and source are required, the rest falls away piece by piece where it can't be read.
std::optional<model::ReadingSession> read_session(const model::Id& id, const model::EntityState& state) {
  const auto work = id_of(state, "work_id");
  const auto source = text_of(state, "source");
  if (!state.created || state.deleted || !work || !source || !is_field_name(*source)) return {};
  return model::ReadingSession{id,
                               *work,
                               *source,
                               id_of(state, "book_id"),
                               day_of(state, "started_on"),
                               day_of(state, "finished_on"),
                               id_of(state, "edition")};
}

// The keys are all written, also for what the session lacks, and the session's id becomes the id
// of the entity.
model::SyncOp create_session(const model::ReadingSession& session) {
  const auto text = [](const std::optional<model::Id>& id) { return id ? json::Value(id->text()) : json::Value(); };
  return create("reading_session", session.id.text(),
                json::Value::Object{{"work_id", session.work_id.text()},
                                    {"book_id", text(session.book_id)},
                                    {"started_on", session.started_on},
                                    {"finished_on", session.finished_on},
                                    {"edition", text(session.edition)},
                                    {"source", session.source}});
}

// Up to seven days apart, in either direction, is one read: 2026-05-01 and 2026-05-08 are,
// 2026-05-01 and 2026-05-09 are not. Where a day can't be parsed the answer is no.
bool is_one_read(std::string_view time, std::string_view other) {
  const auto day = parse_day(time.substr(0, 10)), again = parse_day(other.substr(0, 10));
  return day && again && std::chrono::abs(*day - *again) <= std::chrono::days(7);
}

// Asks own_read with no sessions, so the answer depends on the fields alone; add_told compares
// with the sessions later. The read takes the id of the operation that set finished_at, which
// makes it the same wherever that operation has arrived.
std::optional<model::ReadingSession> told_read(const model::EntityState& state, const Id& work,
                                               const std::optional<Id>& copy) {
  const auto finish = state.fields.find("finished_at");
  const auto read = own_read({}, read_reading(state));
  // add_told and forget_told dereference finished_on of such reads, so one without a finish must
  // not get out.
  if (finish == state.fields.end() || !read || !read->finished_on) return {};
  const auto edition = text_of(state, "read_edition");
  return model::ReadingSession{finish->second.op_id,
                               work,
                               std::string(manual_source),
                               copy,
                               read->started_on,
                               read->finished_on,
                               edition ? std::optional(Id::parse(*edition)) : std::nullopt};
}

// A session that never is. That with the read's own id may still be made, as where it was lost to another computer's.
static Id mark_of_told(const Id& read) { return seed_tag(read.text(), "told"); }

// The mark is a deletion under an id derived from the read's. forget_spent derives the same id
// from the operation behind finished_at and asks is_stored for it.
model::SyncOp spend_told(const model::ReadingSession& read) {
  model::SyncOp spent = delete_entity("reading_session", mark_of_told(read.id).text());
  spent.op_id = mark_of_told(read.id);  // the same each time, and on all computers
  return spent;
}

// Changes the given state and writes no operation. Once the finish is known to be spent it goes,
// and a status of read goes with it together with the start, as they told of the same read.
void forget_spent(model::EntityState& state, const IsStored& is_stored) {
  const auto finish = state.fields.find("finished_at");
  // The mark must be looked up before the erase, which invalidates the iterator.
  if (finish == state.fields.end() || !is_stored(mark_of_told(finish->second.op_id))) return;
  state.fields.erase(finish);
  if (read_status(value_of(state, "reading_status")) != Shelf::read) return;  // which was said since
  for (const char* const field : {"reading_status", "started_at"}) state.fields.erase(field);
}

// Adds the told reads that nothing shown accounts for: neither the shown finish nor a session
// within seven days, nor a stored entity with the read's id. As the list grows during the loop, a
// second told read close to the first is left out too.
void add_told(std::vector<model::ReadingSession>& sessions, const std::vector<model::ReadingSession>& told,
              const model::BookReading& shown, const IsStored& is_stored) {
  for (const model::ReadingSession& read : told) {
    const auto is_same = [&](const std::optional<std::string>& day) {
      return day && is_one_read(*read.finished_on, *day);
    };
    if (!is_same(shown.finished_at) && std::ranges::none_of(sessions, is_same, &model::ReadingSession::finished_on) &&
        !is_stored(read.id))
      sessions.push_back(read);
  }
  sort_sessions(sessions);
}

std::vector<model::WorkRead> reads(std::vector<model::ReadingSession> sessions, const model::BookReading& reading) {
  // Must come before the loop below, which moves the days out of the sessions.
  const auto own = own_read(sessions, reading);
  sort_sessions(sessions);
  std::vector<model::WorkRead> reads;
  for (model::ReadingSession& session : sessions)
    reads.push_back({std::move(session.id), std::move(session.started_on), std::move(session.finished_on)});
  if (!own) return reads;
  // The list runs from the latest finish to those without one, and an empty day sorts below any
  // other. Between 2026-03-01 and 2026-01-01 an own read of 2026-02-01 lands in the middle, and
  // before sessions that have no finish.
  const auto later = std::ranges::find_if(reads, [&](const auto& read) { return read.finished_on < own->finished_on; });
  reads.insert(later, *own);
  return reads;
}

// The raw value, not a Shelf, so a word that read_status doesn't know survives when take_over
// copies it.
const json::Value& Standing::status() const { return value_of(said, "reading_status"); }

model::SyncOp Standing::set(std::string_view field, json::Value value) const {
  return set_field(entity(), id().text(), field, std::move(value));
}

Edits set_status(const Standing& before, std::optional<Shelf> status, std::string_view now) {
  return before.copy ? set_status(*before.copy, before.reading, status, now)
                     : set_work_status(before.work, before.said, status, {}, {}, now);
}

// Saves the read that stands in the fields as a session when the edits are about to replace it,
// and returns the id of that session. To be called after the edits to status and finish are in the
// list.
std::optional<Id> keep_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions,
                            std::string_view now) {
  model::BookReading read = before.reading;
  std::optional<Shelf> status = read.status;
  std::optional<std::string> finished_at = read.finished_at;
  // Plays the edits over the old values to see what the fields will say; the last one for a field
  // wins.
  for (const model::SyncOp& edit : edits) {
    if (edit.field == "reading_status") status = read_status(edit.value);
    if (edit.field == "finished_at") finished_at = edit.value.text() ? std::optional(*edit.value.text()) : std::nullopt;
  }
  const auto finished = day_at(read.finished_at);
  // A dated read is in danger when its day changes: from 2026-01-10 to 2026-05-02 it is kept,
  // another hour of 2026-01-10 changes nothing. An undated one is kept when the new status passes
  // is_to_read.
  if (finished ? finished == day_at(finished_at) || is_slip(read, now) : !is_to_read(status)) return {};
  if (finished) read.status = Shelf::read;  // whatever became of it since
  const auto own = own_read(sessions, read);
  if (!own) return {};

  // Two computers that keep the same read make one session.
  const auto told = before.said.fields.find(finished ? "finished_at" : "reading_status");
  // The operation that set the field lends its id, and a random one serves where that field is
  // absent.
  const Id id = told == before.said.fields.end() ? Id::random() : told->second.op_id;
  // The session names the copy if the copy's own field holds the same value, as otherwise the read
  // was told elsewhere.
  const bool is_of_copy = told == before.said.fields.end() || value_of(before.own, told->first) == told->second.value;
  const auto edition = text_of(before.said, "read_edition");
  edits.push_back(
      create_session({id, before.work, std::string(manual_source), is_of_copy ? before.copy : std::nullopt,
                      own->started_on, own->finished_on, edition ? std::optional(Id::parse(*edition)) : std::nullopt}));
  return id;
}

// When the edits move the finish, the session that held the old day follows. It is replaced, not
// changed: the old one is deleted and a copy made under a new id.
void correct_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions) {
  const auto edit = std::ranges::find(edits, "finished_at", &model::SyncOp::field);
  const auto told =
      std::ranges::find(sessions, day_at(before.reading.finished_at), &model::ReadingSession::finished_on);
  if (edit == edits.end() || told == sessions.end()) return;
  model::ReadingSession corrected = *told;
  corrected.id = Id::random();
  corrected.finished_on = edit->value.text() ? day_at(*edit->value.text()) : std::nullopt;
  // A start after the new finish can't stay, as check_new_reading_session would refuse it: for
  // 2026-03-10 to 2026-03-20 corrected to 2026-03-05 the start is dropped. The first test is
  // needed because a start compares greater than an empty finish.
  if (corrected.finished_on && corrected.started_on > corrected.finished_on) corrected.started_on.reset();
  edits.push_back(delete_entity("reading_session", told->id.text()));
  edits.push_back(create_session(corrected));
}

// For a work that stays read while its finish is cleared. Beside any session own_read no longer
// counts an undated read, so without a session of its own it would vanish from the list. To be
// called after the functions that may add a session to the edits.
void keep_undated(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions) {
  const auto finish = std::ranges::find(edits, "finished_at", &model::SyncOp::field);
  const auto status = std::ranges::find(edits, "reading_status", &model::SyncOp::field);
  const bool is_read = (status == edits.end() ? before.reading.status : read_status(status->value)) == Shelf::read;
  // Tells the creation of a session from a deletion by its value.
  const auto is_new = [](const model::SyncOp& edit) {
    return edit.entity == "reading_session" && !edit.value.is_null();
  };
  const auto made = std::ranges::find_if(edits, is_new);
  if (!is_read || finish == edits.end() || !finish->value.is_null() || (sessions.empty() && made == edits.end()))
    return;
  if (made != edits.end() && made->value["finished_on"].is_null()) return;  // its session was corrected
  const bool was_begun = before.reading.status == Shelf::reading;
  // The start goes along if the work was being read until now; otherwise it belongs to an earlier
  // read.
  edits.push_back(create_session({Id::random(), before.work, std::string(manual_source), before.copy,
                                  was_begun ? day_at(before.reading.started_at) : std::nullopt}));
}

// A told read lives off the fields, so it is lost once an edit gives this entity another status or
// finish. Those of the same copy that are listed in the sessions become real ones here, under the
// id they already had.
void keep_told(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions) {
  const bool says_else = std::ranges::any_of(edits, [&](const model::SyncOp& edit) {
    return edit.entity_id == before.id().text() && (edit.field == "reading_status" || edit.field == "finished_at");
  });
  for (const model::ReadingSession& read : before.told)
    if (says_else && read.book_id == before.copy && std::ranges::count(sessions, read.id, &model::ReadingSession::id))
      edits.push_back(create_session(read));
}

// Removing a read by its day isn't enough when a told read lies within seven days of it: add_told
// would bring that back as soon as its neighbour is gone. So it is marked as spent, unless another
// read still covers it. With 2026-05-01 removed, one told for 2026-05-03 stays unmarked if there
// is a session of 2026-05-06.
void forget_told(Edits& edits, const Standing& before, const std::optional<std::string>& day,
                 const std::vector<model::ReadingSession>& sessions) {
  const auto gone = day_at(day);
  std::vector<std::optional<std::string>> others{day_at(before.reading.finished_at)};
  for (const model::ReadingSession& session : sessions) others.push_back(session.finished_on);
  std::erase(others, gone);
  for (const model::ReadingSession& read : before.told) {
    const auto is_same = [&](const auto& other) { return other && is_one_read(*other, *read.finished_on); };
    if (is_same(gone) && std::ranges::none_of(others, is_same)) edits.push_back(spend_told(read));
  }
}

// When the status shown is later than the entity's own, the shown status and days are written to
// the entity too, so that they stand together. Fields already edited are skipped, which is why
// this comes after the other edits to them.
void take_over(Edits& edits, const Standing& before) {
  if (!says_later(before.said, before.own, "reading_status")) return;
  const auto is_edited = [&](const char* field) {
    return std::ranges::find(edits, field, &model::SyncOp::field) != edits.end();
  };
  const model::BookReading& reading = before.reading;
  if (!is_edited("reading_status")) edits.push_back(before.set("reading_status", before.status()));
  for (const auto& [field, shown] : {std::pair("started_at", reading.started_at), {"finished_at", reading.finished_at}})
    if (shown != text_of(before.own, field) && !is_edited(field)) edits.push_back(before.set(field, shown));
}

Edits after_adding(const model::ReadingSession& session, const Standing& work,
                   const std::vector<model::ReadingSession>& others) {
  Edits edits;
  const model::BookReading& reading = work.reading;
  // While the work is being read, its fields tell of that, until the read that comes is the one that has ended.
  const auto started = day_at(reading.started_at);
  if (reading.status == Shelf::reading && (!started || session.finished_on < started)) return edits;
  if (work.status().is_null() || is_to_read(reading.status)) edits.push_back(work.set("reading_status", Shelf::read));
  // An undated session compares below everything and ends here too, so the finish can be
  // dereferenced from here on.
  if (session.finished_on <= day_at(reading.finished_at)) return edits;
  edits.push_back(work.set("finished_at", noon_of(*session.finished_on)));
  if (session.edition && session.edition->text() != text_of(work.said, "read_edition"))
    edits.push_back(work.set("read_edition", session.edition->text()));
  take_over(edits, work);
  // The new finish pushes out the one shown before. Now that this edit is in the list, keep_read
  // can see it and make a session of the older read.
  keep_read(edits, work, others, "");
  return edits;
}

// Deletes the session, if the read has one, and then sets the fields back to what the remaining
// sessions tell. A read other than the one the fields show leaves them alone.
Edits remove_read(const model::WorkRead& read, const Standing& work,
                  const std::vector<model::ReadingSession>& sessions) {
  Edits edits;
  if (read.session_id) edits.push_back(delete_entity("reading_session", read.session_id->text()));
  const auto finished = day_at(work.reading.finished_at);
  if (read.finished_on != finished) return edits;
  std::optional<std::string> latest;
  bool is_last = true;
  for (const model::ReadingSession& other : sessions) {
    if (other.id == read.session_id) continue;
    // An empty day is the smallest, so latest stays empty if none of the others has a finish.
    latest = std::max(latest, other.finished_on);
    is_last = false;
  }
  // With 2026-03-01 removed and 2026-01-05 left, the finish becomes "2026-01-05T12:00:00Z". It
  // stays if another session ended on the same day.
  if (finished && latest != finished)
    edits.push_back(work.set("finished_at", latest ? json::Value(noon_of(*latest)) : json::Value()));
  // What was being read when this was entered by mistake is so again.
  if (read.session_id && work.reading.status == Shelf::read &&
      day_at(work.reading.started_at) > std::max(latest, read.started_on)) {
    edits.push_back(work.set("reading_status", Shelf::reading));
  } else if (work.reading.status == Shelf::read) {
    // While other sessions remain, the work is still read. The start is cleared if nothing
    // remains, or if the removed read stood in the fields and the start was its own.
    if (is_last) edits.push_back(work.set("reading_status", {}));
    if ((is_last || !read.session_id) && work.reading.started_at) edits.push_back(work.set("started_at", {}));
  }
  take_over(edits, work);
  return edits;
}

// The size is judged first, on the whole encoded value. Ids must be in canonical form here, which
// is more than id_of asks when reading.
Refusal check_new_reading_session(const json::Value& value) {
  if (json::encode(value).size() > largest_session) return too_large(largest_session);
  if (!value.object()) return bad_value("value", "must be an object");
  const auto is_id = [&](std::string_view key) { return value[key].text() && Id::is_canonical(*value[key].text()); };
  if (!is_id("work_id")) return bad_value("work_id", "must be a UUID");
  for (const std::string_view key : {"book_id", "edition"})
    if (!value[key].is_null() && !is_id(key)) return bad_value(key, "must be a UUID or null");
  const std::string* source = value["source"].text();
  if (!source || !is_field_name(*source)) return bad_value("source", "must be a token [a-z][a-z0-9_]{0,63}");
  for (const std::string_view key : {"started_on", "finished_on"}) {
    const std::string* day = value[key].text();
    if (!value[key].is_null() && (!day || !is_day(*day)))
      return bad_value(key, "must be a day YYYY-MM-DD (1000-9999) or null");
  }
  const std::string *started = value["started_on"].text(), *finished = value["finished_on"].text();
  // Both days have passed is_day and have the same width, so comparing the texts compares the
  // days. Starting and finishing on one day is allowed.
  if (started && finished && *finished < *started) return bad_value("finished_on", "must not be before started_on");
  return {};
}

}  // namespace core::sync
