// What has two halves, between the library and a reader, and is broken off between them.
#include <gtest/gtest.h>

#include <atomic>
#include <utility>

#include "core/base/sqlite.h"
#include "core/base/time.h"
#include "core/features/devices/progress.h"
#include "core/features/reading/reading.h"
#include "core/features/sync/sync.h"
#include "tests/core/features/devices/books.h"

namespace {

namespace fs = std::filesystem;
using core::Id;
using model::Progress;
using std::chrono_literals::operator""s;
using End = model::DevicePullReport::End;

// The base `Books` brings its own `connect` and `sync`, which act on the plugged reader; what is
// added here reaches the two sides separately, so a test can break off one and then let the other
// go on.
struct Interrupted : testing::Test, support::Books {
  void sync_library() {
    devices.context.sync->pass([](Progress) {}, {});
  }
  // Opens the file in the hub's folder behind the library's back; the tests call it only while the
  // reader is unplugged, and the change is met at the next `connect`.
  core::Database readers_database() { return core::Database(hub.folder / "kobo/main/.kobo/KoboReader.sqlite"); }
};

TEST_F(Interrupted, ABookKeepsWhatTheServiceHasReadThoughTheSyncsAfterItsPullDoNotBringIt) {
  connect("generic");
  std::atomic<bool> is_read = false;
  bool was_refused = false;
  // Everything is served as usual until `is_read` is set. After that the first GET of the ops gets
  // a 500, and each later one an empty page with `has_more` false, so those syncs succeed but
  // bring nothing.
  service.door = [&](local::Visit& visit, const auto& serve) {
    if (!is_read || visit.method != "GET" || visit.path != "/v1/sync/ops") return serve();
    // `exchange` returns the old value: false at the first visit, which is refused, and true from
    // then on.
    if (!std::exchange(was_refused, true)) return visit.answer(500);
    visit.answer(200, R"({"ops":[],"next_cursor":"0","has_more":false})", {{"Content-Type", "application/json"}});
  };
  const auto fail = [&](Progress step) {
    if (step.phase != Progress::Phase::finishing) return;
    clock.advance(1s);  // what is written now is newer than what the service wrote
    is_read = true;
  };
  EXPECT_EQ(sync(fail).added.size(), 2u);
  service.door = {};
  // Shows that the ops really were held back; with both books already here, the checks below would
  // prove nothing.
  EXPECT_LT(cache().count_books(), 2u);
  sync_library();
  ASSERT_EQ(cache().count_books(), 2u);
  for (const auto& book : cache().list_books()) EXPECT_FALSE(book.metadata.identifiers.empty()) << book.metadata.title;
  EXPECT_TRUE(cache().owed().empty());
}

TEST_F(Interrupted, AStoreBookIsNamedAndProtectedThoughTheProgramEndsBehindItsUpload) {
  connect("kindle");
  sync();
  put_store_book();
  // Throwing out of the progress callback stands for the program's end: what the import would do
  // after reporting `done` never runs.
  const auto end = [](Progress step) {
    if (step.phase == Progress::Phase::done) throw core::Cancelled();
  };
  EXPECT_THROW(features::import_from_device(devices, id, detail("Emma").device_key, end, {}), core::Cancelled);
  // With the reader gone before the library syncs, title, author and protection can come only from
  // what was recorded before the break.
  unplug(kind, id);
  sync_library();
  const auto emma = cache().search("Emma").at(0);
  EXPECT_EQ(emma.metadata.title, "Emma");
  EXPECT_EQ(emma.metadata.authors.size(), 1u);
  EXPECT_EQ(emma.protection, "kindle_store");
}

TEST_F(Interrupted, NothingIsRemovedOrReplacedThereBeforeTheLibraryHasWhatWasReadAndMarked) {
  connect("kobo");
  sync();
  const Id book = detail("The Salt Ledger").library_book_id.value();
  const std::string key = detail("The Salt Ledger").device_key;
  unplug(kind, id);
  // The date is a minute before the test clock: 1,000,000 ms becomes 1000 s, then 940 s.
  readers_database().run("UPDATE content SET ___PercentRead = 97, DateLastRead = ? WHERE ReadStatus = 1",
                         core::utc_text(clock.unix_ms() / 1000 - 60));
  connect(kind);
  // The new title makes the library's copy differ from the one on the reader, so the `send` below
  // has something to replace.
  retitle(book, "The Salt Books");

  const fs::path file = core.accounts.current()->folder / "library.sqlite3";
  const auto in_library = [&](const char* sql) { core::Database(file).run(sql); };
  // A second connection to the library's own file adds a trigger that aborts each insert into
  // `pending_ops`, so nothing read from the reader can be recorded.
  in_library(
      "CREATE TRIGGER full BEFORE INSERT ON pending_ops BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END");
  EXPECT_THROW(features::import_highlights(devices, id, {}, {}), core::Failure);
  try {
    features::delete_books(devices, id, {key}, {});
    ADD_FAILURE();
  } catch (const core::Failure& failure) {
    EXPECT_TRUE(failure.error().message.starts_with("Nothing was changed on the reader")) << failure.what();
  }
  EXPECT_THROW(send({book}), core::Failure);
  // The same key is still listed, so neither the refused delete nor the refused send took the book
  // away.
  EXPECT_EQ(detail("The Salt Ledger").device_key, key);

  in_library("DROP TRIGGER full");
  EXPECT_TRUE(features::delete_books(devices, id, {key}, {}).empty());
  devices.eject(id, {});
  // The 97 was written on the reader while it was unplugged, so it must have reached the library
  // although the book is now deleted there.
  EXPECT_EQ(features::book_reading(*core.accounts.current(), book).progress->percent, 97);
  EXPECT_EQ(cache().list_highlights({.include_bookmarks = true}).size(), 3u);
}

TEST_F(Interrupted, WhatWasReadIsTakenInBeforeBooksAndOfEachNewOneWithIt) {
  // Unplugs once, at the first scanning step that finds exactly `books` in the library, then waits
  // until the device is gone.
  const auto sync_until = [&](std::uint64_t books) {  // so many are in the library, and the next is being copied
    bool is_plugged = true;
    connect("kobo");
    sync([&](Progress step) {
      if (step.phase == Progress::Phase::scanning && cache().count_books() == books && std::exchange(is_plugged, false))
        hub.unplug(kind);
    });
    loop.until([&] { return !devices.device(id); });
    ASSERT_EQ(cache().count_books(), books);
  };
  sync_until(1);
  const Id book = cache().list_books().at(0).id;
  const auto place = [&] { return features::book_reading(*core.accounts.current(), book).progress.value().percent; };
  // The pull broke off after one book, yet its place is here already, so it came with the book and
  // not at the end of the pull.
  EXPECT_EQ(place(), 52);
  readers_database().run("UPDATE content SET ___PercentRead = 97, DateLastRead = ? WHERE ReadStatus = 1",
                         core::utc_text(clock.unix_ms() / 1000 - 60));
  // The count is 1 from the start, so this run breaks off before another book is added; the 97
  // must have been taken in ahead of the books.
  sync_until(1);
  EXPECT_EQ(place(), 97);
}

TEST_F(Interrupted, ABookThatIsOnItsWayIntoTheLibraryStaysOnItsReader) {
  connect("kobo");
  const std::string key = detail("The Salt Ledger").device_key;
  const auto leave = [&](Progress step) {
    // The service leaves only as the import reports `done`, so the import itself returns normally
    // and the delete after it is what must refuse.
    if (step.phase == Progress::Phase::done) service.go_away();
  };
  features::import_from_device(devices, id, key, leave, {});
  EXPECT_THROW(features::delete_books(devices, id, {key}, {}), core::Failure);
  service.come_back();
  sync_library();
  EXPECT_TRUE(features::delete_books(devices, id, {key}, {}).empty());
  EXPECT_GT(features::book_reading(*core.accounts.current(), cache().list_books().at(0).id).progress->percent, 50);
}

TEST_F(Interrupted, APullWaitsForTheServiceAndGoesOn) {
  connect("generic");
  // Queues one refusal each, a 502 and then a 503, so two uploads fail before one is served.
  for (const int status : {502, 503})
    service.answer_next("POST", "/v1/uploads", [status](local::Visit& visit) { visit.answer(status); });
  // The pull runs on a worker because this thread has to move the clock it waits on.
  const auto pulling = core.workers.start([this](const core::Stop&) { return sync(); });
  for (int away = 0; away < 2; ++away) {
    // One round for each refusal. Awaiting the waiter first keeps the clock from moving before the
    // pull has begun its pause.
    clock.await_waiter(2s);
    clock.advance(2s);
  }
  const auto report = pulling.wait({});
  EXPECT_EQ(report.end, End::complete);
  EXPECT_EQ(report.added.size(), 2u);
  EXPECT_TRUE(report.failed.empty());
}

TEST_F(Interrupted, APullEndsWhenTheServiceStaysAway) {
  connect("generic");
  const auto pulling = core.workers.start([this](const core::Stop&) {
    return sync([&](Progress step) {
      if (step.phase == Progress::Phase::scanning) service.go_away();
    });
  });
  clock.await_waiter(2s);
  // One jump of 300 s, instead of the 2 s that would let it try again, uses up the pull's
  // patience.
  clock.advance(300s);
  const auto report = pulling.wait({});
  EXPECT_EQ(report.end, End::stopped);
  EXPECT_EQ(report.stop_reason, "Quarrendel's service can't be reached. It goes on when the service is back");
  // A service that is away is not held against the books: they count neither as added nor as
  // failed.
  EXPECT_TRUE(report.added.empty() && report.failed.empty());
}

}  // namespace
