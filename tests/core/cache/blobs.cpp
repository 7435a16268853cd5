/*
 * Stores small files by their hash and checks that each file on disk and its row in the database
 * stay in step. The fixture holds a library whose clock moves only by pass, so the time of last
 * use can be told to the second. A blob goes in by put_blob or put_blob_file, is looked up by
 * blob_path, which also notes the use, and leaves by remove_blob or evict. Several tests damage
 * one half, the file or the row, behind the cache's back and then look at what the next call makes
 * of it.
 */
#include <algorithm>
#include <thread>

#include "core/base/digest.h"
#include "core/base/files.h"
#include "tests/core/cache/library.h"

using cache::Blob;
using cache::BlobKind;
using core::BlobHash;
using core::Id;
using support::Library;
namespace fs = std::filesystem;

namespace {

// In seconds, as last_access and the age given to evict; the clock counts milliseconds.
constexpr std::int64_t day = 86'400;

struct Blobs : testing::Test {
  // Declared first, since cache, folder and now() all reach into it.
  Library library;
  cache::Cache& cache = library.cache;
  const fs::path folder = library.folder / "blobs";
  const Id book = Id::random();

  std::int64_t now() const { return static_cast<std::int64_t>(library.clock.unix_ms() / 1000); }
  void pass(std::int64_t seconds) { library.clock.advance(std::chrono::seconds(seconds)); }
  // A file lies in a folder named by the first two characters of its hash: ab12... is
  // blobs/ab/ab12...
  fs::path file_of(const BlobHash& hash) const { return folder / hash.text().substr(0, 2) / hash.text(); }
};

}  // namespace

TEST_F(Blobs, TheSameContentIsStoredOnceAndKeepsWhatIsKnownOfIt) {
  const Blob first = cache.put_blob("text", BlobKind::original, book);
  EXPECT_EQ(first.hash, BlobHash(core::blake3("text")));
  EXPECT_EQ(core::read_file(*cache.blob_path(first.hash), 100), "text");

  pass(10);
  const fs::path source = library.folder / "upload.epub";
  core::write_file(source, "text");
  // Asks for another kind, no book and an upload. Kind and book stay as first stored, while the
  // upload is taken over and is not withdrawn by the later put_blob that does not ask for it.
  const Blob again = cache.put_blob_file(source, BlobKind::cover, {}, true, {});
  EXPECT_EQ(again.kind, BlobKind::original);
  EXPECT_EQ(again.size, 4u);
  EXPECT_EQ(again.book_id, book);
  EXPECT_TRUE(again.pending_upload);
  EXPECT_EQ(again.last_access, first.last_access + 10);
  EXPECT_TRUE(cache.put_blob("text", BlobKind::original, {}).pending_upload);
  EXPECT_EQ(cache.blob_usage(), (cache::BlobUsage{1, 4, 0}));
  // A temporary file left behind by either way of storing would make this 3.
  EXPECT_EQ(std::distance(fs::recursive_directory_iterator(folder), {}), 2);  // a folder and the file
}

TEST_F(Blobs, AFileWithoutRowIsAdoptedAndARowWithoutFileIsForgotten) {
  const BlobHash hash = cache.put_blob("text", BlobKind::cover, book).hash;
  library.file.run("DELETE FROM blobs");
  EXPECT_EQ(cache.blob_path(hash), std::nullopt);
  EXPECT_EQ(cache.put_blob("text", BlobKind::cover, book).hash, hash);
  // With its folder still in place, the missing file is taken as lost: blob_path drops the row,
  // and the count falls to 0.
  fs::remove(file_of(hash));
  EXPECT_EQ(cache.blob_path(hash), std::nullopt);
  EXPECT_EQ(cache.blob_usage().count, 0u);
  cache.put_blob("text", BlobKind::cover, book);
  EXPECT_EQ(cache.blob_path(hash), file_of(hash));
}

TEST_F(Blobs, AFileThatWasCutShortIsNotGivenOutAndIsStoredAnew) {
  const BlobHash hash = cache.put_blob("text", BlobKind::original, book).hash;
  const fs::path source = library.folder / "text";
  core::write_file(source, "text");
  for (const bool as_file : {false, true}) {
    // Two bytes on disk against four in the row. The put that follows must write the file again
    // and not be content that one of this name exists; the second round cuts the restored file to
    // try the other way of storing.
    fs::resize_file(file_of(hash), 2);
    EXPECT_EQ(cache.blob_path(hash), std::nullopt);
    as_file ? cache.put_blob_file(source, BlobKind::original, book, false, {})
            : cache.put_blob("text", BlobKind::original, book);
    EXPECT_EQ(core::read_file(cache.blob_path(hash).value(), 100), "text");
  }
}

TEST_F(Blobs, AFileOutOfReachKeepsItsRow) {
  const BlobHash hash = cache.put_blob("text", BlobKind::original, book, true).hash;
  const fs::path away = library.folder / "away";
  // Here the whole folder is gone and not one file, so nothing is known about the file. Dropping
  // the row would also lose that it still waits for its upload.
  fs::rename(folder, away);  // a volume that is not there
  EXPECT_EQ(cache.blob_path(hash), std::nullopt);
  EXPECT_TRUE(cache.blob(hash)->pending_upload);
  // The link points to itself, so following it is an error and not a plain "not found".
  fs::create_symlink("blobs", folder);  // a folder that cannot be followed
  EXPECT_EQ(cache.blob_path(hash), std::nullopt);
  EXPECT_TRUE(cache.blob(hash));
  fs::remove(folder);
  fs::rename(away, folder);
  EXPECT_EQ(cache.blob_path(hash), file_of(hash));
}

TEST_F(Blobs, WhatWasNotUsedForLongestGoesFirst) {
  const auto put = [&](std::string_view text, BlobKind kind = BlobKind::original, bool pending = false) {
    return cache.put_blob(text, kind, book, pending).hash;
  };
  const BlobHash opened = put("1111"), waiting = put("2222", BlobKind::original, true);
  EXPECT_EQ(cache.set_book_pinned(book, true), 2u);
  // Pinning took in both blobs stored so far. opened is unpinned again so that its recent use
  // alone protects it, while waiting stays pinned and pending.
  library.file.run("UPDATE blobs SET pinned = 0 WHERE hash = ?", opened.text());
  BlobHash equal[] = {put("3333"), put("4444")};
  // Both were stored in the same second, and such a tie is settled by the hash.
  std::ranges::sort(equal);
  pass(day);
  const BlobHash cover = put("5555", BlobKind::cover);
  pass(day);
  const BlobHash fresh = put("6666");
  EXPECT_TRUE(cache.blob_path(opened));

  // Six blobs of 4 bytes are 24 and just fit. For 18, one removal leaves 20, which is too much,
  // and two leave 16. The two go that were last used two days ago; opened is as old but was looked
  // up just now.
  EXPECT_EQ(cache.evict(24, day).removed, std::vector<BlobHash>{});
  cache::Eviction result = cache.evict(18, day);
  EXPECT_EQ(result.removed, (std::vector{equal[0], equal[1]}));
  EXPECT_EQ(result.freed_bytes, 8u);
  EXPECT_EQ(result.remaining_bytes, 16u);
  EXPECT_FALSE(result.over_budget);
  EXPECT_FALSE(fs::exists(file_of(equal[0])));

  // Makes the cover older than a day by one second. The other three stay although the budget is 0:
  // opened and fresh were used a second ago and waiting is held, so the result is over budget.
  pass(1);
  result = cache.evict(0, day);
  EXPECT_EQ(result.removed, std::vector{cover});
  EXPECT_TRUE(result.over_budget);
  EXPECT_TRUE(cache.blob(opened) && cache.blob(waiting) && cache.blob(fresh));
}

TEST_F(Blobs, AFileInUseIsKeptAlsoWhenItsUseCouldNotBeNotedAtOnce) {
  const BlobHash hash = cache.put_blob("text", BlobKind::original, book).hash;
  pass(2 * day);
  // Every update of a row in blobs now fails, so the use cannot be written. blob_path must still
  // give out the file, and remember the use for later.
  library.file.script("CREATE TRIGGER full AFTER UPDATE ON blobs BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  EXPECT_TRUE(cache.blob_path(hash));
  EXPECT_THROW(cache.put_blob("other", BlobKind::original, book), core::DatabaseError);
  library.file.script("DROP TRIGGER full");
  // By its row the file was last used two days ago and would go. The use that was held back has to
  // count first.
  EXPECT_EQ(cache.evict(0, day).removed, std::vector<BlobHash>{});
}

TEST_F(Blobs, ListsABooksFilesAndPinsTheBookNotItsCover) {
  for (const BlobKind kind : {BlobKind::thumbnail, BlobKind::original, BlobKind::cover})
    cache.put_blob(std::to_string(static_cast<int>(kind)), kind, book);
  cache.put_blob("other", BlobKind::original, Id::random());
  // Only the original is pinned: neither the two pictures nor the other book's file count.
  EXPECT_EQ(cache.set_book_pinned(book, true), 1u);
  std::vector<std::pair<BlobKind, bool>> found;
  for (const Blob& blob : cache.book_blobs(book)) found.emplace_back(blob.kind, blob.pinned);
  EXPECT_EQ(found, (std::vector<std::pair<BlobKind, bool>>{
                       {BlobKind::cover, false}, {BlobKind::original, true}, {BlobKind::thumbnail, false}}));
  // Three texts of one digit and the five letters of "other" make 8 bytes.
  EXPECT_EQ(cache.blob_usage(), (cache::BlobUsage{4, 8, 1}));
}

TEST_F(Blobs, AFileThatCannotBeStoredOrRemovedChangesNothing) {
  EXPECT_THROW(cache.put_blob_file(library.folder / "missing", BlobKind::original, {}, false, {}), core::FileError);
  EXPECT_EQ(fs::is_empty(folder), true);

  const BlobHash hash = cache.put_blob("text", BlobKind::original, book).hash;
  fs::remove(file_of(hash));
  // A folder with something in it cannot be removed like a file. The row must outlive the failure,
  // or the file would be left with nothing that knows of it.
  fs::create_directories(file_of(hash) / "in the way");
  EXPECT_THROW(cache.remove_blob(hash), core::FileError);
  EXPECT_TRUE(cache.blob(hash));
}

// Storing again what is just being removed must end with both the file and its row, or with neither.
TEST_F(Blobs, StoringAndRemovingTheSameFileAtOnceLosesNeitherHalf) {
  // Either of the two may win, so both outcomes are right as long as the halves agree. The race is
  // repeated because a single round would seldom meet the bad moment.
  for (int round = 0; round < 30; ++round) {
    const BlobHash hash = cache.put_blob("text", BlobKind::original, book).hash;
    std::jthread remover([&] { cache.remove_blob(hash); });
    cache.put_blob("text", BlobKind::original, book);
    remover.join();
    ASSERT_EQ(cache.blob(hash).has_value(), fs::exists(file_of(hash)));
  }
}

// There are many covers on a screen, but a book that was read must be kept also when the program was killed.
TEST_F(Blobs, LookingUpACoverWritesNothingAndCountsAfterARestartABookCountsAtOnce) {
  const BlobHash cover = cache.put_blob("picture", BlobKind::cover, book).hash;
  const BlobHash text = cache.put_blob("text", BlobKind::original, book).hash;
  pass(day);
  const std::string before = library.contents();
  {
    // A second cache on the same folder. The cover's use is only remembered and is written by the
    // time this cache closes; the text's use is in the database while it is still open.
    cache::Cache other(library.folder.path, library.clock);
    EXPECT_TRUE(other.blob_path(cover));
    EXPECT_EQ(library.contents(), before);
    EXPECT_TRUE(other.blob_path(text));
    EXPECT_EQ(cache.blob(text)->last_access, now());
  }
  EXPECT_EQ(cache.blob(cover)->last_access, now());
}

TEST_F(Blobs, OpeningTheLibraryRemovesOldUnfinishedFiles) {
  cache.put_blob("text", BlobKind::original, book);
  const auto written_before = [&](const char* name, std::chrono::hours age) {
    core::write_file(folder / name, "x");
    const std::chrono::sys_time<std::chrono::milliseconds> now{std::chrono::milliseconds(library.clock.unix_ms())};
    fs::last_write_time(folder / name, std::chrono::file_clock::from_sys(now - age));
    return folder / name;
  };
  // A file goes only if it has the name of an unfinished one and is old enough: 25 hours is, 23 is
  // not. The ages are set by the library's clock, not the machine's.
  const fs::path old = written_before(".new-1", std::chrono::hours(25)),
                 young = written_before(".new-2", std::chrono::hours(23)),
                 foreign = written_before("other", std::chrono::hours(25));
  const cache::Cache again(library.folder.path, library.clock);
  EXPECT_FALSE(fs::exists(old));
  EXPECT_TRUE(fs::exists(young) && fs::exists(foreign));
}
