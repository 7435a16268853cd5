/*
 * Checks how a reader's place is saved, held back, flushed and taken up again, with a clock that
 * moves only when a test advances it. Places go in through save_reader_position and
 * flush_reader_position, or as progress recorded straight into the cache as if another device had
 * sent it. They come back through reader_resume, whose plan is flattened into one string so that a
 * single comparison covers both the kind of plan and its wording. A session remembers what it last
 * wrote and showed, so the tests use one session for a sitting and a fresh one for a reopened
 * book.
 */
#include "core/features/reader/position.h"

#include <random>

#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/base/time.h"
#include "core/features/reading/reading.h"
#include "core/sync/edits.h"
#include "core/sync/locator.h"
#include "core/sync/settings.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"
#include "tests/support/set_clock.h"

using namespace features;
using namespace std::chrono_literals;
using core::Id;
using model::PagePosition;

namespace {

struct ReaderPositions : testing::Test, support::Desk {
  service::Account& account = *core.accounts.current();
  const Id id = add_book({{"title", "Emma"}});
  support::SetClock time{clock};

  // Each call gives a new session on the same book, which is how the tests close and reopen it.
  // There is no file behind it, so places are pure page arithmetic.
  ReaderSession open() { return {{id, "Emma", {}, model::ReaderFormat::pdf, nullptr}, "Desk"}; }
  // Pages count from 0 here and from 1 in labels. Of 1000 pages the last is 999, so page 30 lies
  // at 30 / 999 and reads "Page 31 of 1000 · 3%".
  std::string save(const ReaderSession& session, std::uint32_t page, bool force = false) {
    return text(save_reader_position(account, time, session, {.page = page, .pages = 1000}, force));
  }
  std::string flush(const ReaderSession& session) { return text(flush_reader_position(account, time, session)); }
  std::string resume() { return resume(open()); }
  // Gives one label to stay here, two parts for a jump that was already made, three for an offer
  // the reader may decline, and "start" when there is no place at all. A '|' therefore means that
  // another device had a say.
  std::string resume(const ReaderSession& session) {
    const model::ResumePlan plan = reader_resume(account, session, 1000);
    if (const auto* here = std::get_if<model::ResumeHere>(&plan)) return here->at.label;
    if (const auto* jumped = std::get_if<model::ResumeJumped>(&plan)) return jumped->to.label + " | " + jumped->message;
    const auto* offer = std::get_if<model::ResumeOffer>(&plan);
    return offer ? offer->here.label + " | " + offer->to.label + " | " + offer->message : "start";
  }
  static std::string text(const model::SaveOutcome& outcome) {
    const auto* deferred = std::get_if<model::PositionDeferred>(&outcome);
    if (deferred) return "ask again in " + std::to_string(deferred->retry_after.count());
    return std::holds_alternative<model::PositionWritten>(outcome) ? "written" : "unchanged";
  }

  void report(const model::ReadingProgress& progress) { cache().record({core::sync::set_progress(id, progress)}); }
  // Counts from the clock at the time of the call, so the same argument means a later moment once
  // the clock was advanced.
  std::string at(std::uint64_t minutes) { return core::utc_text(clock.unix_ms() / 1000 + 60 * minutes); }
};

}  // namespace

TEST_F(ReaderPositions, AreWrittenEveryFifteenSeconds) {
  const ReaderSession session = open();
  EXPECT_EQ(save(session, 10), "written");
  clock.advance(1s);
  // One of the 15 seconds has passed, which leaves 14000 ms.
  EXPECT_EQ(save(session, 20), "ask again in 14000");
  // Page 10 is what was written last, so going back to it also drops the waiting page 20, and the
  // flush below finds nothing to do.
  EXPECT_EQ(save(session, 10), "unchanged");
  EXPECT_EQ(flush(session), "unchanged");  // the reader is back where they were
  // This makes 14.999 seconds since the write, one millisecond short of the limit.
  clock.advance(13'999ms);
  EXPECT_EQ(save(session, 30), "ask again in 1");
  // A flush writes the waiting page without regard to the interval.
  EXPECT_EQ(flush(session), "written");
  EXPECT_EQ(flush(session), "unchanged");
  EXPECT_EQ(resume(), "Page 31 of 1000 · 3%");
  EXPECT_EQ(save(session, 40, true), "written");
  EXPECT_EQ(save(session, 40, true), "unchanged");
  clock.advance(15s);
  EXPECT_EQ(save(session, 50), "written");

  const ReaderSession again = open();
  // Resuming tells the new session what is stored. That is why saving the same page next counts as
  // unchanged.
  reader_resume(account, again, 1000);
  EXPECT_EQ(save(again, 50), "unchanged");
}

TEST_F(ReaderPositions, TheLastOneIsThereWhateverHappens) {
  core::write_file(folder / "emma.epub", small_epub({std::string(40'000, 'x'), std::string(900, 'x')}));
  const auto epub = std::make_shared<EpubFile>(folder / "emma.epub");
  const auto open = [&] { return std::make_unique<ReaderSession>(OpenedBook{id, "Emma", {}, {}, epub}, "Desk"); };
  // A second connection to the same database, through which the test makes writes fail from
  // outside.
  core::Database file(account.folder / "library.sqlite3");

  std::mt19937 random(support::seed());
  model::Locator last;
  for (int round = 0; round < 15; ++round) {
    const auto session = open();
    reader_resume(account, *session, {});
    const auto turn = [&](bool force) {
      // Only 30 steps in two chapters, so the same place often comes up again and the unchanged
      // path is taken too.
      const auto thousandth = random() % 30;
      const PagePosition page{.spine = random() % 2,
                              .progression = static_cast<double>(thousandth) / 1000,
                              .quote = model::TextQuote{.highlight = "Page " + std::to_string(thousandth)}};
      // Noted before the save, because a place whose save is deferred or fails must still be the
      // one found in the end.
      last = session->locator(page);
      save_reader_position(account, time, *session, page, force);
    };
    for (int step = 0; step < 12; ++step) {
      clock.advance(std::chrono::milliseconds(random() % 20'000));
      // The clock may jump backwards as well as forwards between saves, and a later place must win
      // even with an earlier time.
      if (random() % 4 == 0) time.ahead = static_cast<std::int64_t>(random() % 100'000'000) - 50'000'000;
      const bool is_full = random() % 3 == 0;
      // Makes each insert into pending_ops abort, so a save breaks off in the middle of its write.
      // An error is accepted only while this trigger exists.
      if (is_full)
        file.script("CREATE TRIGGER full BEFORE INSERT ON pending_ops BEGIN SELECT RAISE(ABORT, 'disk full'); END");
      try {
        random() % 4 ? turn(random() % 4 == 0) : void(flush_reader_position(account, time, *session));
      } catch (const core::DatabaseError&) { EXPECT_TRUE(is_full); }
      if (is_full) file.script("DROP TRIGGER full");
    }
    // The trigger is gone by now, so either a forced save or a flush has to bring the last place
    // to disk, whatever failed before.
    random() % 2 ? turn(true) : void(flush_reader_position(account, time, *session));

    const auto plan = reader_resume(account, *open(), {});
    ASSERT_EQ(std::get<model::ResumeHere>(plan).at.locator, last);
  }
}

TEST_F(ReaderPositions, AreKeptThoughTheLogCantBeRead) {
  // Without this table nothing can be logged, yet the place itself must be written and found.
  core::Database(account.folder / "library.sqlite3").script("DROP TABLE reading_events");
  EXPECT_EQ(save(open(), 10), "written");
  EXPECT_EQ(resume(), "Page 11 of 1000 · 1%");
}

TEST_F(ReaderPositions, ReadingGoesOnWhereItEndedLastOnAnyDevice) {
  EXPECT_EQ(resume(), "start");
  const auto elsewhere = [&](std::uint32_t page, std::optional<std::string> device, std::uint64_t minutes) {
    const model::Locator place{.total = page / 999.0, .page = page, .pages = 1000, .device = std::move(device)};
    return core::sync::reader_progress(place, "reader-other", at(minutes));
  };
  // Nothing was read here yet, so the reader is taken there at once instead of being asked.
  report(elsewhere(99, {}, 1));
  EXPECT_EQ(resume(), "Page 100 of 1000 · 9% | Picked up where you left off on another device: Page 100 of 1000 · 9%");

  clock.advance(2min);
  save(open(), 50);
  EXPECT_EQ(resume(), "Page 51 of 1000 · 5%");
  // Two minutes have passed, so this lies five minutes after the start and is newer than page 50
  // saved here. Now there is a place to lose, and the jump is only offered.
  report(elsewhere(99, "Sofa", 3));
  EXPECT_EQ(resume(), "Page 51 of 1000 · 5% | Page 100 of 1000 · 9% | Continue from Sofa, Page 100 of 1000 · 9%");
  report(elsewhere(50, "Sofa", 4));
  EXPECT_EQ(resume(), "Page 51 of 1000 · 5%");
  // A percentage without a page is turned into one: 0.4 * 999 is 399.6, which rounds to page 400
  // and is shown as 401.
  report({.percent = 40, .approximate = true, .source = "k1", .source_kind = "kobo", .updated_at = at(5)});
  EXPECT_EQ(resume(), "Page 51 of 1000 · 5% | Page 401 of 1000 · 40% | Continue from Kobo, about 40%");
  // A book finished elsewhere is no place to continue from, so nothing is offered though this
  // report is the newest.
  report({.percent = 100, .reached_end = true, .source = "k1", .source_kind = "kobo", .updated_at = at(6)});
  EXPECT_EQ(resume(), "Page 51 of 1000 · 5%");
}

TEST_F(ReaderPositions, APlaceThatComesLateIsShownOnceThoughPagesWereTurnedHere) {
  save(open(), 50);
  const ReaderSession session = open();
  resume(session);
  const auto elsewhere = [&](std::uint32_t page, std::string minute) {
    const model::Locator place{.total = page / 999.0, .page = page, .pages = 1000, .device = "Sofa"};
    report(core::sync::reader_progress(place, "reader-other", minute));
  };
  // One place is a minute from now, the other has the same time with its year replaced by 2020,
  // long before page 50 was saved.
  const std::string evening = at(1), week_before = at(0).replace(0, 4, "2020");
  clock.advance(2min);
  save(session, 51);  // out of reach of the service
  elsewhere(20, week_before);
  EXPECT_EQ(resume(session), "Page 52 of 1000 · 5%");
  // This place is a minute older than page 51 saved here, but newer than what the session knew
  // when it was opened, so it is still offered. Asking again gives no second offer.
  elsewhere(99, evening);
  EXPECT_EQ(resume(session),
            "Page 52 of 1000 · 5% | Page 100 of 1000 · 9% | Continue from Sofa, Page 100 of 1000 · 9%");
  EXPECT_EQ(resume(session), "Page 52 of 1000 · 5%");
}

TEST_F(ReaderPositions, AClockThatWasAheadHidesNoneThatCameLater) {
  for (const char* other : {"reader-other", "kobo"}) {
    SCOPED_TRACE(other);
    // 30 days ahead of the clock. A save stamped with the plain time would look older than this
    // and be lost.
    report({.percent = 20, .source = other, .updated_at = at(30 * 24 * 60)});
    const ReaderSession session = open();
    for (const std::uint32_t page : {400, 500}) {
      clock.advance(1min);
      save(session, page, true);
      EXPECT_EQ(book_reading(account, id).progress->source_kind, "reader");
      EXPECT_TRUE(resume().starts_with("Page " + std::to_string(page + 1))) << resume();
      EXPECT_FALSE(resume().contains('|')) << resume();
    }
  }
  cache().record({core::sync::set_setting("auto_mark_read_on_finish", true).value()});
  save(open(), 999, true);
  // The finish must carry the real time, even though the book has progress dated a month ahead.
  EXPECT_EQ(core::parse_time(book_reading(account, id).finished_at.value()), clock.unix_ms());  // not in a month

  // No later time fits into a year of four digits, so the save can't win by a later stamp and must
  // still take effect.
  report({.percent = 20, .source = "broken", .updated_at = "9999-12-31T23:59:59.999Z"});
  EXPECT_EQ(save(open(), 400, true), "written");
  EXPECT_EQ(resume(), "Page 401 of 1000 · 40%");
}

TEST_F(ReaderPositions, AreLoggedWhenReadingHasGoneOn) {
  const ReaderSession session = open();
  // Counts the events that one forced save adds.
  const auto logged = [&](std::uint32_t page) {
    const std::size_t before = cache().reading_events(id).size();
    EXPECT_EQ(save(session, page, true), "written");
    return cache().reading_events(id).size() - before;
  };
  EXPECT_EQ(logged(100), 2);  // with "Started reading"
  clock.advance(1min);
  // Five pages are about 0.5% and too little to log, while 15 pages from the last logged place are
  // about 1.5% and enough. After 13 hours a single page will do.
  EXPECT_EQ(logged(105), 0);
  EXPECT_EQ(logged(115), 1);
  clock.advance(13h);
  EXPECT_EQ(logged(116), 1);
}

TEST_F(ReaderPositions, ABookThatWasDeletedMeanwhileSaysSo) {
  const ReaderSession session = open();
  cache().record({core::sync::delete_entity("book", id.text())});
  // The second try must fail like the first: a failed save may not be remembered as written or
  // start the 15 seconds.
  for (int time = 0; time < 2; ++time) {
    try {
      save(session, 10);
      ADD_FAILURE();
    } catch (const core::Failure& failure) { EXPECT_EQ(failure.error().message, "That book isn't in your library."); }
  }
  EXPECT_EQ(session.describe(session.locator({.page = 1})).label, "Page 2 · 0%");
}
