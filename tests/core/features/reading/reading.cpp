/*
 * Checks how a reading status, its dates, its log and the list of reads change together, for a
 * book that is linked to a work and for a work alone. Tests act through the clients or the feature
 * functions and then read the result back as short texts, which are compared whole, so that an
 * unexpected date or source shows up as well. The count of queued operations proves that a refused
 * or repeated change wrote nothing. Undo is checked by taking such texts before a change and
 * comparing them after it was taken back.
 */
#include "core/features/reading/reading.h"

#include <random>

#include "core/base/time.h"
#include "core/features/library/edit.h"
#include "core/interface/reading.h"
#include "core/model/reading/board.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"
#include "tests/support/settings.h"

using namespace features;
using core::Id;
using core::sync::set_field;
using service::StatusChange;

namespace {

struct Reading : testing::Test, support::Desk {
  interface::ReadingClient& reading = *clients.reading;
  service::Account& account = *core.accounts.current();
  // Must stay above the book below: members are initialized in the order of their declaration, and
  // the book's link is made from this id.
  const Id work = Id::random();
  const Id emma = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});

  // "reading 2023-11-14T22:13:20Z - 40%"
  std::string shown() {
    // A missing start or finish becomes "-", so both places are filled and a finish can't be taken
    // for a start.
    const auto info = get(reading.bookReading(emma));
    std::string text =
        model::status_word(info.status) + ' ' + info.started_at.value_or("-") + ' ' + info.finished_at.value_or("-");
    for (const model::ReadingSource& source : info.sources)
      text += ' ' + progress_label(source.progress) + " on " + source.name;
    return text;
  }
  std::string log() {
    std::string text;
    // Labels come in the order of the timeline, the newest first.
    for (const auto& item : get(reading.readingTimeline(emma))) text += item.label + "; ";
    return text;
  }
  std::uint32_t queued() { return cache().pending_summary().queued; }

  void report(double percent, const std::string& at, const std::string& source = "kobo") {
    // Goes past the client straight into the cache, so the time is the one the device claims and
    // not that of the test's clock.
    const model::ReadingProgress progress{
        .percent = percent, .source = source, .source_kind = "kobo", .updated_at = at};
    cache().record({core::sync::set_progress(emma, progress)});
  }
};

}  // namespace

TEST_F(Reading, AStatusComesWithItsTimeAndALineInTheLog) {
  EXPECT_EQ(shown(), "none - -");
  get(reading.setReadingStatus(emma, model::Shelf::reading));
  // A day passes so that start and finish differ. The second status must add its finish and keep
  // the start.
  clock.advance(std::chrono::hours(24));
  get(reading.setReadingStatus(emma, model::Shelf::read));
  EXPECT_EQ(shown(), "read 2023-11-14T22:13:20Z 2023-11-15T22:13:20Z");
  EXPECT_TRUE(reading.isRead(emma));
  // Setting the status it already has must queue nothing, or repeated clicks would fill the log
  // and move the finish.
  const auto before = queued();
  get(reading.setReadingStatus(emma, model::Shelf::read));
  EXPECT_EQ(queued(), before);
  // A second between the changes gives the log lines distinct times, and with them a definite
  // order.
  clock.advance(std::chrono::seconds(1));
  get(reading.setReadingStatus(emma, model::Shelf::want_to_read));
  clock.advance(std::chrono::seconds(1));
  get(reading.setReadingStatus(emma, {}));
  EXPECT_EQ(log(), "Status cleared; Moved to Want to Read; Finished; Started reading; ");

  EXPECT_EQ(failure(reading.setReadingStatus(Id::random(), model::Shelf::read)), "That book isn't in your library.");
  EXPECT_FALSE(reading.isRead(Id::random()));
}

TEST_F(Reading, ABookIsMarkedReadOnADay) {
  get(reading.setReadingStatus(emma, model::Shelf::reading));
  // The day lies before the start, and both are kept as they are. A day without a time is stored
  // as noon UTC, and the book gets a progress of 100% besides.
  mark_read_on(account, clock, emma, "2023-03-09");
  EXPECT_EQ(shown(), "read 2023-11-14T22:13:20Z 2023-03-09T12:00:00Z 100% on Quarrendel");
  const auto before = queued();
  mark_read_on(account, clock, emma, "2023-03-09");
  // The same day once more changes nothing, so nothing is queued.
  EXPECT_EQ(queued(), before);
  get(reading.setReadingStatus(emma, model::Shelf::reading));  // for the second time, of which the day is unknown
  mark_read_on(account, clock, emma, {});
  EXPECT_EQ(shown(), "read 2023-11-14T22:13:20Z - 100% on Quarrendel");
  // The first read keeps its day although the status now has a finish without one.
  EXPECT_EQ(get(clients.reading_sessions->workReads(work)).reads.at(0).finished_on, "2023-03-09");
  mark_read_on(account, clock, emma, "2023-03-10");
  EXPECT_EQ(get(clients.reading_sessions->workReads(work)).reads.size(), 2u);
  // Taking the day away again clears the finish in the status, but the list must neither lose a
  // read nor gain a third.
  mark_read_on(account, clock, emma, {});  // nor of this one, after all
  EXPECT_EQ(get(clients.reading_sessions->workReads(work)).reads.size(), 2u);
  EXPECT_EQ(shown(), "read 2023-11-14T22:13:20Z - 100% on Quarrendel");
}

TEST_F(Reading, ProgressIsTypedIn) {
  interface::ReadingYearClient& progress = *clients.reading_year;
  EXPECT_EQ(failure(progress.setManualProgress(emma, 101)), "percent: Progress is 0 to 100 %.");
  // The refusal comes before anything is written. The count is zero because adding the book in the
  // fixture queues nothing either.
  EXPECT_EQ(queued(), 0);
  get(progress.setManualProgress(emma, 40));
  EXPECT_EQ(shown(), "reading 2023-11-14T22:13:20Z - 40% on Quarrendel");
  // Both lines are made at the same moment of the clock, so the test looks for each and leaves
  // their order open.
  EXPECT_NE(log().find("Started reading; "), std::string::npos);
  EXPECT_NE(log().find("40% on Quarrendel; "), std::string::npos);
  const auto before = queued();
  get(progress.setManualProgress(emma, 40));
  EXPECT_EQ(queued(), before);

  // An e-reader whose clock is some hours ahead
  report(70, "2023-11-15T02:00:00.5Z");
  get(progress.setManualProgress(emma, 50));
  // The clock still says 22:13:20 on the 14th, almost four hours before the device's report. What
  // was typed in last must lead all the same.
  EXPECT_EQ(shown(), "reading 2023-11-14T22:13:20Z - 50% on Quarrendel 70% on Kobo");

  get(progress.setManualProgress(emma, 100));
  EXPECT_TRUE(reading.isRead(emma));
}

TEST_F(Reading, NamesWhereABookWasRead) {
  cache().set_meta("reading.source_name.k1", "Kobo Libra");
  const auto name = [&](std::string source, std::optional<std::string> kind) {
    return source_name(account, {.source = std::move(source), .source_kind = std::move(kind)});
  };
  EXPECT_EQ(name("manual", "manual"), "Quarrendel");
  // A name stored for the source goes first, then the name of its kind, and "a reader" where
  // neither is known.
  EXPECT_EQ(name("k1", "kobo"), "Kobo Libra");
  EXPECT_EQ(name("k2", "kobo"), "Kobo");
  EXPECT_EQ(name("k2", {}), "a reader");
}

// Once a work on a shelf has a copy, both are shown as one. The first change of the copy must not lose what the shelf
// tells of it.
TEST_F(Reading, ACopyTakesOverTheDatesOfItsWork) {
  cache().record({set_field("shelved_work", work.text(), "reading_status", "reading"),
                  set_field("shelved_work", work.text(), "started_at", "2023-01-02T12:00:00Z")});
  // The copy has no status of its own yet, so this comes from the shelved work.
  EXPECT_EQ(shown(), "reading 2023-01-02T12:00:00Z -");
  get(reading.setReadingStatus(emma, model::Shelf::read));
  EXPECT_EQ(shown(), "read 2023-01-02T12:00:00Z 2023-11-14T22:13:20Z");
}

TEST_F(Reading, AnyChangeOfTheStatusCanBeTakenBackWhole) {
  std::mt19937 random(support::seed());
  const auto statuses = model::reading_columns();
  // Changes that aren't undone stay, so later rounds start from ever longer histories. Up to 1999
  // minutes pass in between, so two changes can fall on one day or on different ones.
  for (int round = 0; round < 200; ++round) {
    clock.advance(std::chrono::minutes(random() % 2000));
    const auto status = statuses[random() % 5].status;
    // In about one round of four the shelf entry of the work changes as well, with a date a day
    // back, so undo also has to cope with values that the copy didn't set itself.
    if (random() % 4 == 0) {
      const std::string time = core::utc_text(clock.unix_ms() / 1000 - 86'400);
      cache().record({set_field("shelved_work", work.text(), "reading_status", statuses[random() % 5].status),
                      set_field("shelved_work", work.text(), random() % 2 ? "started_at" : "finished_at", time)});
    }
    const auto reads = [&] {
      std::string days;
      for (const model::WorkRead& read : get(clients.reading_sessions->workReads(work)).reads)
        days += read.started_on.value_or("?") + read.finished_on.value_or("?") + ' ';
      return days;
    };
    // All three are taken before the change. An undo that restored the status but left a log line
    // or a stored read behind would fail below.
    const std::string before = shown(), events = log(), read = reads();
    const auto change = set_reading_status(account, clock, emma, status);
    // The result is empty where nothing was changed, and then there is nothing to take back.
    if (change && random() % 2) {
      undo_status_change(account, emma, *change);
      ASSERT_EQ(shown(), before);
      ASSERT_EQ(log(), events);
      ASSERT_EQ(reads(), read);
    }
  }
}

TEST_F(Reading, AStatusOfANewerProgramIsNoneAndStays) {
  cache().record({set_field("shelved_work", work.text(), "reading_status", "of_a_newer_program")});
  // Compares the raw JSON value, since the decoded status is "none" for a word the program doesn't
  // know.
  const auto is_kept = [&] { return standing(account, work).status() == json::Value("of_a_newer_program"); };
  EXPECT_EQ(shown(), "none - -");
  get(clients.reading_sessions->addReadingSession(work, {}, "2023-05-01", "Emma", {}));
  // The finish is taken over, but the status isn't set to "read", which would destroy the unknown
  // word.
  EXPECT_EQ(shown(), "none - 2023-05-01T12:00:00Z");
  EXPECT_TRUE(is_kept());
  // The change is made first and undone at once. Undo has to put back the raw word and not the
  // "none" that was shown.
  undo_status_change(account, emma, *set_reading_status(account, clock, emma, model::Shelf::reading));
  EXPECT_TRUE(is_kept());
  delete_books(account, {{emma}});
  EXPECT_TRUE(is_kept());
}

TEST_F(Reading, ABookIsFinishedOnTheReadersOwnDay) {
  // 22:13:20 plus four hours is 02:13:20 on the 15th in UTC, but 18:13:20 on the 14th eight hours
  // to the west. The finish must take the local day.
  clock.advance(std::chrono::hours(4));  // in Greenwich the next day has begun
  const auto finished = [&] { return get(clients.reading_sessions->workReads(work)).reads.at(0).finished_on; };
  support::Settings desktop;
  desktop.set("TZ", "XXX8");  // 8 hours west
  get(reading.setReadingStatus(emma, model::Shelf::read));
  EXPECT_EQ(finished(), "2023-11-14");
  get(reading.setReadingStatus(emma, model::Shelf::reading));
  get(reading.markAsRead(emma));
  EXPECT_EQ(finished(), "2023-11-14");
}

TEST_F(Reading, AWorkWithoutACopyHasAStatusToo) {
  const Id other = Id::random();
  cache().record({set_field("shelved_work", other.text(), "reading_status", "want_to_read")});
  // The functions take the id of a work where there is no book, and the status then stands in the
  // shelf entry.
  const auto change = set_reading_status(account, clock, other, model::Shelf::read);
  const auto status = [&] { return core::sync::read_reading(*cache().shelved_work(other)); };
  EXPECT_EQ(status().finished_at, "2023-11-14T22:13:20Z");
  undo_status_change(account, other, *change);
  EXPECT_EQ(status().status, model::Shelf::want_to_read);
  EXPECT_EQ(status().finished_at, std::nullopt);
}

TEST_F(Reading, WhatChangedByItselfIsShownAndTakenBack) {
  const auto change = [&] {  // as opening the book does it
    // The result is used unchecked, so the status must really change here. It does: the calls
    // start from none, from none again after the undo, and from abandoned.
    const StatusChange change = *set_reading_status(account, clock, emma, model::Shelf::reading);
    const model::ReadingAutoChange shown{change.operation, emma, "Emma", {}, model::Shelf::reading, "Kobo", "Moved"};
    account.reading_notices.lock()->add({shown, change});
    return change.operation;
  };
  const Id first = change();
  EXPECT_EQ(reading.readingAutoChanges().at(0).id, first);
  get(reading.undoReadingAutoChange(first));
  EXPECT_EQ(shown(), "none - -");
  // The undo removes the line in the log as well, instead of adding one about the undo.
  EXPECT_EQ(log(), "");
  EXPECT_EQ(failure(reading.undoReadingAutoChange(first)), "There's nothing to undo.");

  const Id second = change();
  EXPECT_EQ(reading.readingAutoChanges().size(), 1);
  get(reading.setReadingStatus(emma, model::Shelf::abandoned));
  // A change by the reader withdraws the notice. An undo that comes too late is refused, since it
  // would overwrite the newer status, and its message differs from that for a change already
  // undone.
  EXPECT_EQ(reading.readingAutoChanges().size(), 0);
  EXPECT_EQ(failure(reading.undoReadingAutoChange(second)), "The reading status changed since, so it wasn't undone.");

  reading.dismissReadingAutoChange(change());
  EXPECT_EQ(reading.readingAutoChanges().size(), 0);
}

TEST_F(Reading, AsksOnceForABookAndNoMoreWhenItIsRead) {
  const auto ask = [&](const char* device) {
    account.reading_notices.lock()->ask({emma, "Emma", device, "Mark it as read?"});
  };
  get(reading.setReadingStatus(emma, model::Shelf::reading));
  ask("Kobo");
  ask("Kindle");
  // A second question about the same book replaces the first, so the later device is named.
  ASSERT_EQ(reading.markReadPrompts().size(), 1);
  EXPECT_EQ(reading.markReadPrompts()[0].device_name, "Kindle");
  get(reading.markAsRead(emma));
  EXPECT_EQ(reading.markReadPrompts().size(), 0);

  // Answered elsewhere, or the book was given up.
  clock.advance(std::chrono::hours(48));
  // Two days have passed, so a finish that was set anew would show in this text.
  const std::string read = shown();
  ask("Kobo");
  EXPECT_EQ(reading.markReadPrompts().size(), 0);
  get(reading.markAsRead(emma));  // from a window that has not looked again
  EXPECT_EQ(shown(), read);
  get(reading.setReadingStatus(emma, model::Shelf::reading));
  ask("Kobo");
  get(reading.setReadingStatus(emma, model::Shelf::abandoned));
  EXPECT_EQ(reading.markReadPrompts().size(), 0);

  get(reading.setReadingStatus(emma, model::Shelf::reading));
  ask("Kobo");
  reading.dismissMarkReadPrompt(emma);
  EXPECT_EQ(reading.markReadPrompts().size(), 0);

  EXPECT_FALSE(reading.autoMarkReadOnFinish());
  get(reading.setAutoMarkReadOnFinish(true));
  EXPECT_TRUE(reading.autoMarkReadOnFinish());
}
