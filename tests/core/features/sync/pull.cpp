/*
 * Runs the pulling half of a pass and checks what reaches the library, which cursor is kept and
 * what was asked of the service. A test puts ops into the service's log, lets a computer pass, and
 * looks at the report, the cache or the noted requests. The first tests are about transport:
 * snapshot, pages, stops, broken lines and refused cursors. The later ones are about merging what
 * comes with what was done here, on highlights, reads and matched works, often with a second
 * computer that has to arrive at the same state.
 */
#include "core/features/highlights/highlights.h"
#include "core/features/library/edit.h"
#include "core/features/reading/reading.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/scripted_server.h"

using core::sync::set_field;
using model::Progress;
using model::SyncOp;
using support::Computer;
using support::SyncService;
using support::Visit;

namespace {

const std::string id = "0190a0b1-0000-7000-8000-000000000001";

struct Pull : testing::Test {
  SyncService service;
  Computer computer{service};

  // Gives one book the titles "0", "1" and so on. The log has already grown when the stamp is
  // made, so the first op is dated 1'700'000'000'001 and later ones a millisecond apart; the last
  // title therefore wins.
  void add(int count) {
    for (int i = 0; i < count; ++i) {
      SyncOp& op = service.log.emplace_back(set_field("book", id, "title", std::to_string(i)));
      op.op_id = core::Id::random();
      op.hlc = model::Hlc{1'700'000'000'000 + service.log.size(), 0, "other"}.text();
    }
  }
};

}  // namespace

TEST_F(Pull, AFirstPassLoadsTheSnapshotAndGoesOnFromThere) {
  add(3);
  // The snapshot stands for the first two ops. The 2 that are pulled are its one entity and the
  // one op behind cursor 2.
  service.snapshot = {{{"book", id, {}}}, "2"};
  EXPECT_EQ(computer.pass().pulled, 2u);
  EXPECT_EQ(service.requests, (std::vector<std::string>{"GET /v1/me/device-id-salt", "GET /v1/sync/snapshot",
                                                        "GET /v1/sync/ops?limit=500&cursor=2"}));
}

TEST_F(Pull, AnEditMadeWhileTheSnapshotComesLeadsToTheWholeLog) {
  add(3);
  service.follow([&](Visit& visit, const auto&) {
    // Runs while the computer waits for the snapshot, after the push of this pass, which is why
    // the edit is still pending at the end. Returning false lets the snapshot go out all the same.
    if (visit.path == "/v1/sync/snapshot") computer.cache().record({set_field("book", id, "language", "en")});
    return false;
  });
  const auto report = computer.pass();
  EXPECT_EQ(report.pulled, 3u);
  EXPECT_EQ(report.pending, 1u);
  // No cursor: the snapshot was dropped and the log read from its start, so that the new edit
  // isn't overwritten.
  EXPECT_EQ(service.requests.back(), "GET /v1/sync/ops?limit=500");
  const auto fields = computer.cache().entity_state(id).fields;
  EXPECT_EQ(fields.at("language").value, json::Value("en"));
  EXPECT_EQ(fields.at("title").value, json::Value("2"));
}

TEST_F(Pull, ALargeLibraryComesInPages) {
  add(1'003);
  // The title alone is 9 MiB. Had this snapshot been used, the title would be a row of x and
  // nothing would follow cursor 1003; instead the log comes in pages of 500, 500 and 3.
  service.snapshot = {{{"book", id, {.fields = {{"title", {std::string(9 << 20, 'x'), {}, {}}}}}}}, "1003"};
  EXPECT_EQ(computer.pass().pulled, 1'003u);
  EXPECT_EQ(computer.cache().entity_state(id).fields.at("title").value, json::Value("1002"));
}

TEST_F(Pull, APassStoppedBetweenPagesIsContinuedByTheNext) {
  add(1'012);
  // Goes out in the first pass and makes the log 1'013 ops long. The second pass reads the 513
  // behind cursor 500 and reports 512, since the computer's own op is not counted.
  computer.cache().record({set_field("collection", id, "name", "Shelf")});
  std::stop_source stop;
  EXPECT_THROW(computer.sync.pass(
                   [&](Progress step) {
                     if (step.phase == Progress::Phase::pulling) stop.request_stop();
                   },
                   stop.get_token()),
               core::Cancelled);
  // The page that had come before the stop took effect is stored together with its cursor, so the
  // next pass needn't ask for it again.
  EXPECT_EQ(computer.cache().cursor(), "500");
  const auto report = computer.pass();
  EXPECT_EQ(report, (interface::SyncReport{.pulled = 512}));
  EXPECT_EQ(std::ranges::count(service.requests, "GET /v1/sync/ops?limit=500"), 1);
  using enum Progress::Phase;
  EXPECT_EQ(computer.progress, (std::vector<Progress>{{pulling, 500, {}}, {pulling, 512, {}}, {done, 512, {}}}));
}

TEST_F(Pull, WhatHasComeOfALongLogStaysWhenTheLineBreaks) {
  add(6'000);
  // Round by round one more page gets through before the 503, counted from where the last round
  // ended: the cursor goes 500, 1'500, 3'000, 5'000 and 6'000.
  for (std::size_t pages = 1, before = 0; before < service.log.size(); ++pages) {
    std::size_t served = 0;
    service.follow([&](Visit& visit, const auto&) {
      const bool breaks = visit.path == "/v1/sync/ops" && served++ >= pages;
      if (breaks) visit.answer(503);
      return breaks;
    });
    // The message isn't checked, because the fifth round reaches the end of the log before its
    // pages are used up and doesn't fail.
    computer.failure();
    const std::size_t now = std::stoul(computer.cache().cursor().value_or("0"));
    EXPECT_EQ(now, std::min(before + 500 * pages, service.log.size()));
    before = now;
  }
}

// The second page is asked for while the first is being written. When that write fails, the open
// request has to be broken off, or the pass would wait for an answer that doesn't come.
TEST_F(Pull, ALibraryThatCantBeWrittenEndsThePassThoughThePageAheadNeverComes) {
  add(1'000);
  service.follow([&](Visit& visit, const auto&) {
    // Takes a table away just before the first page goes out, so that the page arrives whole but
    // can't be stored.
    if (visit.query.ends_with("cursor=0"))
      core::Database(computer.folder / "library/library.sqlite3").script("DROP TABLE applied_ops");
    const bool is_ahead = visit.query.ends_with("cursor=500");
    if (is_ahead) visit.wait_until_closed();
    return is_ahead;
  });
  EXPECT_NE(computer.failure(), "");
}

TEST_F(Pull, WhatIsNotUnderstoodIsCountedAndEmptyPagesAreFollowed) {
  add(3);
  service.log[1].entity = "fanfare";
  service.follow([&](Visit& visit, const auto&) {
    if (visit.query != "limit=500&cursor=0") return false;
    // Skips the first op without sending it: the page is empty but leads on to cursor 1. Of the
    // two ops left, the one with the unknown entity is rejected and the other is pulled.
    visit.answer(200, R"({"ops":[],"next_cursor":"1","has_more":true})");
    return true;
  });
  const auto report = computer.pass();
  EXPECT_EQ(report.pulled, 1u);
  EXPECT_EQ(report.rejected, 1u);
}

// Cursor 0 leads to 1 and 1 back to 0, each time with more to come. The pass has to notice this
// and end without a failure, as nothing else would stop it.
TEST_F(Pull, PagesThatLeadInACircleEndThePass) {
  service.follow([&](Visit& visit, const auto&) {
    if (visit.path != "/v1/sync/ops") return false;
    const char* const next = visit.query.ends_with("cursor=0") ? "1" : "0";
    visit.answer(200, R"({"ops":[],"next_cursor":")" + std::string(next) + R"(","has_more":true})");
    return true;
  });
  EXPECT_EQ(computer.pass().pulled, 0u);
}

TEST_F(Pull, ACursorThatTheServiceRefusesLeadsToTheWholeLog) {
  add(1);
  computer.pass();
  for (const int refusal : {400, 404, 409, 410, 422, -404, -409, -410, -422}) {  // below 0 it doesn't say why
    SCOPED_TRACE(refusal);
    add(1);
    service.follow([&](Visit& visit, const auto&) {
      // Refuses just the cursor that the computer holds, which is the length of the log before the
      // new op. The log then comes from its start, and 1 is pulled because ops that are here
      // already don't count again.
      if (!visit.query.ends_with("cursor=" + std::to_string(service.log.size() - 1))) return false;
      refusal < 0 ? visit.answer(-refusal) : SyncService::refuse(visit, refusal, "cursor-expired", "invalid_input");
      return true;
    });
    EXPECT_EQ(computer.pass().pulled, 1u);
    EXPECT_EQ(computer.cache().cursor(), std::to_string(service.log.size()));
  }
}

TEST_F(Pull, AServiceThatRefusesAllCursorsIsAskedForTheWholeLogOnceAPass) {
  // One op more than a page, so that even the reading from the start needs a cursor for its second
  // page. That one is refused as well, and the pass has to fail then and not begin anew.
  add(501);
  computer.pass();
  service.follow([](Visit& visit, const auto&) {
    const bool has_cursor = visit.query.contains("cursor=");
    if (has_cursor) visit.answer(404);
    return has_cursor;
  });
  // Leaves the first, undisturbed pass out of the count below.
  service.requests.clear();
  EXPECT_EQ(computer.failure(), "unexpected HTTP 404");
  EXPECT_EQ(std::ranges::count(service.requests, "GET /v1/sync/ops?limit=500"), 1);
}

TEST_F(Pull, LinksHighlightsOfADeletedBookToTheOneThatComesAgain) {
  // Adds a book to the log as if made elsewhere and passes at once; the pass also sends what was
  // done here since the last one.
  const auto bring = [&](const char* title) {
    const core::Id book = core::Id::random();
    const json::Value::List authors{json::Value::Object{{"name", "Jane Austen"}}};
    SyncOp& op = service.log.emplace_back(core::sync::create(
        "book", book.text(),
        json::Value::Object{{"metadata", json::Value::Object{{"title", title}, {"authors", authors}}}}));
    op.op_id = core::Id::random();
    op.hlc = model::Hlc{1'700'000'000'000 + service.log.size(), 0, "api"}.text();
    computer.pass();
    return book;
  };
  service::Account& account = *computer.accounts.current();
  const core::Id emma = bring("Emma"), persuasion = bring("Persuasion");
  const auto mark = [&](const core::Id& book) {
    return features::create_highlight(account, computer.clock, {book, "A passage", {}}).id;
  };
  const core::Id one = mark(emma), other = mark(persuasion);
  features::delete_books(account, std::vector{emma, persuasion});
  // A book with the same author but another title must not take over the highlight.
  bring("Sanditon");
  EXPECT_EQ(features::highlight(account, one).book_id, std::nullopt);

  // Same title and author under a new id. The highlight in the other book stays without one, as
  // its title hasn't come back.
  const core::Id again = bring("Emma");
  EXPECT_EQ(features::highlight(account, one).book_id, again);
  EXPECT_EQ(features::highlight(account, other).book_id, std::nullopt);
}

// It was read years ago, as the catalog's page or a list tells; the file comes before the service knows which book it
// is.
TEST_F(Pull, KeepsTheReadsOfABookAndOfTheWorkThatItIsMatchedTo) {
  service::Account& account = *computer.accounts.current();
  // The clock moves on after the pass, so that whatever is done next is stamped later than this
  // op.
  const auto bring = [&](SyncOp op) {
    op.op_id = core::Id::random();
    op.hlc = model::Hlc{computer.clock.unix_ms(), 0, "api"}.text();
    service.log.push_back(op);
    computer.pass();
    computer.clock.advance(std::chrono::seconds(1));
  };
  // The work was read on 2019-05-01. A book still being read leaves that read alone; a date two
  // days off counts as the same read and replaces its date; one a year off is a second read.
  const struct {
    std::optional<std::string> read_on;  // the file; nothing: it is being read
    std::vector<std::string> reads;
  } cases[] = {{{}, {"2019-05-01"}}, {"2019-05-03", {"2019-05-03"}}, {"2018-05-01", {"2019-05-01", "2018-05-01"}}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.read_on.value_or("being read"));
    const core::Id book = core::Id::random(), work = core::Id::random();
    bring(set_field("shelved_work", work.text(), "reading_status", "read"));
    bring(set_field("shelved_work", work.text(), "finished_at", "2019-05-01T12:00:00Z"));
    bring(core::sync::create("book", book.text(), json::Value::Object{{"title", "Emma"}}));
    if (one.read_on)
      features::mark_read_on(account, computer.clock, book, one.read_on);
    else
      features::set_reading_status(account, computer.clock, book, model::Shelf::reading);
    computer.clock.advance(std::chrono::seconds(1));
    // The match comes last, when work and book each have a history of their own that must now be
    // joined.
    bring(set_field("book", book.text(), "catalog_link", json::Value::Object{{"work_id", work.text()}}));

    // Starts with an empty library and knows the story from the log alone. It passes after the
    // first computer, whose queued edits are in the log by then.
    Computer second(service);
    for (Computer* one : {&computer, &second}) one->pass();
    for (const Computer* each : {&computer, &second}) {
      std::vector<std::string> kept;
      const service::Account& there = *each->accounts.current();
      const auto now = features::standing(there, work);
      for (const auto& read : core::sync::reads(features::sessions_of(there, now), now.reading))
        kept.push_back(read.finished_on.value_or(""));
      EXPECT_EQ(kept, one.reads);
    }
  }
}

// The service knows the book again by the rating, and dates the match before the status that the rating sets here.
TEST_F(Pull, KeepsTheReadOfABookThatIsMatchedBecauseItsWorkIsRated) {
  service::Account& account = *computer.accounts.current();
  const core::Id book = core::Id::random(), work = core::Id::random();
  account.cache->record({set_field("book", book.text(), "title", "Emma")});
  features::mark_read_on(account, computer.clock, book, "2019-05-01");
  computer.clock.advance(std::chrono::seconds(1));
  // Stamped a second after the read and a second before the status below, but not pulled until
  // both are recorded here.
  SyncOp& match = service.log.emplace_back(
      set_field("book", book.text(), "catalog_link", json::Value::Object{{"work_id", work.text()}}));
  match.op_id = core::Id::random();
  match.hlc = model::Hlc{computer.clock.unix_ms(), 0, "api"}.text();
  computer.clock.advance(std::chrono::seconds(1));
  account.cache->record({set_field("shelved_work", work.text(), "reading_status", "read")});
  Computer second(service);
  // The second round carries across whatever the first one made either computer write.
  for (Computer* one : {&computer, &second, &computer, &second}) one->pass();
  for (const Computer* one : {&computer, &second}) {
    const service::Account& there = *one->accounts.current();
    const auto kept = features::sessions_of(there, features::standing(there, work));
    // The status of the work has no date of its own and must not turn into a second read beside
    // the dated one.
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(kept[0].finished_on, "2019-05-01");
  }
}

TEST_F(Pull, EndsWhatABookHasSaidOfEachWorkThatItWasTakenFor) {
  const core::Id works[] = {core::Id::random(), core::Id::random(), core::Id::random()};
  // One op a page, so that the second match is applied apart from the third and isn't passed over.
  service.page_size = 1;
  for (const core::Id& work : works) {
    add(1);
    // Turns the title op from add() into a match and keeps its id and stamp.
    service.log.back().field = "catalog_link";
    service.log.back().value = json::Value::Object{{"work_id", work.text()}};
    if (work != works[0]) continue;
    computer.pass();
    computer.cache().record({set_field("book", id, "reading_status", "read")});
  }
  computer.pass();
  // The two works that the book was taken for earlier have entries of their own afterwards; the
  // one that it is matched to now has none.
  for (const core::Id& work : works) EXPECT_EQ(computer.cache().shelved_work(work).has_value(), work != works[2]);
}

TEST_F(Pull, AReadStaysThoughItsBookIsDeletedWhereItWasNotKnownYet) {
  for (const bool breaks_off : {false, true}) {
    SCOPED_TRACE(breaks_off);
    const core::Id book = core::Id::random(), work = core::Id::random();
    SyncOp& made = service.log.emplace_back(core::sync::create(
        "book", book.text(),
        json::Value::Object{{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}}));
    made.op_id = core::Id::random();
    // Earlier than both computers' clocks, so that what they do to the book is later than its
    // making.
    made.hlc = model::Hlc{1'600'000'000'000, 0, "api"}.text();
    computer.pass();
    service::Account& account = *computer.accounts.current();
    features::set_reading_status(account, computer.clock, book, model::Shelf::reading);
    computer.pass();
    Computer second(service);
    second.pass();
    for (Computer* one : {&computer, &second}) one->clock.advance(std::chrono::seconds(1));
    // These three edits are still unsent when the other computer, which hasn't heard of them,
    // deletes the book. They have to live on with the work.
    features::mark_read_on(account, computer.clock, book, "2023-11-14");
    account.cache->record({core::sync::set_field("book", book.text(), "private_note", "Knightley!")});
    account.cache->record(core::sync::set_member({"book", book, {}}, "collections", "Favourites", true));
    features::delete_books(*second.accounts.current(), {{book}});
    second.pass();
    if (breaks_off) {  // between the deletion and what follows it
      service.page_size = 1;
      std::stop_source stop;
      const auto report = [&](model::Progress step) {
        // With one op a page, the first step reported after the book is gone lies right behind the
        // deletion. The work that follows it is then left to the next pass.
        if (step.phase == model::Progress::Phase::pulling && !computer.cache().book(book)) stop.request_stop();
      };
      EXPECT_THROW(computer.sync.pass(report, stop.get_token()), core::Cancelled);
      service.page_size = 500;
    }
    // The first computer goes twice, because a pass pushes before it pulls: what the deletion
    // makes it write can go out with the second pass, in time for the other computer.
    for (Computer* one : {&computer, &computer, &second}) one->pass();
    for (const Computer* one : {&computer, &second}) {
      const auto kept = one->accounts.current()->cache->shelved_work(work).value();
      EXPECT_EQ(core::sync::text_of(kept, "reading_status"), "read");
      // A day without a time is kept as noon in UTC. It is the day that the computers' clocks
      // show, as 1'700'000'000'000 ms falls on 14 November 2023.
      EXPECT_EQ(core::sync::text_of(kept, "finished_at"), "2023-11-14T12:00:00Z");
      EXPECT_EQ(core::sync::text_of(kept, "private_note"), "Knightley!");
      EXPECT_EQ(core::sync::merged_collections({}, kept), std::vector<std::string>{"Favourites"});
    }
  }
}
