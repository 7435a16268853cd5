/*
 * Tests bringing files from disk into the library, from reading and hashing through the upload to
 * the copy that stays in the cache. Each test writes its own files into the desk's folder and
 * calls importFile, while a scripted service answers as usual unless a test has put a refusal or a
 * special answer in line. The steps reported along the way gather in progress, which shows how far
 * an import got. Several tests delete books first, because a deletion that the service hasn't
 * heard of changes how it answers the next upload.
 */
#include "core/features/library/import.h"

#include <thread>

#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/features/library/library.h"
#include "core/interface/library.h"
#include "core/interface/undo.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/support/scripted_server.h"

using model::Progress;

namespace {

struct Import : testing::Test, support::Desk {
  interface::CoreClient& library = *clients.core;
  std::vector<Progress> progress;
  // Collects the steps of every import in a test without clearing them, so front() belongs to the
  // first import and back() to the latest.
  const std::function<void(Progress)> note = [this](Progress step) { progress.push_back(step); };

  std::filesystem::path file(const std::string& name, std::string_view bytes) {
    core::write_file(folder / name, bytes);
    return folder / name;
  }
  // Puts one refusal in line for the next request with this method and path. The status appears
  // both in the response and in its body, and the category tells refusals of the same status
  // apart.
  void refuse(const std::string& method, const std::string& path, int status, const std::string& category) {
    // Captures by copy, since the answer is given long after refuse has returned.
    service.answer_next(method, path, [=](support::Visit& visit) {
      visit.answer(status, R"({"type":"x","title":"Refused","status":)" + std::to_string(status) +
                               R"(,"detail":"so it is","category":")" + category + "\"}");
    });
  }
};

}  // namespace

TEST_F(Import, BringsAFileIntoTheLibraryAndKeepsACopy) {
  // The double ending in capitals must still be recognised as an EPUB.
  const auto dune = file("Dune.KEPUB.EPUB", "a book");
  const auto first = get(library.importFile(dune, note));
  EXPECT_FALSE(first.deduplicated);
  // "a book" has 6 bytes, so the steps run from 0 of 6 to 6 of 6.
  EXPECT_EQ(progress.front(), (Progress{Progress::Phase::hashing, 0, 6}));
  EXPECT_EQ(progress.back(), (Progress{Progress::Phase::done, 6, 6}));
  // The same bytes a second time give the same book, marked as already known.
  EXPECT_EQ(get(library.importFile(dune, note)), (interface::ImportResult{first.book_id, true}));

  get(library.sync([](Progress) {}));
  EXPECT_EQ(get(library.book(first.book_id)).media_type, "application/epub+zip");
  const auto copy = features::cached_file(*core.accounts.current(), first.book_id);
  ASSERT_TRUE(copy);
  EXPECT_EQ(core::read_file(*copy, 100), "a book");
}

TEST_F(Import, TellsTheServiceWhatAFileIsWhateverItsName) {
  MobiHeader kindle;
  kindle.text_records = 1;
  // Each name claims a different format from its content: an EPUB called .mobi, a Mobipocket file
  // called .azw, and a plain zip of pages as .cbz. The service must be told the type that is
  // listed third.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"Emma.mobi", small_epub({"<html/>"}), "application/epub+zip"},
      {"Emma.azw", palm_file({kindle.record(), "<p>Emma"}), "application/x-mobipocket-ebook"},
      {"Emma.cbz", crafted_zip({{"1.jpg", "a page"}}), "application/vnd.comicbook+zip"}};
  for (const auto& [name, bytes, media_type] : cases) {
    const core::Id book = get(library.importFile(file(name, bytes), note)).book_id;
    get(library.sync(note));
    EXPECT_EQ(get(library.book(book)).media_type, media_type) << name;
  }
}

// The service answers a file with the book that it knows, until it hears of the deletion.
TEST_F(Import, BringsABookAgainThatHasJustBeenDeleted) {
  const auto dune = file("Dune.epub", "a book");
  // A plain deletion and one that can still be undone are tried in turn, on the same file.
  for (const bool can_be_undone : {false, true}) {
    const core::Id first = get(library.importFile(dune, note)).book_id;
    get(library.sync(note));
    if (can_be_undone)
      get(clients.undo->deleteBooksUndoable({first}, false));
    else
      get(library.deleteBooks({first}));
    // No sync stands between deletion and import, so the import itself has to see to it that the
    // service learns of the deletion. Otherwise the answer would be the old book, deduplicated.
    const auto again = get(library.importFile(dune, note));
    EXPECT_FALSE(again.deduplicated);
    get(library.sync(note));
    EXPECT_TRUE(library.book(again.book_id)) << can_be_undone;
    EXPECT_TRUE(features::cached_file(*core.accounts.current(), again.book_id));
  }
}

TEST_F(Import, SaysSoWhenTheServiceKeepsADeletedBook) {
  const auto dune = file("Dune.epub", "a book");
  const core::Id book = get(library.importFile(dune, note)).book_id;
  get(library.sync(note));
  get(library.deleteBooks({book}));
  // Refusing the operations keeps the deletion from arriving. The import must then fail and say
  // why, and not hand back a book that is deleted here.
  refuse("POST", "/v1/sync/ops", 400, "invalid_input");
  EXPECT_TRUE(failure(library.importFile(dune, note)).contains("the deletion couldn't be synced"));
  get(library.retryParked());
  // Once the refused deletion has been put back in the queue it goes out with this import, and the
  // file gets a new book.
  EXPECT_NE(get(library.importFile(dune, note)).book_id, book);
}

TEST_F(Import, AsksTheServiceOnlyForFilesThatItCanTake) {
  const auto large = file("large.pdf", "");
  // One byte more than 4 GiB. In decimal units both the size and the limit round to 4.3 GB, which
  // is why the message shows the same figure twice.
  std::filesystem::resize_file(large, (4ull << 30) + 1);
  const auto before = service.requests().size();
  EXPECT_EQ(failure(library.importFile(large, note)), large.string() + " is 4.3 GB; books can be at most 4.3 GB.");
  EXPECT_EQ(failure(library.importFile(folder / "none", note)),
            "can't read " + (folder / "none").string() + ": No such file or directory");
  EXPECT_EQ(failure(library.importFile(folder.path, note)), "can't read " + folder.path.string() + ": Is a directory");
  // A file that is too large, one that is missing and a folder are turned down before any hashing
  // is reported.
  EXPECT_TRUE(progress.empty());

  const auto growing = file("growing.txt", "one");
  // Makes the file grow from 3 to 7 bytes just as hashing is reported, so what is read no longer
  // fits what was measured.
  const auto grow = [&](Progress step) {
    if (step.phase == Progress::Phase::hashing) core::write_file(growing, "one two");
  };
  EXPECT_EQ(failure(library.importFile(growing, grow)), growing.string() + " changed while it was read; try again");

  std::stop_source stop;
  // Stopped before it starts, so the import must give up with Cancelled without first reaching for
  // the service.
  stop.request_stop();
  EXPECT_THROW(features::import_file({core, {}}, *core.accounts.current(), growing, note, stop.get_token()),
               core::Cancelled);
  // Covers everything above: none of these failures may cost a request.
  EXPECT_EQ(service.requests().size(), before);
}

TEST_F(Import, SaysHowFullTheLibraryIs) {
  const auto book = file("Dune.epub", "a book");
  get(library.importFile(book, note));
  const auto other = file("Emma.epub", "another book");
  // The refusal just says that the quota is exceeded. The figures in the message are the 6 bytes
  // and the one book of the first import.
  refuse("POST", "/v1/uploads", 413, "quota_exceeded");
  EXPECT_EQ(failure(library.importFile(other, note)),
            "Your library is full: 6 B of 1.1 GB used by 1 book. Upgrade your plan for more space "
            "(quarrendel.example/settings/plan), or delete some books.");

  refuse("POST", "/v1/uploads", 413, "quota_exceeded");
  // If the storage figures can't be fetched either, the reader gets the service's own words and
  // not a second error.
  refuse("GET", "/v1/me/storage", 500, "internal");
  EXPECT_EQ(failure(library.importFile(other, note)), "Refused: so it is");
}

// An import that finds the library full waits for deletions that can still be undone, since they
// will make room, and then tries again.
TEST_F(Import, HasTheRoomOfABookThatHasJustBeenDeleted) {
  const core::Id old = get(library.importFile(file("Dune.epub", "a book"), note)).book_id;
  const core::Id next = get(library.importFile(file("Persuasion.epub", "one more"), note)).book_id;
  get(library.sync(note));
  const auto window = get(clients.undo->deleteBooksUndoable({old}, true)).window;
  refuse("POST", "/v1/uploads", 413, "quota_exceeded");
  // importFile blocks this thread, so time is moved on from another one, which needs a loop of its
  // own.
  const std::jthread later([&] {
    support::TestLoop own;
    // Time may move only after the import has begun to wait; otherwise the step would be over
    // before anyone counted it.
    clock.await_waiter(window);
    clock.advance(window / 2);
    get(own.result(clients.undo->deleteBooksUndoable({next}, true)));
    // Now one whole window has passed since the first deletion. The second came half a window in,
    // so the undo lasts until one and a half windows, and the import has to go on waiting.
    clock.advance(window / 2);
    clock.await_waiter(window / 2);
    EXPECT_TRUE(clients.undo->currentUndo());  // the reader may still want it back
    clock.advance(window / 2);
  });
  get(library.importFile(file("Emma.epub", "another book"), note));
  EXPECT_FALSE(clients.undo->currentUndo());  // it went out first
}

TEST_F(Import, KeepsTheCopyOfABookThatIsTooLargeToBeFetchedAgain) {
  const core::Id book = get(library.importFile(file("Dune.epub", "a book"), note)).book_id;
  const auto atlas = file("Atlas.pdf", "");
  // One byte beyond what can be downloaded, so this copy couldn't be replaced if it were dropped.
  std::filesystem::resize_file(atlas, api_client::largest_download + 1);
  const core::Id upload = core::Id::random(), large = core::Id::random();
  service.answer_next("POST", "/v1/uploads/multipart", [=](support::Visit& visit) {  // it has the file
    visit.answer(200, R"({"upload_id":")" + upload.text() +
                          R"(","already_present":true,"part_size":1,"part_count":1,"expires_at":""})");
  });
  service.answer_next("POST", "/v1/uploads/" + upload.text() + "/complete", [=](support::Visit& visit) {
    visit.answer(200, R"({"book_id":")" + large.text() + R"(","job_id":")" + core::Id::random().text() + "\"}");
  });
  get(library.importFile(atlas, note));
  service::Account& account = *core.accounts.current();
  // Dune can be fetched again and loses its copy; the atlas must keep its single blob under the
  // same call.
  account.cache->evict(0, -1);
  EXPECT_FALSE(features::cached_file(account, book));
  EXPECT_EQ(account.cache->book_blobs(large).size(), 1u);
}

TEST_F(Import, SucceedsWithoutACopyHere) {
  // A plain file takes the place of the blobs folder, so no copy can be stored. The book is with
  // the service by then, so the import still counts as done.
  std::filesystem::remove_all(core.accounts.current()->folder / "blobs");
  core::write_file(core.accounts.current()->folder / "blobs", "in the way");
  EXPECT_TRUE(get(library.importFile(file("Dune.epub", "a book"), note)).book_id);
  EXPECT_EQ(progress.back().phase, Progress::Phase::done);
}
