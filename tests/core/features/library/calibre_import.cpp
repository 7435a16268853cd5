/*
 * Imports a generated calibre library into a local service and checks what arrives, what a second
 * import does, and that calibre's own files stay as they were. Importer holds a copy of the
 * library and the client; import() makes a call that get() or failure() runs to its end, or that
 * start() runs with a caller who can stop it. The listener passed to import() is the main lever:
 * tests count its progress reports and at a chosen one stop the caller, script a refusal, move a
 * file or switch the account. Afterwards expect_each_book_once compares the cache with the library
 * as calibre::open reads it. Waits run on the desk's clock, so some tests need a second thread
 * that moves it on.
 */
#include "core/features/library/calibre_import.h"

#include <semaphore>

#include "core/base/files.h"
#include "core/features/reading/reading.h"
#include "core/interface/calibre.h"
#include "core/interface/community.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "core/model/social/history_csv.h"
#include "local/sample/calibre.h"
#include "tests/core/features/desk.h"
#include "tests/support/scripted_server.h"
#include "tests/support/settings.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using interface::CalibreImportReport;
using interface::CalibreProgress;
using interface::CalibreStage;
using Listener = std::function<void(CalibreProgress)>;

// Nine books: two chunks. Their covers are drawn only once.
fs::path copy_of_sample(const fs::path& folder) {
  // Lives as long as the process, while the copy belongs to one test. What a test changes by SQL,
  // renames or removes therefore doesn't reach the next one.
  static const support::Folder kept;
  fs::copy(local::sample::write_calibre(kept.path, 9), folder / "Calibre Library", fs::copy_options::recursive);
  return local::sample::write_calibre(folder);
}

// Kept apart from testing::Test so that a loop can make a fresh desk, service and library for each
// of its cases; CalibreImport below adds the fixture for the other tests.
struct Importer : support::Desk {
  // This body runs before the members are destroyed, so the core finishes while library and client
  // are still there.
  ~Importer() { core.finish(); }

  const fs::path library = copy_of_sample(folder.path);
  interface::CalibreClient& client = *clients.calibre;

  // The two column names say where calibre keeps the read flag and the date of reading, in this
  // order. Ratings stay out unless a test asks for them.
  core::Call<CalibreImportReport> import(Listener listener = [](CalibreProgress) {}, bool ratings = false) {
    return client.importCalibreLibrary(library, {"read", "date_read"}, ratings, std::move(listener));
  }
  void change(const std::string& sql) {
    // The connection is a temporary and is gone at the end of this statement, before an import
    // opens the same database.
    core::Database(library / "metadata.db", core::Database::Access::foreign).script(sql);
  }
  void refuse(const std::string& method, const std::string& path, int status, const std::string& category) {
    // Only the next such request is refused; those after it get the service's usual answer. The
    // values are captured by copy because the answer is given after this method has returned.
    service.answer_next(method, path, [=](support::Visit& visit) {
      visit.answer(status, R"({"type":"x","title":"Refused","status":)" + std::to_string(status) +
                               R"(,"detail":"so it is","category":")" + category + "\"}");
    });
  }
  // Maps each path to its content, and folders to an empty text. Comparing two of these maps also
  // shows files that were added or removed, not only changed ones.
  std::map<fs::path, std::string> files() const {
    std::map<fs::path, std::string> all;
    for (const auto& entry : fs::recursive_directory_iterator(library))
      all[entry.path()] = entry.is_regular_file() ? core::read_file(entry.path(), 1 << 24) : "";
    return all;
  }
  // Gives the first book of this title and throws if there is none, so a book that didn't arrive
  // ends the test with its name.
  model::BookSummary book(const std::string& title) {
    for (const model::BookSummary& book : cache().list_books())
      if (book.metadata.title == title) return book;
    throw std::runtime_error("no book is called " + title);
  }
  model::BookReading reading(const model::BookSummary& book) {
    return features::book_reading(*core.accounts.current(), book.id);
  }

  // Leaves an import that has begun but not finished: the stop is requested at the ninth uploading
  // report, when the books before it have been sent.
  void stop_before_the_ninth() {
    const auto caller = std::make_shared<core::Caller>(loop);
    bool has_ended = false;
    import([&, uploads = 0](const CalibreProgress& step) mutable {
      if (step.stage == CalibreStage::uploading && ++uploads == 9) caller->stop.request_stop();
    }).start(caller, [&](const auto&) { has_ended = true; });
    // The listener and the callback refer to locals of this method, so it may return only when the
    // call has ended.
    loop.until([&] { return has_ended; });
  }

  // The count and the search by title work together: nine books in the cache, with each of the
  // library's titles found among them, leave no room for a second copy.
  void expect_each_book_once() {
    EXPECT_EQ(cache().count_books(), 9u);
    for (const calibre::Book& from : calibre::open(library, folder / "scratch", {}).books) {
      SCOPED_TRACE(from.metadata.title);
      const model::BookSummary here = book(from.metadata.title);
      // Tags have no order that must be kept, so only their set is compared.
      EXPECT_TRUE(std::ranges::is_permutation(here.metadata.tags, from.metadata.tags));
      EXPECT_EQ(here.metadata.series, from.metadata.series);
      EXPECT_EQ(here.metadata.description, from.metadata.description);
      // In the sample, the books whose id is divisible by three are read: 3, 6 and 9, hence the 3
      // for marked_read in the tests below. For id 4 the status must not be read, and a missing
      // status meets that too.
      EXPECT_EQ(reading(here).status == model::Shelf::read, from.id % 3 == 0);
      EXPECT_EQ(reading(here).finished_at.value_or("").starts_with("2024-"), from.id % 3 == 0);
    }
  }
};

struct CalibreImport : testing::Test, Importer {};

}  // namespace

TEST_F(CalibreImport, LooksForTheSettingsWhereTheEnvironmentSays) {
  // In order of precedence. The settings don't lie directly in the folder that a variable names,
  // except for the first: XDG_CONFIG_HOME set to xdg leads to xdg/calibre/global.py.json.
  const struct {
    const char *variable, *folder, *settings;
  } places[] = {{"CALIBRE_CONFIG_DIRECTORY", "own", "own"},
                {"XDG_CONFIG_HOME", "xdg", "xdg/calibre"},
                {"HOME", "home", "home/.config/calibre"}};
  support::Settings desktop;
  // All three are set up before the first search, so precedence alone decides which is found. Each
  // settings file names a different library, such as /own, which tells them apart.
  for (const auto& place : places) {
    desktop.set(place.variable, folder / place.folder);
    fs::create_directories(folder / place.settings);
    core::write_file(folder / place.settings / "global.py.json",
                     std::string(R"({"library_path": "/)") + place.folder + "\"}");
  }
  for (const auto& place : places) {  // each wins over the later ones, until it is empty
    const auto found = client.findCalibreLibraries();
    EXPECT_EQ(found.empty() ? "" : found.front().path, fs::path("/") / place.folder);
    desktop.set(place.variable, "");
  }
  // The loop above has emptied HOME by now, and the home folder still has to be an absolute path.
  EXPECT_TRUE(client.home().is_absolute());
}

TEST_F(CalibreImport, BringsEachBookOnceAndChangesNothingOfCalibre) {
  const auto before = files();
  auto info = get(client.calibreLibraryInfo(library));
  // Nothing is imported yet, so all nine can be; the three marked as read are ids 3, 6 and 9.
  EXPECT_EQ(std::tuple(info.books, info.importable, info.imported, info.rated, info.marked_read),
            std::tuple(9, 9, 0, 4, 3));
  EXPECT_EQ(info.read_columns, (model::CalibreReadColumns{"read", "date_read"}));

  CalibreProgress last;
  EXPECT_EQ(get(import([&](CalibreProgress step) { last = step; })),
            (CalibreImportReport{.added = 9, .marked_read = 3}));
  EXPECT_EQ(last, (CalibreProgress{CalibreStage::done, 9, 9}));
  expect_each_book_once();
  // Neither queued nor parked changes remain, so the details have reached the service and are not
  // just in the local cache.
  EXPECT_EQ(cache().pending_summary().queued + cache().pending_summary().parked, 0u);
  EXPECT_EQ(get(import()), CalibreImportReport{.skipped = 9});

  const model::BookSummary deleted = cache().list_books().at(0);
  get(clients.core->deleteBooks({deleted.id}));
  // Deleting a book here takes it off the imported ones, and bytes counts only what is still to be
  // sent: the size of that one book.
  info = get(client.calibreLibraryInfo(library));
  EXPECT_EQ(info.imported, 8u);
  EXPECT_EQ(info.bytes, deleted.size);
  // What the next import records must bear a later time than the deletion.
  clock.advance(1s);
  const auto again = get(import());
  EXPECT_EQ(again.added, 1u);
  EXPECT_EQ(again.failed.size(), 0u);
  expect_each_book_once();
  EXPECT_EQ(files(), before);
}

TEST(CalibreImportInterrupted, GoesOnAfterAStopOrAFailureAtEachStep) {
  // Reports 0 to 8 come before uploads, 9 before the wait for eight books, 10 to 17 before their details.
  const struct {
    // Counted from 0 over all reports, whatever their stage.
    int step;
    const char *method, *path;  // what fails from then on, once; nothing: the reader stops
  } cases[] = {{0},
               {3},
               {8},
               {9},
               {12},
               {16},
               {17},
               {19},
               {2, "POST", "/v1/uploads"},
               {8, "GET", "/v1/sync/snapshot"},
               {16, "POST", "/v1/sync/ops"},
               {18, "GET", "/v1/sync/ops"}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.step);
    // A new desk for each case, so that no case starts with books that an earlier one has brought.
    Importer desk;
    const auto before = desk.files();
    const auto caller = std::make_shared<core::Caller>(desk.loop);
    std::optional<core::Result<CalibreImportReport>> first;
    desk.import([&, step = 0](CalibreProgress) mutable {
          // Acts at exactly one report. With {2, "POST", "/v1/uploads"} the third report arranges
          // that the next upload is refused with 403; with {3} the fourth report stops the caller.
          if (step++ != one.step) return;
          one.path ? desk.refuse(one.method, one.path, 403, "forbidden") : void(caller->stop.request_stop());
        })
        .start(caller, [&](auto result) { first = result; });
    desk.loop.until([&] { return first.has_value(); });
    // A stop or a refusal may end the whole import, but a refusal may also cost just one book, and
    // then the import goes on and names it.
    EXPECT_TRUE(!*first || first->value().failed.size() == 1);

    const CalibreImportReport rest = desk.get(desk.import());
    // How the nine divide depends on how far the first run came. Their sum must still be nine, so
    // none is lost and none has failed.
    EXPECT_EQ(rest.added + rest.matched + rest.skipped, 9u);
    desk.expect_each_book_once();
    EXPECT_EQ(desk.files(), before);
  }
}

// Seventeen books, so that more uploads follow when the first eight are done.
TEST_F(CalibreImport, FetchesCoversWhileOtherBooksAreStillToBeSent) {
  fs::remove_all(library);
  local::sample::write_calibre(folder.path, 17);
  // Starts at zero and is released by each cover that is ready. It is declared before the
  // subscription and so outlives it.
  std::counting_semaphore covers(0);
  const auto listening = clients.covers->onCoverReady([&](interface::CoverReady) { covers.release(); });
  bool comes_early = false;
  get(import([&](CalibreProgress step) {
    // Waits inside the listener, in real time and not on the desk's clock. A cover that came only
    // after the last upload would be too late to end this wait.
    if (step.stage == CalibreStage::uploading && step.done == 8) comes_early = covers.try_acquire_for(10s);
  }));
  EXPECT_TRUE(comes_early);
}

TEST_F(CalibreImport, WaitsWhileTheServiceIsOutOfReach) {
  std::jthread time([&] {
    // One round for the 502 and one for the service that has gone away. The service must be back
    // before the clock moves, or the retry would find it still away. The thread is joined at the
    // end of the test, so both waits have to take place.
    for (int wait = 0; wait < 2; ++wait) clock.await_waiter(2s), service.come_back(), clock.advance(2s);
  });
  EXPECT_EQ(get(import([&, step = 0](CalibreProgress) mutable {
              if (step == 2) service.answer_next("POST", "/v1/uploads", [](auto& visit) { visit.answer(502); });
              // The count goes up in this condition, once for each report; the line above reads it
              // before that.
              if (step++ == 4) service.go_away();
            })),
            (CalibreImportReport{.added = 9, .marked_read = 3}));
  expect_each_book_once();
}

TEST_F(CalibreImport, NamesTheBooksThatDidNotComeAndBringsThemNextTime) {
  // Gives the titles a known form, so the failures can be compared by name and the listener can
  // tell book 1.
  change("UPDATE books SET title = 'Number ' || id");
  service.leave_book("Book 2.epub", model::BookStatus::failed);
  service.leave_book("Book 3.epub", model::BookStatus::pending);
  const fs::path file = library / "Book (1)" / "Book 1.epub";
  // Waits for the import to sleep between two looks at Book 3, then jumps 301 seconds at once,
  // which is past the time that it allows a pending book.
  std::jthread time([&] { clock.await_waiter(250ms), clock.advance(301s); });
  const auto report = get(import([&](CalibreProgress step) {
    if (step.title == "Number 1") fs::rename(file, folder / "away");
  }));
  // Nine less the file moved away, the one that the server couldn't read and the one that stayed
  // pending.
  EXPECT_EQ(report.added, 6u);
  EXPECT_EQ(report.failed, (std::vector<interface::CalibreFailure>{
                               {"Number 1", "can't read " + file.string() + ": No such file or directory"},
                               {"Number 2", "the server couldn't read the file"},
                               {"Number 3", "the server took too long to read it; import again to finish"}}));

  for (const char* name : {"Book 2.epub", "Book 3.epub"}) service.leave_book(name, model::BookStatus::ready);
  // Books 2 and 3 are already on the server and are matched instead of sent again, the six others
  // are skipped, and the file of book 1 is still away. Only book 3 is newly marked as read, since
  // 6 and 9 were marked the first time.
  EXPECT_EQ(get(import()), (CalibreImportReport{.matched = 2, .skipped = 6, .no_file = 1, .marked_read = 1}));
}

// Two ways to lose the EPUB: the server can't read that of book 1, and that of book 2 vanishes
// from the disk. Both have a PDF as well.
TEST_F(CalibreImport, BringsAnotherFormatWhereTheFirstIsDamaged) {
  for (const char* name : {"Book 1", "Book 2"}) {
    // Cuts the number out of the name: "Book 1" gives "1" and so the folder "Book (1)".
    const fs::path folder = library / ("Book (" + std::string(name).substr(5) + ")");
    core::write_file(folder / (std::string(name) + ".pdf"), "%PDF-1.4 " + std::string(name));
  }
  change("INSERT INTO data(book, format, name) VALUES (1, 'PDF', 'Book 1'), (2, 'PDF', 'Book 2')");
  service.leave_book("Book 1.epub", model::BookStatus::failed);
  const auto report = get(import([&](CalibreProgress step) {
    // Runs at each uploading report; after the first there is nothing left to remove, which is no
    // error.
    if (step.stage == CalibreStage::uploading) fs::remove(library / "Book (2)" / "Book 2.epub");
  }));
  // Neither book is listed as failed, because its other format has come.
  EXPECT_EQ(report, (CalibreImportReport{.added = 9, .marked_read = 3}));
  expect_each_book_once();
}

TEST_F(CalibreImport, LeavesNoDamagedCopyWhenItIsStoppedBeforeTheSoundOne) {
  core::write_file(library / "Book (1)" / "Book 1.pdf", "%PDF-1.4 Book 1");
  change("INSERT INTO data(book, format, name) VALUES (1, 'PDF', 'Book 1')");
  service.leave_book("Book 1.epub", model::BookStatus::failed);
  stop_before_the_ninth();
  get(import());
  // Book 1 now has a failed EPUB on the server and a PDF to replace it, and the count of nine
  // allows only one of them to remain.
  expect_each_book_once();
}

TEST_F(CalibreImport, TheNextSyncGivesDetailsToWhatAStoppedOneHasSent) {
  stop_before_the_ninth();
  // The files were sent, but a book counts as imported only when its details are there too. The
  // plain sync below completes them without another import.
  EXPECT_EQ(get(client.calibreLibraryInfo(library)).imported, 0u);
  get(clients.core->sync([](model::Progress) {}));
  EXPECT_EQ(get(client.calibreLibraryInfo(library)).imported, 8u);
  EXPECT_EQ(get(import()).added, 1u);
  expect_each_book_once();
}

// The EPUB of book 1 only took too long and turns out to be sound, while calibre now offers a PDF
// in its place. The next import adds the PDF and must keep the EPUB, which makes ten books from a
// library of nine.
TEST_F(CalibreImport, DeletesNoSoundCopyWhereTheBookHasAnotherFileNextTime) {
  service.leave_book("Book 1.epub", model::BookStatus::pending);
  std::jthread time([&] { clock.await_waiter(250ms), clock.advance(301s); });
  EXPECT_EQ(get(import()).failed.size(), 1u);
  service.leave_book("Book 1.epub", model::BookStatus::ready);
  core::write_file(library / "Book (1)" / "Book 1.pdf", "%PDF-1.4 Book 1");
  // The name in the row stays "Book 1", so the new format leads to the Book 1.pdf written above.
  change("UPDATE data SET format = 'PDF' WHERE book = 1");
  EXPECT_EQ(get(import()).added, 1u);
  EXPECT_EQ(cache().count_books(), 10u);
}

TEST_F(CalibreImport, KeepsWhatFittedIntoAFullAccount) {
  int uploads = 0;
  const std::string text = failure(import([&](CalibreProgress step) {
    if (step.stage == CalibreStage::uploading && ++uploads == 3) refuse("POST", "/v1/uploads", 403, "quota_exceeded");
  }));
  EXPECT_TRUE(text.starts_with("Your library is full: ")) << text;
  // There is no fourth report: a full account ends the import at once instead of failing six more
  // times.
  EXPECT_EQ(uploads, 3);
  // The two that fitted in have their details already, although the import as a whole failed.
  EXPECT_EQ(get(client.calibreLibraryInfo(library)).imported, 2u);
}

TEST_F(CalibreImport, SaysWhyAFolderCannotBeImported) {
  EXPECT_TRUE(client.canRead(library));
  // This folder only contains the library and has no metadata.db of its own.
  EXPECT_FALSE(client.canRead(folder.path));
  EXPECT_EQ(failure(client.calibreLibraryInfo(folder.path)),
            folder.path.string() + " is not a calibre library (it has no metadata.db)");
  // The schema number in the message is the user_version set here.
  change("DROP TABLE identifiers; PRAGMA user_version = 12");
  EXPECT_TRUE(failure(import()).starts_with("this calibre library is too old to read (schema 12)"));
}

TEST_F(CalibreImport, TheNextStartRemovesTheCopyThatAKilledOneHasLeft) {
  const fs::path left = core.configuration.data_folder / "scratch" / "calibre-1";
  fs::create_directories(left);
  // Making the features is enough to clear the folder; nothing is called on them.
  const features::Features next(core);
  EXPECT_FALSE(fs::exists(left));
  // Called here because next ends with this body, earlier than the fixture's destructor, which
  // calls finish again.
  core.finish();
}

TEST_F(CalibreImport, LeavesOutOnlyTheValuesThatAreRefusedAndKeepsAStatus) {
  const core::Id plain = add_book({{"title", "Old"}}),
                 begun = add_book({{"reading_status", "reading"}, {"title", "B"}});
  // The blank title and the description of 1 MiB are refused. Of the tags, the blank one, the one
  // with a line break and the one of 300 characters drop out, and "sea " becomes a second "sea",
  // so two remain. The date in the year 101 doesn't keep the read flag from setting the status.
  const calibre::Book from{.metadata = {.title = " ",
                                        .publisher = "Пингвин",
                                        .description = std::string(1 << 20, 'x'),
                                        .tags = {"sea", " ", "a\nb", std::string(300, 't'), "sea ", "ים"}},
                           .values = {{"on", std::string("0101-01-01 00:00:00+00:00")}, {"read", true}}};
  EXPECT_TRUE(features::apply_calibre(*core.accounts.current(), clock, features::calibre_copy("", from, {"read", "on"}),
                                      plain));
  EXPECT_EQ(book("Old").metadata, (model::BookMetadata{.title = "Old", .publisher = "Пингвин", .tags = {"sea", "ים"}}));
  EXPECT_EQ(reading(book("Old")).status, model::Shelf::read);
  // False, in contrast to the call above: this book has a status already, and it stays.
  EXPECT_FALSE(features::apply_calibre(*core.accounts.current(), clock,
                                       features::calibre_copy("", from, {"read", "on"}), begun));
  EXPECT_EQ(reading(book("B")).status, model::Shelf::reading);
}

TEST_F(CalibreImport, TellsOnWhichDayALovedBookWasRead) {
  // The status belongs to the work, and the catalogue link ties the book to it. The work is read
  // but has no date yet.
  const core::Id work = core::Id::random(),
                 loved = add_book({{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
  cache().record({core::sync::set_field("shelved_work", work.text(), "reading_status", "read")});
  // The order matters: the first date fills the gap, and the second, though later, must not
  // replace it.
  for (const std::string day : {"2019-05-01", "2021-05-01"}) {
    const calibre::Book from{.values = {{"on", day + " 12:00:00+00:00"}}};
    features::apply_calibre(*core.accounts.current(), clock, features::calibre_copy("", from, {{}, "on"}), loved);
    EXPECT_EQ(reading(book("Emma")).finished_at, "2019-05-01T12:00:00Z");
  }
}

TEST_F(CalibreImport, LeavesToTheFileWhatCalibreDoesNotKnow) {
  // Read before the change below, while the library still has the title and the author that the
  // file has.
  const model::BookMetadata from_file = calibre::open(library, folder / "scratch", {}).books.at(0).metadata;
  change("UPDATE books SET title = 'Unknown' WHERE id = 1; UPDATE authors SET name = 'Unbekannt' WHERE id = 1");
  get(import());
  // The search by title is a check as well: it would throw if the book had come as "Unknown".
  EXPECT_EQ(book(from_file.title).metadata.authors.at(0).name, from_file.authors.at(0).name);
}

TEST_F(CalibreImport, OnASecondComputerChangesNothingThatTheReaderHasSet) {
  get(import());
  support::MemoryStore its_store;
  // The same service and clock, but its own data folder and store, so the two computers meet only
  // through a sync.
  service::Core laptop{{service.url(), service.issuer(), folder / "laptop", false}, clock, its_store};
  laptop.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  const features::Features its_features(laptop);
  const interface::Clients& there = its_features.clients();
  const auto sync = [&](const interface::Clients& computer) { get(computer.core->sync([](model::Progress) {})); };
  sync(there);

  clock.advance(1s);
  const auto books = cache().list_books();
  // Taken without a check for the end, which relies on the sample's three read books.
  const core::Id id =
      std::ranges::find_if(books, [&](const auto& book) { return reading(book).status == model::Shelf::read; })->id;
  model::MetadataInput input = model::metadata_input(*cache().book(id));
  // An emptied description and a cleared status are the reader's choices too. The import must not
  // take them for gaps to fill.
  input.title = "As I call it";
  input.description = "";
  get(clients.core->updateMetadata(id, input));
  get(clients.core->replaceTags(id, {"mine"}));
  get(clients.reading->setReadingStatus(id, {}));
  const model::BookMetadata mine = cache().book(id)->metadata;
  sync(clients);

  // Whatever the laptop records now is later than the reader's changes, so they last only if its
  // import leaves those fields alone.
  clock.advance(1s);
  EXPECT_EQ(get(there.calibre->importCalibreLibrary(library, {"read", "date_read"}, false, [](CalibreProgress) {})),
            CalibreImportReport{.matched = 9});
  sync(clients);
  EXPECT_EQ(cache().book(id)->metadata, mine);
  EXPECT_EQ(reading(*cache().book(id)).status, std::nullopt);
  laptop.finish();
}

// The account changes in the middle of an import, at four different reports. The books belong to
// the one who started it, so the import must fail and the next account must stay empty.
TEST(CalibreImportInterrupted, BringsNothingToTheNextAccount) {
  for (const int at : {2, 8, 12, 16}) {
    SCOPED_TRACE(at);
    Importer desk;
    // The service has to know the second token beforehand, or the sync at the end would show
    // nothing.
    desk.service.accept_token("next", "next@example.org");
    int steps = 0;
    EXPECT_NE(desk.failure(desk.import([&](CalibreProgress) {
      if (steps++ != at) return;
      desk.core.session.sign_out({});
      desk.core.session.adopt({"next", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    })),
              "");
    // Reports 0 up to the one at which the account changed, and none after it: a change at 2 gives
    // three.
    EXPECT_EQ(steps, at + 1);
    desk.get(desk.clients.core->sync([](model::Progress) {}));
    EXPECT_EQ(desk.cache().count_books(), 0u);
  }
}

TEST_F(CalibreImport, BringsRatingsOnceThereIsAProfile) {
  service.add_sample_world();
  const auto with_ratings = [&] { return get(import([](CalibreProgress) {}, true)); };
  EXPECT_EQ(with_ratings().ratings_note, "Ratings need a reader profile. Create one, then import again to bring them.");
  get(clients.social->saveProfile({"ann", "Ann", "", model::AccountVisibility::public_}));
  // Moves the clock on by 50 ms every 10 ms of real time, so waits of unknown number and length
  // pass. The destructor of the jthread requests the stop that ends this loop.
  std::jthread time([&](const core::Stop& stop) {
    for (; !stop.stop_requested(); core::SystemClock().sleep(10ms, {})) clock.advance(50ms);
  });
  const auto report = with_ratings();
  // The same four that calibreLibraryInfo counts as rated.
  EXPECT_EQ(report.ratings_added, 4u);
  EXPECT_EQ(report.ratings_note, std::nullopt);
  EXPECT_FALSE(get(clients.community->currentImport()));
  EXPECT_EQ(with_ratings().ratings_import_id, std::nullopt);  // there is nothing new to tell of
  get(clients.community->undoImport(report.ratings_import_id.value()));
  // An undone import no longer counts as brought, so the same ratings go out again.
  EXPECT_EQ(with_ratings().ratings_added, 4u);
  // Ratings that differ from the last ones are news again, so this starts another import with its
  // own id.
  change("DELETE FROM books_ratings_link WHERE book = 2");  // as another library has others
  const auto other = with_ratings().ratings_import_id;
  EXPECT_FALSE(get(clients.community->currentImport()));
  get(clients.community->undoImport(other.value()));
  EXPECT_FALSE(get(clients.community->currentImport())) << "the first one is no news";
}

TEST(CalibreNotes, KeysOutlastAMoveAndRatingsAreQuoted) {
  // An id of the library wins over its path, so the key outlasts a move. Without one the path
  // decides, and two paths give two keys.
  EXPECT_EQ(features::library_key({"/a", "k"}), "k");
  EXPECT_NE(features::library_key({"/a"}), features::library_key({"/b"}));
  // Likewise for a book: its own text id if it has one, or else its number.
  EXPECT_EQ(features::book_key("k", {42, "u1"}), "calibre.import.k.u1");
  EXPECT_EQ(features::book_key("k", {42}), "calibre.import.k.42");
  const calibre::Book books[] = {{.metadata = {.title = "Say \"no\"",
                                               .authors = {{"Ryan, Anthony"}, {"B"}},
                                               .identifiers = {{{model::IdentifierScheme::asin}, "x"}, {{}, "978"}}},
                                  .rating = 7},
                                 {.metadata = {.title = "Unrated"}},
                                 {.metadata = {.title = "Emma"}, .rating = 8}};
  // Calibre's rating is halved, so 7 becomes 3.5 and 8 becomes 4, and the unrated book has no row.
  // Quotes are doubled. The comma goes out of "Ryan, Anthony" because commas separate the authors.
  // The ASIN is not put in the isbn column.
  EXPECT_EQ(features::ratings_csv(books),
            std::vector<std::string>{
                "title,authors,isbn,rating\n\"Say \"\"no\"\"\",\"Ryan Anthony, B\",978,3.5\nEmma,,,4\n"});
  // One row more than a file may hold makes a second file, and each must parse by itself.
  const auto files = features::ratings_csv(std::vector(model::most_history_rows + 1, books[0]));
  EXPECT_EQ(files.size(), 2u);
  for (const std::string& csv : files) EXPECT_TRUE(model::parse_history(csv, model::ImportFormat::generic));
}
