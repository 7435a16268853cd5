/*
 * Checks which reading sessions may be written, how stored ones are read back, and which edits to
 * the work follow when a session is added or removed. Small builders make a session, the work's
 * own reading and the standing that carries it. Where a test expects edits, written() flattens
 * them into one line of text, so a single comparison covers fields, values and order together.
 */
#include "core/sync/session.h"

#include <gtest/gtest.h>

#include "core/sync/op.h"
#include "core/sync/validate.h"

using namespace core::sync;
using model::Id;
using model::ReadingSession;
using model::Shelf;

namespace {

const Id work = Id::random(), edition = Id::random();

// The finish comes before the start: session({}, "2026-07-01") is begun but not finished. Each
// call draws a new id, so two sessions of the same day still count as two.
ReadingSession session(std::optional<std::string> finished, std::optional<std::string> started = {}) {
  return {Id::random(), work, "manual", {}, std::move(started), std::move(finished)};
}

model::BookReading reading(std::optional<Shelf> status, std::optional<std::string> finished = {},
                           std::optional<std::string> started = {}) {
  model::BookReading reading;
  reading.status = status;
  reading.finished_at = std::move(finished);
  reading.started_at = std::move(started);
  return reading;
}

// The reading is handed over as it is, not worked out from the fields. Just reading_status is
// filled in there, so a test that needs a stamped finished_at has to put it into said itself.
Standing standing(const model::BookReading& reading) {
  model::EntityState book;
  book.fields["reading_status"] = {reading.status, {}, Id::random()};
  return {.work = work, .copy = work, .own = book, .said = book, .reading = reading};
}

std::string written(const Edits& edits) {
  std::string text;
  // An edit without a field, such as the deletion of an entity, leaves no trace in the text.
  for (const model::SyncOp& edit : edits)
    if (edit.field) text += *edit.field + '=' + json::encode(edit.value) + ' ';
  return text;
}

}  // namespace

TEST(ReadingSession, OnlyGoodOnesMayBeWritten) {
  // Starts and finishes on one day, which is allowed; the last case moves the finish back by a
  // day, to 2026-04-30, and is refused.
  const ReadingSession good{Id::random(), work, "manual", Id::random(), "2026-05-01", "2026-05-01", edition};
  const struct {
    std::string key;
    json::Value value;
    std::string expected;  // empty: accepted
  } cases[] = {
      {"source", "kobo", ""},
      {"book_id", {}, ""},
      {"work_id", "{" + work.text() + "}", "must be a UUID"},
      {"work_id", {}, "must be a UUID"},
      {"edition", "first", "must be a UUID or null"},
      {"source", "My Kobo", "must be a token [a-z][a-z0-9_]{0,63}"},
      {"started_on", "0999-01-01", "must be a day YYYY-MM-DD (1000-9999) or null"},
      {"finished_on", "2026-04-30", "must not be before started_on"},
  };
  for (const auto& [key, value, expected] : cases) {
    // Made anew for each case, so that the overwritten field is its one fault.
    json::Value session = create_session(good).value;
    session.object()->insert_or_assign(key, value);
    const Refusal refusal = check_new_reading_session(session);
    EXPECT_EQ(refusal ? refusal->message : "", expected.empty() ? "" : "bad value for " + key + ": " + expected);
  }
  // The two quotes of the JSON text count too: 2,047 + 2 = 2,049 bytes is one too many, while
  // 2,046 + 2 = 2,048 just fits and gets as far as the check for an object.
  EXPECT_EQ(check_new_reading_session(std::string(2'047, 'x')), too_large(2'048));
  EXPECT_EQ(check_new_reading_session(std::string(2'046, 'x')), bad_value("value", "must be an object"));

  model::EntityState state;
  state.created = true;
  const model::SyncOp created = create_session(good);
  for (const auto& [field, value] : *created.value.object()) state.fields[field].value = value;
  EXPECT_EQ(read_session(good.id, state), good);
  // An unreadable day costs just that day, but without a valid work_id the whole session is not
  // read.
  state.fields["finished_on"].value = "some day";
  EXPECT_EQ(read_session(good.id, state)->finished_on, std::nullopt);
  state.fields["work_id"].value = 5;
  EXPECT_EQ(read_session(good.id, state), std::nullopt);
}

TEST(ReadingSession, TheWorksOwnTimesCountAsARead) {
  // A read without a session id comes from the work's own times and is marked "own:".
  const auto days = [](const std::vector<ReadingSession>& sessions, const model::BookReading& reading) {
    std::string text;
    for (const model::WorkRead& read : reads(sessions, reading))
      text +=
          (read.session_id ? "" : "own:") + read.started_on.value_or("") + '/' + read.finished_on.value_or("") + ' ';
    return text;
  };
  const std::vector sessions{session("2026-03-01"), session({}, "2026-07-01"), session("2026-06-01", "2026-05-30")};
  // The finish on 2026-05-01 matches no session, so the work's own read is listed as well. The
  // latest finish comes first and the session without a finish last.
  EXPECT_EQ(days(sessions, reading(Shelf::read, "2026-05-01T10:00:00Z", "2026-04-01T10:00:00Z")),
            "2026-05-30/2026-06-01 own:2026-04-01/2026-05-01 /2026-03-01 2026-07-01/ ");
  // 2026-06-01 is already the finish of the third session, so this read is not counted twice.
  EXPECT_EQ(days(sessions, reading(Shelf::read, "2026-06-01T10:00:00Z")),
            "2026-05-30/2026-06-01 /2026-03-01 2026-07-01/ ");
  // A start after the finish is dropped and the finish kept.
  EXPECT_EQ(days({}, reading(Shelf::read, "2026-05-01T10:00:00Z", "2026-06-01T10:00:00Z")), "own:/2026-05-01 ");
  EXPECT_EQ(days({}, reading(Shelf::reading, "2026-05-01T10:00:00Z")), "own:/2026-05-01 ") << "begun anew unheard";
  EXPECT_EQ(days({}, reading(Shelf::abandoned, "2026-05-01T10:00:00Z")), "");
  // A work marked read without a day still counts as one read. In the next case a session without
  // days already stands for it, so none is added.
  EXPECT_EQ(days({}, reading(Shelf::read)), "own:/ ");
  EXPECT_EQ(days({session({})}, reading(Shelf::read)), "/ ");
}

TEST(ReadingSession, AddingOneMovesTheWorkOn) {
  const auto changes = [](ReadingSession session, const model::BookReading& reading) {
    // With an edition on each session, read_edition shows up where the new session becomes the
    // latest finished read.
    session.edition = edition;
    return written(after_adding(session, standing(reading), {}));
  };
  const std::string read_edition = "read_edition=\"" + edition.text() + "\" ";
  // The new finish is later than 2026-05-01, so status, finish and edition all move. A day has no
  // time, so noon UTC is written.
  EXPECT_EQ(changes(session("2026-06-01"), reading(Shelf::want_to_read, "2026-05-01T08:00:00Z")),
            "reading_status=\"read\" finished_at=\"2026-06-01T12:00:00Z\" " + read_edition);
  // The abandoned status stays, and "soon" is no time that could hold back the new finish.
  EXPECT_EQ(changes(session("2026-06-01"), reading(Shelf::abandoned, "soon")),
            "finished_at=\"2026-06-01T12:00:00Z\" " + read_edition);
  // 2026-03-01 is before the finish that the work already has, so nothing moves.
  EXPECT_EQ(changes(session("2026-03-01"), reading(Shelf::read, "2026-05-01T08:00:00Z")), "");
  EXPECT_EQ(changes(session("2026-03-01"), reading(Shelf::reading)), "");
  // Without a finishing day the session marks the work as read, but gives it neither a finish nor
  // an edition.
  EXPECT_EQ(changes(session({}, "2026-06-01"), reading({})), "reading_status=\"read\" ");
}

TEST(ReadingSession, TwoComputersThatReadAgainKeepTheSameSession) {
  Standing work = standing(reading(Shelf::read, "2026-05-01T08:00:00Z"));
  // Both calls compared below start from this one stamped finish. Equal results show that the kept
  // session is derived from what is known and not drawn at random, so two computers acting apart
  // arrive at the same one.
  work.said.fields["finished_at"] = {"2026-05-01T08:00:00Z", {}, Id::random()};
  const auto kept = [&](Shelf status, const std::vector<ReadingSession>& sessions) {
    Edits edits = set_status(work, status, "2026-06-01T08:00:00Z");
    return keep_read(edits, work, sessions, "2026-06-01T08:00:00Z");
  };
  EXPECT_TRUE(kept(Shelf::reading, {}));
  EXPECT_EQ(kept(Shelf::reading, {}), kept(Shelf::want_to_read, {}));
  // A session with that finishing day exists already, so there is nothing to keep.
  EXPECT_FALSE(kept(Shelf::reading, {session("2026-05-01")}));
}

TEST(ReadingSession, RemovingTheLatestLeavesTheOneBefore) {
  const std::vector sessions{session("2026-03-01"), session("2026-05-01"), session("2026-04-01"), session({})};
  const auto changes = [&](const ReadingSession& removed, const std::vector<ReadingSession>& all) {
    Edits edits = remove_read({removed.id, removed.started_on, removed.finished_on},
                              standing(reading(Shelf::read, "2026-05-01T08:00:00Z")), all);
    edits.erase(edits.begin());  // of the session itself
    return written(edits);
  };
  // 2026-04-01 is the latest finish that remains; its place in the list does not matter.
  EXPECT_EQ(changes(sessions[1], sessions), "finished_at=\"2026-04-01T12:00:00Z\" ");
  EXPECT_EQ(changes(sessions[0], sessions), "");
  // The session without days remains, so the finish is cleared but the work stays read. When no
  // session is left, as in the next case, the status goes too.
  EXPECT_EQ(changes(sessions[1], {sessions[1], sessions[3]}), "finished_at=null ");
  EXPECT_EQ(changes(sessions[1], {sessions[1]}), "finished_at=null reading_status=null ");
  // Another session finished on the same day, so the work's finish still holds.
  EXPECT_EQ(changes(sessions[1], {sessions[0], sessions[1], session("2026-05-01")}), "");
}
