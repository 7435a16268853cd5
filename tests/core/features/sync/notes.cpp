/*
 * Checks that private notes written on several computers in ignorance of each other are all kept,
 * while a text written in knowledge of an older one replaces it. Edits go into a computer's cache,
 * pass() exchanges them with the log of one scripted service, and the outcome is read from the
 * entity state or through features::standing. Where two texts are joined, the later comes first,
 * then a blank line and what the earlier one adds. Clocks are moved by hand, because they decide
 * which text is the later. Handlers at the service break passes, refuse a cursor or slip in an
 * edit at a chosen moment.
 */
#include "core/features/highlights/highlights.h"
#include "core/features/reading/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/features/sync/pass.h"

using support::Computer;
using support::SyncService;
using namespace std::chrono_literals;

namespace {

// Two computers of one reader, who both have a note that begins with `first`.
struct Notes : testing::Test {
  // Declared before the computers, which are built from it and have to be gone before it is.
  SyncService service;
  Computer desk{service}, train{service};
  const std::string work = core::Id::random().text();

  void write(Computer& computer, const char* text) {
    // Both clocks move, whoever writes, so a later call gives a later time on either computer. A
    // third computer's clock has to be moved by the test.
    desk.clock.advance(std::chrono::minutes(1)), train.clock.advance(std::chrono::minutes(1));
    computer.cache().record({core::sync::set_field("shelved_work", work, "private_note", text)});
  }
  std::string on(Computer& computer) {
    return core::sync::text_of(computer.cache().entity_state(work), "private_note").value_or("");
  }
  std::string of_book(Computer& computer, const std::string& book) {  // as its page shows it
    const auto now = features::standing(*computer.accounts.current(), core::Id::parse(book));
    return core::sync::text_of(now.said, "private_note").value_or("");
  }
  void note(const std::string& book, const char* text) {
    desk.clock.advance(std::chrono::minutes(1));
    desk.cache().record({core::sync::set_field("book", book, "private_note", text)});
  }
  // Puts the link straight into the service's log, as if another program had made it. The desk
  // does not know of it until its next pass.
  void match_elsewhere(const std::string& book) {  // to the work
    desk.clock.advance(std::chrono::minutes(1));
    service.log.push_back(core::sync::set_field("book", book, "catalog_link", json::Value::Object{{"work_id", work}}));
    service.log.back().op_id = core::Id::random();
    service.log.back().hlc = model::Hlc{desk.clock.unix_ms(), 0, "api"}.text();
  }
  void match(const std::string& book) {
    match_elsewhere(book);
    desk.pass();
  }
  // The next one: the service has compacted its log, and sends all of it.
  void refuse_cursor() {
    // Only the first request with a cursor is refused; false leaves all others to the service.
    service.follow([refused = false](support::Visit& visit, const auto&) mutable {
      if (refused || !visit.query.contains("cursor")) return false;
      SyncService::refuse(visit, 410, "cursor-expired", "invalid_input");
      return refused = true;
    });
  }
  // After the first page that comes in.
  static void break_off(Computer& computer) {
    // The tests lower page_size first, so that one page does not bring everything.
    std::stop_source stop;
    const auto report = [&](model::Progress step) {
      if (step.phase == model::Progress::Phase::pulling) stop.request_stop();
    };
    EXPECT_THROW(computer.sync.pass(report, stop.get_token()), core::Cancelled);
  }
  // Until no computer has anything new.
  void sync() {
    // The sum, unlike a chain of ||, runs all four passes in every round. Joined notes are edits
    // that have to be sent in turn, so a few rounds are normal, but computers that keep answering
    // each other would fail at the limit. The assertion leaves only this function, not the test.
    for (int round = 0; desk.pass().pulled + train.pass().pulled + desk.pass().pending + train.pass().pending; ++round)
      ASSERT_LT(round, 4);
  }
};

}  // namespace

// In the second case both texts have Tea, so only Milk and Jam are added below the train's. A text
// that is contained in the other adds nothing, even when it is the later one, as in the fourth
// case. An emptied note gives way to a written one from either side.
TEST_F(Notes, KeepBothTextsThatWereWrittenApart) {
  const struct {
    const char *first, *desk, *train, *both;  // the train's is the later one
  } cases[] = {
      {"", "Ask Ann", "Compare chapter 3", "Compare chapter 3\n\nAsk Ann"},
      {"Tea", "Tea\nMilk\nJam", "Tea\nBread", "Tea\nBread\n\nMilk\nJam"},
      {"Tea", "Tea and milk", "Tea and milk, but no sugar", "Tea and milk, but no sugar"},
      {"Tea", "Tea and milk", "Tea", "Tea and milk"},
      {"Tea", "Tea and milk", "", "Tea and milk"},
      {"Tea", "", "Tea and milk", "Tea and milk"},
  };
  for (const auto& each : cases) {
    for (const bool desk_is_first : {true, false}) {
      // Replaces the result of the round before and, once synced, is the text that both computers
      // start from.
      write(desk, each.first);
      sync();
      // Must not turn up in the result: the desk itself wrote over it before anyone else saw it.
      write(desk, "A passing thought");
      write(desk, each.desk);
      write(train, each.train);
      // The service then gets the later text before the earlier one, which must not change the
      // outcome.
      if (!desk_is_first) train.pass();
      sync();
      EXPECT_EQ(on(desk), each.both);
      EXPECT_EQ(on(train), each.both);
    }
  }
}

// The pull stops after a page of at most two operations, and the next pass has to go on without
// losing either side. Of the desk's two texts only the last may remain, as the desk itself
// replaced the first.
TEST_F(Notes, WrittenApartAreKeptAlsoWhenThePullBreaksOff) {
  write(desk, "");
  sync();
  write(desk, "Ask Ann");
  write(desk, "Ask Ann or Bob");
  desk.pass();
  write(train, "Compare chapter 3");
  service.page_size = 2;
  break_off(train);
  sync();
  for (Computer* computer : {&desk, &train}) EXPECT_EQ(on(*computer), "Compare chapter 3\n\nAsk Ann or Bob");
}

// The note is stored while another one, which isn't shown yet, comes in.
TEST_F(Notes, WrittenWhileAnotherComesInAreKept) {
  write(desk, "");
  sync();
  write(desk, "Ask Ann");
  desk.pass();
  // Makes the train's text the later one, so it has to come first.
  train.clock.advance(std::chrono::minutes(2));
  core::Work<void> edit;
  // The first GET starts an edit beside the pass. The cursor is read while that request is still
  // unanswered, so a change of it shows that the page has been stored.
  service.follow([&, has_begun = false](support::Visit& visit, const auto&) mutable {
    if (visit.method == "GET" && !std::exchange(has_begun, true))
      edit = train.edits.start([&, before = train.cache().cursor()](const core::Stop& stop) {
        // Read before the page is stored, as by a reader who still has the old text in view. The
        // job then waits up to 50 times 2 ms for the cursor to move and records a text that knows
        // nothing of the desk's, though the cache already has it.
        const std::string shown = on(train);
        for (int i = 0; i < 50 && train.cache().cursor() == before; ++i) core::SystemClock().sleep(2ms, stop);
        train.cache().record(
            {core::sync::set_field("shelved_work", work, "private_note", shown + "Compare chapter 3")});
      });
    return false;
  });
  train.pass();
  // The edit has to be recorded before the computers sync, or the check could miss it.
  edit.wait({});
  service.follow({});
  sync();
  for (Computer* computer : {&desk, &train}) EXPECT_EQ(on(*computer), "Compare chapter 3\n\nAsk Ann");
}

// The desk's clock is ahead, so that each of its texts takes the place of one from the train.
TEST_F(Notes, WrittenApartAreKeptThoughOneMoreIsWrittenAfterThePullBrokeOff) {
  desk.clock.advance(std::chrono::minutes(9));
  write(train, "Compare chapter 3");
  write(desk, "Ask Ann");
  write(desk, "Ask Ann or Bob");
  desk.pass();
  service.page_size = 1;
  break_off(train);
  // Written when the train has only a part of the desk's operations. Its earlier text must survive
  // too, since one from the desk with a later time had taken its place.
  write(train, "Ask Ann today");
  sync();
  for (Computer* computer : {&desk, &train})
    for (const char* const text : {"Ask Ann or Bob", "Compare chapter 3", "Ask Ann today"})
      EXPECT_TRUE(on(*computer).contains(text)) << on(*computer);
}

// Each break leaves the train with part of the log, and it writes again in between. The checks ask
// that the texts are there, not in which order, and leave open what becomes of Compare chapter 3,
// which the train wrote over.
TEST_F(Notes, WrittenApartAreKeptThoughThePullBreaksOffTwice) {
  write(desk, "Ask Ann");
  desk.pass();
  write(train, "Compare chapter 3");
  service.page_size = 1;
  break_off(train);
  desk.pass();
  write(desk, "Compare chapter 4");
  desk.pass();
  write(train, "Lent to Bob");
  break_off(train);
  sync();
  for (Computer* computer : {&desk, &train})
    for (const char* const text : {"Ask Ann", "Compare chapter 4", "Lent to Bob"})
      EXPECT_TRUE(on(*computer).contains(text)) << on(*computer);
}

TEST_F(Notes, WrittenApartAreKeptThoughBothGoOnBeforeTheOneHearsOfTheOther) {
  write(desk, "Ask Ann");
  desk.pass();
  write(train, "Compare chapter 3");
  // Only the pull fails. The train's note can still reach the service, so the desk hears of the
  // train while the train has not heard of the desk.
  service.follow([](support::Visit& visit, const auto&) {
    const bool is_lost = visit.method == "GET" && visit.path == "/v1/sync/ops";
    if (is_lost) visit.answer(503);
    return is_lost;
  });
  EXPECT_NE(train.failure(), "");
  service.follow({});
  desk.pass();
  write(desk, "Compare chapter 4");
  desk.pass();
  write(train, "Lent to Bob");
  sync();
  for (Computer* computer : {&desk, &train})
    for (const char* const text : {"Ask Ann", "Compare chapter 4", "Lent to Bob"})
      EXPECT_TRUE(on(*computer).contains(text)) << on(*computer);
}

// The one text is older than what the train has heard before.
TEST_F(Notes, WrittenApartAreKeptWhereTheLogIsReadAnew) {
  write(desk, "Tea");
  sync();
  write(desk, "Ask Ann");
  train.clock.advance(std::chrono::minutes(1));
  // An edit of something else, later than Ask Ann, which the desk has not sent yet. After this
  // pass the time of an operation no longer tells whether the train has heard it.
  train.cache().record({core::sync::set_field("book", core::Id::random().text(), "title", "Emma")});
  train.pass();
  desk.pass();
  write(train, "Compare chapter 3");
  // The train now gets Tea again along with Ask Ann. It knew the first when it wrote and not the
  // second, so only Ask Ann may be added.
  refuse_cursor();
  train.pass();
  sync();
  for (Computer* computer : {&desk, &train}) EXPECT_EQ(on(*computer), "Compare chapter 3\n\nAsk Ann");
}

TEST_F(Notes, OldTextsStayAwayWhereTheLogIsReadAnewAndThatBreaksOff) {
  for (const char* text : {"Tea", "Ask Ann", "Ask Bob"}) write(desk, text);
  desk.pass();
  for (const bool has_snapshot : {false, true}) {
    SCOPED_TRACE(has_snapshot);
    Computer phone{service};
    // Drops what the phone of the round before sent and undoes its page size, so both rounds start
    // from the desk's three texts.
    service.log.resize(3), service.page_size = 500;
    // With a snapshot at position 3 the phone gets only the last text and never hears of the two
    // before it. They must stay away all the same when the log is read from its start.
    if (has_snapshot) service.snapshot = {{{"shelved_work", work, desk.cache().entity_state(work)}}, "3"};
    phone.pass();
    write(phone, "Compare chapter 3");
    service.page_size = 1;
    refuse_cursor();
    break_off(phone);
    phone.pass();
    EXPECT_EQ(on(phone), "Compare chapter 3");
  }
}

// Each write follows a sync, so the writer has seen the old text and nothing is joined. That has
// to hold as well after a refused cursor makes a computer read the log again.
TEST_F(Notes, AreReplacedByWhoeverKnowsTheOldText) {
  for (int turn = 0; turn < 3; ++turn) {
    write(desk, "From the desk");
    sync();
    write(train, "From the train");
    sync();
    EXPECT_EQ(on(desk), "From the train");
  }
  refuse_cursor();
  write(desk, "From the desk");
  sync();
  EXPECT_EQ(on(train), "From the desk");

  // What the train wrote is no longer there: its disk was brought back from a backup.
  write(desk, "Old");
  desk.pass();
  service.log.push_back(core::sync::set_field("shelved_work", work, "private_note", "New"));
  service.log.back().op_id = core::Id::random();
  // The train's own replica id marks the operation as one that it wrote itself, and the extra
  // millisecond puts it after Old.
  service.log.back().hlc = model::Hlc{desk.clock.unix_ms() + 1, 0, train.cache().replica_id()}.text();
  sync();
  EXPECT_EQ(on(train), "New");
}

TEST_F(Notes, OfThreeComputersAreAllKept) {
  Computer phone{service};
  write(desk, "Ask Ann");
  write(train, "Compare chapter 3");
  // write() has moved the other two clocks by two minutes, so three make the phone's note the
  // latest.
  phone.clock.advance(std::chrono::minutes(3));
  phone.cache().record({core::sync::set_field("shelved_work", work, "private_note", "Lent to Bob")});
  // Fixed rounds, since sync() knows only the desk and the train.
  for (int round = 0; round < 4; ++round)
    for (Computer* computer : {&phone, &desk, &train}) computer->pass();
  for (Computer* computer : {&phone, &desk, &train})
    for (const char* const text : {"Ask Ann", "Compare chapter 3", "Lent to Bob"})
      EXPECT_TRUE(on(*computer).contains(text)) << on(*computer);
}

// The first note came in while the other one still waited.
TEST_F(Notes, OfAHighlightAreKeptWithOneThatWaits) {
  const core::Id id = features::create_highlight(*desk.accounts.current(), desk.clock, {{}, "A passage", {}}).id;
  sync();
  features::set_highlight_note(*desk.accounts.current(), id, "Ask Ann");
  desk.pass();
  train.clock.advance(std::chrono::minutes(1));
  // Writes the train's note when it asks for new operations and has none queued, that is after it
  // had its turn to send and before the desk's note arrives. Once the note is queued the condition
  // no longer holds.
  service.follow([&](support::Visit& visit, const auto&) {
    if (visit.path == "/v1/sync/ops" && visit.method == "GET" && !train.cache().pending_summary().queued)
      features::set_highlight_note(*train.accounts.current(), id, "Compare chapter 3");
    return false;
  });
  train.pass();
  service.follow({});
  sync();
  for (Computer* computer : {&desk, &train})
    EXPECT_EQ(features::highlight(*computer->accounts.current(), id).note, "Compare chapter 3\n\nAsk Ann");
}

// The first match joins the note of the book with that of the work. The edit through note_edits is
// made in knowledge of both, so a second match to the same work must not bring the old texts back.
TEST_F(Notes, OfABookAndOfTheWorkThatItIsMatchedToAreKept) {
  const std::string book = core::Id::random().text();
  write(train, "Dull, at school");
  sync();
  note(book, "Funny, after all");
  match(book);
  EXPECT_EQ(of_book(desk, book), "Funny, after all\n\nDull, at school");
  desk.clock.advance(std::chrono::minutes(1));
  desk.cache().record(features::note_edits(*desk.accounts.current(), core::Id::parse(work), "Funny"));
  match(book);
  sync();
  for (Computer* computer : {&desk, &train}) EXPECT_EQ(of_book(*computer, book), "Funny");
}

// The link is older than the book's note but reaches the desk after it, so the desk wrote without
// knowing that the two belong together.
TEST_F(Notes, OfABookAreKeptWithThoseOfTheWorkThoughTheMatchIsHeardOfLate) {
  const std::string book = core::Id::random().text();
  write(desk, "Dull, at school");
  match_elsewhere(book);
  note(book, "Funny, after all");
  desk.pass();
  EXPECT_EQ(of_book(desk, book), "Funny, after all\n\nDull, at school");
}

// Wanted for Ann was replaced while one copy was matched. A second copy, matched later and without
// a note of its own, must show the new text and not revive the old one.
TEST_F(Notes, ThatWereReplacedDoNotComeBackWithAnotherCopy) {
  write(desk, "Wanted for Ann");
  const core::Id book = core::Id::random();
  desk.cache().record({core::sync::set_field("book", book.text(), "title", "Emma")});
  match(book.text());
  desk.clock.advance(std::chrono::minutes(1));
  desk.cache().record(features::note_edits(*desk.accounts.current(), core::Id::parse(work), "Lent to Bob"));
  const std::string better = core::Id::random().text();
  desk.cache().record({core::sync::set_field("book", better, "title", "Emma, annotated")});
  match(better);
  for (const std::string& copy : {book.text(), better}) EXPECT_EQ(of_book(desk, copy), "Lent to Bob");
}

// The order follows the times of the notes, the latest first, and not the order in which the books
// were matched.
TEST_F(Notes, OfBooksThatAreMatchedToOneWorkAreKept) {
  const std::string original = core::Id::random().text(), translation = core::Id::random().text(),
                    audio = core::Id::random().text();
  note(original, "Short sentences");
  note(translation, "Long ones");
  note(audio, "Too slow");
  match_elsewhere(audio);
  match_elsewhere(original);
  match(translation);
  for (const std::string& book : {original, translation, audio})
    EXPECT_EQ(of_book(desk, book), "Too slow\n\nLong ones\n\nShort sentences");
}

TEST_F(Notes, OfTwoBooksAreKeptBesideALaterOneOfTheWorkThatTheyAreMatchedTo) {
  const core::Id original = core::Id::random(), translation = core::Id::random();
  // Empty notes give both computers the same start, before the train writes its texts.
  for (const core::Id& book : {original, translation}) note(book.text(), "");
  sync();
  // The train does not send these until the last sync(), so the desk writes Funny without having
  // seen them. Though an hour later, it must not replace them.
  train.cache().record({core::sync::set_field("book", original.text(), "private_note", "Short sentences"),
                        core::sync::set_field("book", translation.text(), "private_note", "Long ones")});
  match_elsewhere(original.text());
  match(translation.text());
  desk.clock.advance(std::chrono::hours(1));
  desk.cache().record(features::note_edits(*desk.accounts.current(), core::Id::parse(work), "Funny"));
  sync();
  for (Computer* computer : {&desk, &train}) {
    const auto now = features::standing(*computer->accounts.current(), core::Id::parse(work));
    const std::string shown = core::sync::text_of(now.said, "private_note").value_or("");
    for (const char* text : {"Short sentences", "Long ones", "Funny"}) EXPECT_TRUE(shown.contains(text)) << shown;
  }
}

// The desk deletes the translation before its pass brings the links. Its note still has to count
// for the work, as the deletion was made without knowing that the two are one.
TEST_F(Notes, OfTwoBooksAreKeptThoughOneIsDeletedBeforeItIsKnownThatTheyAreOneWork) {
  const std::string original = core::Id::random().text(), translation = core::Id::random().text();
  note(original, "Short sentences");
  note(translation, "Long ones");
  match_elsewhere(original);
  match_elsewhere(translation);
  desk.cache().record({core::sync::delete_entity("book", translation)});
  desk.pass();
  const auto now = features::standing(*desk.accounts.current(), core::Id::parse(work));
  EXPECT_EQ(core::sync::text_of(now.said, "private_note"), "Long ones\n\nShort sentences");
}
