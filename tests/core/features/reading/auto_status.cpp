/*
 * Checks how reading progress moves a book between shelves by itself, and when the reader is asked
 * instead. auto_status works out the edits, a change that can be undone and a prompt; the edits
 * are then recorded and tell passes the notices on to the account. The outcome depends on the
 * shelf the book is on, the time of the reader's own last choice against that of the report, and a
 * setting. Later tests go through the client interface with a real open book, where choices made
 * during the sitting count too.
 */
#include "core/features/reading/auto_status.h"

#include "core/base/files.h"
#include "core/features/reading/reading.h"
#include "core/interface/library.h"
#include "core/interface/reader.h"
#include "core/interface/reading.h"
#include "core/sync/locator.h"
#include "core/sync/reading.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"

using namespace features;
using core::Id;
using core::sync::set_field;
using model::Shelf;

namespace {

struct AutoStatuses : testing::Test, support::Desk {
  service::Account& account = *core.accounts.current();
  // Links the book of emma() to a work in the catalogue, whose status can then be set apart from
  // the book's.
  const Id work = Id::random();

  Id emma() { return add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}}); }
  // Does what a caller of auto_status has to do: record the edits first, then announce them. The
  // report has a fixed time, 45 ms after the clock's start, so a test makes it old by advancing
  // the clock before something else happens.
  AutoStatus read(const Id& book, double percent, const std::string& source = "reader-elsewhere") {
    const model::ReadingProgress progress{
        .percent = percent, .reached_end = percent == 100, .source = source, .updated_at = "2023-11-14T22:13:20.045Z"};
    AutoStatus status = auto_status(account, clock, book, "Emma", progress, "Desk");
    cache().record(status.edits);
    tell(account, status);
    return status;
  }
  // Gives the status, the start and the finish in one string, with "-" for a time that isn't set.
  std::string shown(const Id& book) {
    const model::BookReading reading = book_reading(account, book);
    return model::status_word(reading.status) + ' ' + reading.started_at.value_or("-") + ' ' +
           reading.finished_at.value_or("-");
  }
};

}  // namespace

TEST_F(AutoStatuses, FollowTheReader) {
  struct Case {
    std::optional<Shelf> before;
    double percent;
    bool marks_finished_read;
    std::string after;
    bool asks;
  };
  // A start has whole seconds, while the finish keeps the milliseconds of the report.
  const std::string start = " 2023-11-14T22:13:20Z ", end = "2023-11-14T22:13:20.045Z";
  // Opening a book at 0% is not reading it. At 100% the setting decides between marking it read
  // and asking, and when it asks the book stays on the reading shelf meanwhile. An abandoned book
  // is left alone even at its end.
  const Case cases[] = {
      {{}, 0, false, "none - -", false},
      {{}, 3, false, "reading" + start + "-", false},
      {Shelf::want_to_read, 3, true, "reading" + start + "-", false},
      {{}, 100, false, "reading" + start + "-", true},
      {{}, 100, true, "read" + start + end, false},
      {Shelf::reading, 50, true, "reading" + start + "-", false},
      {Shelf::reading, 100, false, "reading" + start + "-", true},
      {Shelf::reading, 100, true, "read" + start + end, false},
      {Shelf::abandoned, 100, true, "abandoned - -", false},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(model::status_word(each.before) + " " + std::to_string(each.percent));
    const Id book = add_book({{"title", "Emma"}});
    // Chosen at the clock's start and so 45 ms before the report, which may therefore overrule it.
    set_reading_status(account, clock, book, each.before);
    get(clients.reading->setAutoMarkReadOnFinish(each.marks_finished_read));
    const std::string before = shown(book);
    const AutoStatus status = read(book, each.percent);
    EXPECT_EQ(shown(book), each.after);
    EXPECT_EQ(status.prompt.has_value(), each.asks);
    // A change is announced exactly when something visible changed, so the reader never gets an
    // undo that does nothing.
    EXPECT_EQ(status.change.has_value(), before != each.after);
    if (!status.change) continue;
    // Undoing must bring back the times as well as the shelf.
    undo_auto_change(account, status.change->shown.id);
    EXPECT_EQ(shown(book), before);
  }
}

TEST_F(AutoStatuses, TellWhatTheyDid) {
  const Id book = emma();
  read(book, 100);
  const auto changes = clients.reading->readingAutoChanges();
  ASSERT_EQ(changes.size(), 1);
  EXPECT_EQ(changes[0].message, "Moved to Currently Reading — Desk");
  // Progress from this very replica is named by the device in the same way as progress from
  // elsewhere.
  const AutoStatus here = read(add_book({{"title", "Persuasion"}}), 5, core::sync::reader_source(cache().replica_id()));
  EXPECT_EQ(here.change.value().shown.message, "Moved to Currently Reading — Desk");
  const auto prompts = clients.reading->markReadPrompts();
  ASSERT_EQ(prompts.size(), 1);
  EXPECT_EQ(prompts[0].message, "You reached the end of “Emma”. Mark it as read?");
  // Prepares the account anew from its folder, so it sees only the prompts that were stored and
  // not those in memory.
  const auto asked_after_restart = [&] {
    return service::Accounts(clock).prepare(account.folder, account.id)->reading_notices.lock()->prompts;
  };
  EXPECT_EQ(asked_after_restart(), prompts);
  const auto expect_none = [&] {
    // An empty edit is waited for first, so that edits started before it are done when the stored
    // prompts are read.
    core.edits.start([](core::Stop) {}).wait({});
    EXPECT_EQ(asked_after_restart().size(), 0);
  };
  clients.reading->dismissMarkReadPrompt(book);
  expect_none();
  // Puts the dismissed prompt back, to see it go away for the other reason.
  tell(account, {.prompt = prompts[0]});
  // The status arrives as a plain edit without going through this account's own actions, and the
  // question is settled all the same.
  cache().record({set_field("book", book.text(), "reading_status", "read")});  // on another computer
  EXPECT_EQ(clients.reading->markReadPrompts().size(), 0);
  expect_none();
  const auto events = cache().reading_events(book);
  ASSERT_EQ(events.size(), 1);
  // The origin names the source of the progress, so the log can tell an automatic start from one
  // the reader chose.
  EXPECT_EQ(events[0].kind + " " + events[0].origin.value_or(""), "started auto:reader-elsewhere");
}

TEST_F(AutoStatuses, LeaveWhatTheReaderChoseLater) {
  const Id book = emma();
  clock.advance(std::chrono::minutes(1));
  // Chosen a minute after the time of the report, so the report is old news and changes nothing.
  set_reading_status(account, clock, book, Shelf::want_to_read);
  EXPECT_FALSE(read(book, 3).change);
}

// Who has read the end on an e-reader looks something up here, and plugs it in another day.
TEST_F(AutoStatuses, AskAboutAnEndThatIsOlderThanWhatTheyDidBeforeThisStart) {
  const Id book = emma();
  clock.advance(std::chrono::minutes(1));
  ASSERT_TRUE(read(book, 60).change);
  *account.reading_notices.lock() = {};
  // The report is older than the move to the reading shelf, but that move was automatic and no
  // choice of the reader, so the end is still worth asking about.
  EXPECT_TRUE(read(book, 100).prompt);
  clock.advance(std::chrono::minutes(1));
  // Now the reader chose the shelf after the report. It ends up the same as before, so only the
  // time of the choice can silence the question.
  set_reading_status(account, clock, book, Shelf::want_to_read);
  set_reading_status(account, clock, book, Shelf::reading);
  EXPECT_FALSE(read(book, 100).prompt);
}

TEST_F(AutoStatuses, LeaveWhatTheReaderChoseWhileTheBookIsOpen) {
  core::write_file(folder / "emma.epub", small_epub({"Hartfield", "Highbury", "Randalls", "Donwell", "Box Hill"}));
  const Id book = get(clients.core->importFile(folder / "emma.epub", [](const auto&...) {})).book_id;
  get(clients.core->sync([](const auto&) {}));
  const auto open = [&] { return get(clients.reader->openReader(book, "Desk", [](const auto&) {})); };
  auto reader = open();
  // Goes one chapter further each time, from 1 up to the last, 4, and forces the save so that none
  // waits for the interval.
  auto turn = [&, page = 0u]() mutable {
    clock.advance(std::chrono::minutes(1));
    get(reader->savePosition({.spine = ++page, .progression = 0.5}, true));
    return book_reading(account, book).status;
  };
  EXPECT_EQ(turn(), Shelf::reading);
  get(clients.reading->undoReadingAutoChange(clients.reading->readingAutoChanges().at(0).id));
  // The undo holds for the rest of the sitting, or the next page would move the book straight
  // back.
  EXPECT_EQ(turn(), std::nullopt);
  get(clients.reading->setReadingStatus(book, Shelf::want_to_read));
  EXPECT_EQ(turn(), Shelf::want_to_read);
  // A new sitting forgets that, so reading on counts again. The lambda refers to the variable and
  // uses the new book.
  reader = open();
  EXPECT_EQ(turn(), Shelf::reading);

  get(clients.reading->setReadingStatus(book, Shelf::read));
  get(clients.reading->setReadingStatus(book, Shelf::reading));  // once more
  // Dismisses the question after looking, so the next call sees only a new one.
  const auto finish = [&](double progression) {
    clock.advance(std::chrono::minutes(1));
    get(reader->savePosition({.spine = 4, .progression = progression, .at_end = true}, true));
    const bool asks = !clients.reading->markReadPrompts().empty();
    clients.reading->dismissMarkReadPrompt(book);
    return asks;
  };
  EXPECT_TRUE(finish(0.9)) << "that end is news";
  // Still marked as the end, but the sitting has already asked about it.
  EXPECT_FALSE(finish(0.5)) << "who turns back to the notes knows it";
}

// A copy of a work that was read and put on the shelf before the book came.
TEST_F(AutoStatuses, KnowTheStatusOfTheWork) {
  // Sets the status on the work alone; the book itself has none.
  const auto shelve = [&](const char* status, const char* started_at) {
    cache().record({set_field("shelved_work", work.text(), "reading_status", status),
                    set_field("shelved_work", work.text(), "started_at", started_at)});
  };
  const Id book = emma();
  shelve("read", "2020-01-01T00:00:00Z");
  // The work was read already, so leafing through a new copy must not put it back among those
  // being read.
  EXPECT_FALSE(read(book, 3).change);
  shelve("want_to_read", "2020-01-01T00:00:00Z");
  EXPECT_TRUE(read(book, 3).change);
  // The book moves to the reading shelf but keeps the start known from the work instead of
  // beginning anew.
  EXPECT_EQ(shown(book), "reading 2020-01-01T00:00:00Z -");
}
