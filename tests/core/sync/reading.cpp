/*
 * Checks what may be written about the reading of a book and what is made of it when read back.
 * The first tests hold values against the write checks and compare the exact refusals. The others
 * fill an EntityState, or a list of events, and look at the result: the progress to show, the
 * event to log, or the shelf to move the book to. Writing is strict and refuses with a reason,
 * while reading leaves out what it cannot use and keeps the rest.
 */
#include "core/sync/reading.h"

#include <gtest/gtest.h>

#include "core/sync/validate.h"

using namespace core::sync;
using Object = json::Value::Object;

namespace {

const model::Id book = model::Id::random();

// Takes the object by value, so a call on good changes a copy and the next row starts from a sound
// value again. A null is stored under the key and does not remove it. The object must really hold
// an object, as the pointer is not checked.
json::Value with(json::Value object, std::string_view key, json::Value value) {
  object.object()->insert_or_assign(std::string(key), std::move(value));
  return object;
}

model::ReadingProgress progress(double percent, std::string at, std::string source = "kobo") {
  model::ReadingProgress progress;
  progress.percent = percent;
  progress.source = std::move(source);
  progress.updated_at = std::move(at);
  return progress;
}

// ms is the clock of the write and has nothing to do with times inside the value; the tests use
// the two against each other.
void set(model::EntityState& state, const std::string& field, json::Value value, std::uint64_t ms = 0) {
  state.fields[field] = {std::move(value), {ms, 0, "r"}, model::Id::random()};
}

// Empty text stands for no refusal, which lets accepted and refused rows share one comparison.
std::string said(const Refusal& refusal) { return refusal ? refusal->message : ""; }

}  // namespace

TEST(Reading, OnlyGoodValuesMayBeWritten) {
  // reading_progress_kobo would have 21 characters and not 33, so the source is not simply
  // appended, as manual is.
  const std::string progress_field_of_kobo = progress_field("kobo");
  EXPECT_EQ(progress_field_of_kobo.size(), 33u);
  EXPECT_EQ(progress_field("manual"), "reading_progress_manual");
  const json::Value good = json::to_value(progress(42, "2026-05-01T10:00:00Z"));
  // The limits are tried from both sides, such as notes of 10'000 and 10'001 characters.
  // started_at may have an offset and a blank for the T, but the updated_at of progress must end
  // in Z. Rows with two faults fix the order of the checks: with source kindle and a position of
  // 1'025 bytes, the name of the field is reported and not the length.
  const struct {
    std::string field;
    json::Value value;
    std::string expected;  // empty: accepted
  } cases[] = {
      {"reading_status", "on_hold", ""},
      {"reading_status", {}, ""},
      {"reading_status", "Reading", "must be a status token or null"},
      {"started_at", "2026-05-01 10:00:00+02:00", ""},
      {"started_at", "2026-05-01", "must be an RFC 3339 timestamp"},
      {"started_at", "2026-05-01T10:00:00 ", "must be an RFC 3339 timestamp"},
      {"finished_at", 5, "must be an RFC 3339 timestamp or null"},
      {"edition", "{" + book.text() + "}", ""},
      {"read_edition", "first", "must be a catalog edition id (UUID) or null"},
      {"shelved_on", "2026-02-29", "must be a day YYYY-MM-DD (1000-9999) or null"},
      {"private_note", std::string(10'000, 'x'), ""},
      {"private_note", std::string(10'001, 'x'), "at most 10000 characters"},
      {"private_note", 5, "must be a string or null"},
      {progress_field_of_kobo, good, ""},
      {progress_field_of_kobo, {}, ""},
      {progress_field_of_kobo, "42", "invalid type: string \"42\", expected struct ReadingProgress"},
      {progress_field_of_kobo, with(good, "x", std::string(4'096, 'x')), "at most 4096 bytes"},
      {progress_field_of_kobo, with(good, "percent", 100.5), "percent and furthest_percent must be 0-100"},
      {progress_field_of_kobo, with(good, "furthest_percent", -1), "percent and furthest_percent must be 0-100"},
      {progress_field_of_kobo, with(good, "source", "  "), "source must be 1..=256 bytes"},
      {progress_field_of_kobo, with(with(good, "source", "kindle"), "position", std::string(1'025, 'x')),
       "field name must be progress_field(source)"},
      {progress_field_of_kobo, with(good, "position", std::string(1'025, 'x')), "position at most 1024 bytes"},
      {progress_field_of_kobo, with(good, "scheme", "CFI"), "scheme and source_kind must match [a-z][a-z0-9_]{0,63}"},
      {progress_field_of_kobo, with(good, "updated_at", "2026-05-01T10:00:00+02:00"),
       "updated_at must be an RFC 3339 UTC timestamp (…Z)"},
  };
  for (const auto& [field, value, expected] : cases) {
    EXPECT_TRUE(is_reading_field(field));
    EXPECT_EQ(said(check_reading_field(field, value)),
              expected.empty() ? "" : "bad value for " + field + ": " + expected);
  }
  // The prefix without a source is no field.
  EXPECT_FALSE(is_reading_field("reading_progress"));
}

TEST(Reading, OnlyGoodEventsMayBeWritten) {
  // Serves as the base of the refused rows, each of which spoils one member, so that the refusal
  // can be due to that member alone.
  const json::Value good = progress_event(book, progress(42, "2026-05-01T10:00:00.5Z"));
  // The origin puts "auto:" before the source, so a source of 256 bytes gives 261, which passes,
  // and 262 is refused. A percent is required for progress, while a status event may go without.
  const std::pair<json::Value, std::string> cases[] = {
      {good, ""},
      {status_event(book, model::Shelf::read, "2026-05-01T10:00:00Z", "manual", 100), ""},
      {status_event(book, {}, "2026-05-01T10:00:00Z", "kobo", {}, auto_origin(std::string(256, 'x'))), ""},
      {json::Value::List{}, "value: reading_event create value must be an object"},
      {with(good, "book_id", "b"), "book_id: must be a book UUID"},
      {with(good, "at", "2026-05-01"), "at: must be an RFC 3339 UTC timestamp (…Z)"},
      {with(good, "kind", "Progress"), "kind: must match [a-z][a-z0-9_]{0,63}"},
      {with(good, "source", std::string(257, 'x')), "source: must be 1..=256 bytes"},
      {with(good, "percent", {}), "percent: must be 0-100 (required for progress)"},
      {with(good, "percent", "42"), "percent: must be 0-100 (required for progress)"},
      {with(good, "approximate", 1), "approximate: must be a boolean"},
      {with(good, "status", ""), "status: must be a status token or null"},
      {with(good, "origin", std::string(262, 'x')), "origin: must be a short string or null"},
  };
  for (const auto& [value, expected] : cases)
    EXPECT_EQ(said(check_new_reading_event(value)), expected.empty() ? "" : "bad value for " + expected);
}

TEST(Reading, ABookShowsItsNewestProgressFirst) {
  model::EntityState state;
  // A book without any fields reads as a default value and is no error.
  EXPECT_EQ(read_reading(state), model::BookReading());
  set(state, "reading_status", "Reading");
  set(state, "started_at", "2026-05-01T10:00:00Z");
  set(state, progress_field("a"), json::to_value(progress(10, "2026-05-01T10:00:00.5Z", "a")), 9);
  set(state, progress_field("b"), json::to_value(progress(20, "2026-05-01T10:00:00.500000000Z", "b")), 10);
  set(state, progress_field("c"), json::to_value(progress(30, "2026-05-02T10:00:00Z", "c")));
  set(state, progress_field("d"), json::to_value(progress(40, "2026-05-03", "d")));
  set(state, progress_field("e"), "theirs");
  // c has the newest instant and goes first, though its write clock is the lowest. a and b name
  // the same instant, .5 and .500000000, so the later write, 10 against 9, puts b before a. d has
  // a day without a time and e is no object, so both are left out.
  const model::BookReading reading = read_reading(state);
  // "Reading" with a capital is no status token, so it reads as no status, and the fields beside
  // it still count.
  EXPECT_EQ(reading.status, std::nullopt);
  EXPECT_EQ(reading.started_at, "2026-05-01T10:00:00Z");
  std::string sources;
  for (const auto& source : reading.sources) sources += source.source;
  EXPECT_EQ(sources, "cba");
  EXPECT_EQ(reading.progress, reading.sources[0]);
}

TEST(Reading, ANoteIsKeptWithoutBlanksAroundIt) {
  // The length is taken after the blanks are cut off: 10'002 characters come in here and 10'000
  // count.
  EXPECT_EQ(clean_note(" " + std::string(10'000, 'x') + "\n")->value(), std::string(10'000, 'x'));
  // This is a no-break space in UTF-8, which counts as a blank too, so no note is left.
  EXPECT_EQ(clean_note("\xC2\xA0"), std::nullopt);
  EXPECT_EQ(clean_note({}), std::nullopt);
  EXPECT_FALSE(clean_note(std::string(10'001, 'x')));
  // A day that does not exist and a blank note each read as nothing. A note with text keeps the
  // blanks around it, since reading does not trim.
  EXPECT_EQ(read_personal("2026-13-01", " "), model::BookPersonal());
  EXPECT_EQ(read_personal("2026-12-01", " N "), (model::BookPersonal{"2026-12-01", " N "}));
}

TEST(Reading, TheLogTakesSteps) {
  const auto event = [](std::string kind, std::string at, std::optional<double> percent, std::string source = "kobo") {
    return model::ReadingEvent{"", book.text(), std::move(at), std::move(kind), std::move(source), percent};
  };
  // Newest first. A kobo report is measured against the third, the newest progress event of its
  // own source. Against the 44 of the first two, 42.5 would be a step of 1.5 and be logged, which
  // the third case below rules out.
  const std::vector events{event("started", "2026-05-01T12:00:00Z", 44),
                           event("progress", "2026-05-01T11:00:00Z", 44, "x"),
                           event("progress", "2026-05-01T10:00:00Z", 42), event("progress", "2026-04-01T10:00:00Z", 1)};
  // With an empty log there is nothing to measure against, so the first report is logged.
  EXPECT_TRUE(is_worth_logging(progress(42, "2026-05-01T10:00:00Z"), {}));
  // Measured from 42 percent at 10:00. The same instant is not logged again, not even with 50
  // percent. One percent more is a step after a minute, while half a percent is none after 11
  // hours. With no change at all 13 hours later will do, and so will 12 hours earlier, so the
  // distance counts in both directions. A time that cannot be read is not logged.
  const std::tuple<double, std::string, bool> cases[] = {
      {50, "2026-05-01T10:00:00.0Z", false}, {43, "2026-05-01T10:01:00Z", true}, {42.5, "2026-05-01T21:00:00Z", false},
      {42, "2026-05-01T23:00:00Z", true},    {42, "2026-04-30T22:00:00Z", true}, {90, "2026-05-01", false},
  };
  for (const auto& [percent, at, expected] : cases)
    EXPECT_EQ(is_worth_logging(progress(percent, at), events), expected) << percent << ' ' << at;
}

TEST(Reading, ProgressMovesABookOnUnlessTheUserSaidOtherwise) {
  constexpr std::uint64_t at = 1'777'629'600'000;  // 2026-05-01T10:00:00Z
  // All four share one instant, so the rows below differ by percent and flags and not by time.
  model::ReadingProgress begun = progress(3, "2026-05-01T10:00:00Z"), ended = begun, unknown = begun, unopened = begun;
  ended.reached_end = true;
  unknown.percent = unopened.percent = 0;
  // At 0 percent the approximate flag tells two cases apart: unknown may well be further on and
  // moves the book, while an exact 0 means that it was not opened.
  unknown.approximate = true;
  // The first member is the shelf to move to and the second whether to ask the user if the book is
  // finished. Both may be set: an unread book that is ended goes to reading and asks as well.
  const AutoAction nothing, reading{model::Shelf::reading}, read{model::Shelf::read}, asks{{}, true},
      reading_and_asks{model::Shelf::reading, true};
  // Shelves the user has settled, read and abandoned, are left alone, and so is a status that is
  // not known here.
  const struct {
    json::Value status;
    model::ReadingProgress progress;
    AutoAction asking, marking;  // by the setting that marks finished books as read
  } cases[] = {
      {{}, begun, reading, reading},
      {{}, unknown, reading, reading},
      {{}, unopened, nothing, nothing},
      {{}, ended, reading_and_asks, read},
      {"want_to_read", begun, reading, reading},
      {"want_to_read", ended, reading_and_asks, read},
      {"reading", begun, nothing, nothing},
      {"reading", ended, asks, read},
      {"read", ended, nothing, nothing},
      {"abandoned", begun, nothing, nothing},
      {"of_a_newer_program", ended, nothing, nothing},
  };
  for (const auto& [status, progress, asking, marking] : cases) {
    model::EntityState state;
    // A null row writes no field at all, so it stands for a book that never had a status. The
    // others are written at the very instant of the progress, which does not hold the progress
    // back.
    if (!status.is_null()) set(state, "reading_status", status, at);
    EXPECT_EQ(auto_action(state, false, progress, false), asking) << json::encode(status);
    EXPECT_EQ(auto_action(state, false, progress, true), marking) << json::encode(status);
  }
  model::EntityState state;
  set(state, "reading_status", "want_to_read", at + 1);
  // The status was written a millisecond after the progress, so the user's word is the newer one
  // and stays.
  EXPECT_EQ(auto_action(state, false, begun, false), nothing);
  // With the second argument true the same status gives way, although it is newer than the
  // progress.
  EXPECT_EQ(auto_action(state, true, begun, false), reading);
  // Progress whose time cannot be read cannot be placed before or after a status, so it moves
  // nothing.
  EXPECT_EQ(auto_action({}, false, progress(3, "yesterday"), false), nothing);
}

TEST(Reading, EventsReadBackAsTheyWereWritten) {
  // Spreads the members of a created value over the fields of an entity, one for each, which is
  // the form that read_event takes.
  const auto read = [](const json::Value& value) {
    model::EntityState state;
    state.created = true;
    for (const auto& [field, member] : *value.object()) set(state, field, member);
    return read_event("e", state);
  };
  const std::string at = "2026-05-01T10:00:00Z";
  EXPECT_EQ(read(progress_event(book, progress(42.5, at))),
            (model::ReadingEvent{"e", book.text(), at, "progress", "kobo", 42.5}));
  EXPECT_EQ(
      read(status_event(book, model::Shelf::reading, at, "kobo", 3, auto_origin("kobo"))),
      (model::ReadingEvent{"e", book.text(), at, "started", "kobo", 3, false, model::Shelf::reading, "auto:kobo"}));
  // The kind follows from the shelf: reading gives started, read gives finished, and no shelf
  // gives status_change.
  EXPECT_EQ(read(status_event(book, model::Shelf::read, at, "manual"))->kind, "finished");
  EXPECT_EQ(read(status_event(book, {}, at, "manual")),
            (model::ReadingEvent{"e", book.text(), at, "status_change", "manual"}));
  // Without a readable time there is no event at all, not one with an empty time.
  EXPECT_EQ(read(with(progress_event(book, progress(42, at)), "at", "yesterday")), std::nullopt);
}
