/*
 * Runs the volume engine against real folders: sending, listing and removing books, and what is
 * left after errors, lost cables and stalls. Reader holds the folder, a clock moved by hand, the
 * worker threads and a hook that is called at each file step. A test uses the hook to count steps,
 * to let one fail by returning an error number, or to hold it up while the clock moves on. Opening
 * a Reader again stands for a new plugging, and the folder and listing cache carry over what was
 * remembered.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <latch>
#include <thread>

#include "core/base/workers.h"
#include "core/devices/volume/generic.h"
#include "tests/core/devices/volume/disk.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/clock.h"
#include "tests/support/listing_cache.h"
#include "tests/support/loop.h"

namespace devices {
namespace {

using namespace std::chrono_literals;
using model::BookFormat;
using model::StorageId;
using Files = Disk::Files;
using Names = std::vector<std::string>;

const std::string dune = "Books/Ito/Dune - Ito.pdf", dune_2 = "Books/Ito/Dune - Ito_2.pdf";

// The digest always belongs to the bytes given here, also when a test exchanges the source
// afterwards. The id is the one the library knows the book by.
SendRequest request(std::string bytes, std::optional<std::string> id = {}, std::string title = "Dune") {
  return {StorageId::main, BookFormat::pdf, {title, {{"Ito"}}}, bytes_source(bytes), core::blake3(bytes), id};
}

std::string pdf(const std::string& title) { return pdf_file({"<</Type/Catalog>>"}, "/Info<</Title(" + title + ")>>"); }

struct Reader {
  Reader() { opening.volumes = {{.node = "sdb1", .mount_path = disk.path}}; }
  // The members die in reverse order, the hook before the workers. The threads have to be finished
  // first, or a late step would call a hook that is gone.
  ~Reader() { workers.finish(); }

  // The new device is opened while the old one still exists, and the old one is dropped without
  // eject or settle, as when a cable is pulled.
  Device& open() { return *(device = open_generic(opening, {})); }
  model::SentBook send(SendRequest request) { return device->send_book(std::move(request), {}, {}); }
  void remove(const std::string& path) { device->delete_book({.path = path}, {}); }
  Names titles() {
    Names all;
    for (const model::DeviceBook& book : device->list_books({}, {}, {})) all.push_back(book.metadata.title);
    return all;
  }
  // After a stall the device is degraded until its stuck thread has returned, so this must follow
  // the release of whatever held that thread.
  void await_recovery() {
    support::TestLoop().until([&] { return device->capabilities().mode.kind != model::DeviceMode::degraded; });
  }

  Disk disk;
  support::ManualClock clock;
  support::MemoryListingCache listings;
  core::Workers workers;
  StepHook hook;
  // The step callback looks at hook anew on each call, so a test can change or clear it while a
  // device is open. Without a hook it returns 0, which lets the step go on.
  VolumeOpening opening{
      .profile = {.id = "test",
                  .formats = {"pdf", "kepub", "fb2"},
                  .main = {{"Books"}},
                  .path_budget = 240,
                  .sidecars = {".sdr", ".apnx"}},
      .context = {.workers = workers, .clock = clock, .listing_cache = &listings},
      .on_file_step = [this](FileStep step, std::string_view path) { return hook ? hook(step, path) : 0; }};
  std::unique_ptr<Device> device;
};

struct DiskReader : testing::Test, Reader {};

TEST_F(DiskReader, ASentBookIsListedReadAndRemovedWithItsFolders) {
  // The folder exists in lower case and is used as it is; the profile's "Books" is not created
  // beside it.
  disk.lay("books/keep/other.txt");
  open();
  const std::string path = "books/Ito/Dune - Ito.pdf";
  EXPECT_EQ(send(request(pdf("Inner"))), (model::SentBook{path, path, false}));
  // The same bytes under another title are recognised, and nothing is written again.
  EXPECT_EQ(send(request(pdf("Inner"), {}, "Renamed")), (model::SentBook{path, path, true}));

  const auto books = device->list_books({}, {}, {});
  ASSERT_EQ(books.size(), 1u);
  EXPECT_EQ(books[0].device_key, path);
  // The title inside the file wins over the "Dune" that was sent with it.
  EXPECT_EQ(books[0].metadata.title, "Inner");
  EXPECT_EQ(read_all(*device->read_book(books[0], {}), {}), pdf("Inner"));

  std::filesystem::remove_all(disk / "books/keep");
  // A leftover of this kind does not keep the author's folder alive. The main folder stays even
  // when it is empty.
  disk.lay("books/Ito/.DS_Store");
  device->delete_book(books[0], {});
  EXPECT_TRUE(std::filesystem::is_empty(disk / "books"));
}

TEST_F(DiskReader, ItsFilesOnTheReaderKeepTheirForm) {
  disk.lay("driveinfo.calibre", R"({"device_store_uuid": "store"})");
  // The id and the first date are kept, the location is corrected to the storage it is now, and
  // the unknown key is dropped.
  disk.lay(".morvenhale/storage.json",
           R"({"schema":2,"storage_id":"id","location":"card_b","first_seen":"then","last_connected":"","more":1})");
  // Cut off in the middle, as by a pulled cable. It must not stop the opening, and is replaced by
  // a whole file after the send.
  disk.lay(".morvenhale/books.json", R"({"schema": 1, "generated": "", "books": [{"rel_)");
  open();
  send(request("text"));
  EXPECT_EQ(disk.bytes(".morvenhale/storage.json"), R"({
  "schema": 2,
  "storage_id": "id",
  "location": "main",
  "first_seen": "then",
  "last_connected": "2023-11-14T22:13:20Z",
  "calibre_store_uuid": "store"
})");
  // The note has to hold the time the file really has on the disk, which is later compared to see
  // whether the reader has changed it.
  struct stat facts{};
  ::stat((disk / dune).c_str(), &facts);
  EXPECT_EQ(disk.bytes(".morvenhale/books.json"), R"({
  "schema": 1,
  "generated": "2023-11-14T22:13:20Z",
  "books": [
    {
      "rel_path": "Books/Ito/Dune - Ito.pdf",
      "size": 4,
      "mtime_utc": )" + std::to_string(facts.st_mtime) +
                                                      R"(,
      "blake3": ")" + core::hex(core::blake3("text")) +
                                                      R"(",
      "library_book_id": null,
      "format": "pdf",
      "sent_at": "2023-11-14T22:13:20Z",
      "match_key": "dune|ito"
    }
  ]
})");
}

TEST_F(DiskReader, OnlyAnOlderCopyOfTheSameBookIsReplaced) {
  open();
  send(request("first", "a"));
  // The same title and author but another id make another book, so it gets the name with _2.
  send(request("other edition", "b"));
  open();  // the ids come from the reader
  send(request("other edition, corrected", "b"));
  EXPECT_EQ(disk.files(), (Files{{dune, "first"}, {dune_2, "other edition, corrected"}}));
  // Without an id the copy under the plain name is taken for the older one and replaced.
  send(request("without an id"));
  EXPECT_EQ(disk.bytes(dune), "without an id");

  // These were not sent by us and may not be overwritten. The name differs only in case, which
  // many device file systems do not tell apart, so it counts as taken.
  disk.lay("Books/Ito/SEA - ITO.pdf", "theirs");
  disk.lay("Books/Ito/Sea - Ito.kepub.epub", "theirs");
  // As long as the file that is there, six bytes, so the size alone cannot show that the contents
  // differ.
  EXPECT_EQ(send(request("ours!!", "c", "Sea")).path, "Books/Ito/Sea - Ito_2.pdf");
  EXPECT_TRUE(send(request("theirs", "d", "Sea")).already_present);
  // The id is that of the pdf, but another format is a file of its own and leaves the pdf alone.
  SendRequest kepub = request("kepub", "c", "Sea");
  kepub.format = BookFormat::kepub;
  EXPECT_EQ(send(kepub).path, "Books/Ito/Sea - Ito_2.kepub.epub");
}

TEST_F(DiskReader, ABookThatIsSentUnderANewTitleKeepsItsFile) {
  open();
  send(request("old", "a"));
  EXPECT_EQ(send(request("corrected", "a", "Sea")).path, dune);
  EXPECT_EQ(disk.files(), (Files{{dune, "corrected"}}));
}

TEST_F(DiskReader, ACopyIntoWhichTheReaderHasWrittenNotesStays) {
  open();
  send(request("text", "a"));
  // The file no longer fits what was noted when it was sent, so it now belongs to the reader. The
  // next send writes a second copy, and the revision replaces that one.
  disk.lay(dune, "text and notes");
  send(request("text", "a"));
  send(request("revised", "a"));
  EXPECT_EQ(disk.files(), (Files{{dune, "text and notes"}, {dune_2, "revised"}}));
}

TEST_F(DiskReader, ASidecarStaysWhileAnotherBookUsesIt) {
  // Sidecars hang on the name without its ending or on the full name. The first kind is shared
  // with dune.fb2, whose different case does not matter, while Dune.pdf.sdr belongs to the pdf
  // alone and goes with it.
  for (const char* name : {"Dune.pdf", "dune.fb2", "Dune.sdr/notes", "Dune.apnx", "Dune.pdf.sdr/own"}) disk.lay(name);
  open();
  remove("Dune.pdf");
  EXPECT_EQ(disk.files(), (Files{{"dune.fb2", "x"}, {"Dune.sdr/notes", "x"}, {"Dune.apnx", "x"}}));
  // Gives the book the same case as its sidecars, so that they are found and removed with it.
  std::filesystem::rename(disk / "dune.fb2", disk / "Dune.fb2");
  remove("Dune.fb2");
  EXPECT_EQ(disk.files(), Files());
}

TEST_F(DiskReader, ASidecarStaysForABookWhoseNameHasOneEndingMoreOrLess) {
  // For a.pdf the folder a.pdf.sdr follows the full name, for a.pdf.fb2 the name without its
  // ending. Whichever goes first, the other still needs it.
  for (const auto& [removed, left] : {std::pair("a.pdf", "a.pdf.fb2"), std::pair("a.pdf.fb2", "a.pdf")}) {
    for (const char* name : {removed, left, "a.pdf.sdr/notes"}) disk.lay(name);
    open();
    remove(removed);
    EXPECT_EQ(disk.files(), (Files{{left, "x"}, {"a.pdf.sdr/notes", "x"}}));
    remove(left);
    EXPECT_EQ(disk.files(), Files());
  }
}

TEST_F(DiskReader, ARemovalFailsOnlyWhileTheBookIsThere) {
  open();
  // Lets the first step fail, then the second, and so on. The last line of the loop keeps it going
  // as long as the failure was reached, so it ends with a removal that ran through undisturbed.
  for (int failing = 0, steps = 1; failing < steps; ++failing) {
    // The sending must not be counted or disturbed, only the removal.
    hook = {};
    send(request("text"));
    disk.lay("Books/Ito/Dune - Ito.sdr/notes");
    steps = 0;
    hook = [&](FileStep, std::string_view) { return steps++ == failing ? EIO : 0; };
    const bool is_done = attempt([&] { remove(dune); });
    // Success has to mean that the book is gone, and an error that it is still there. A sidecar
    // that cannot be removed is therefore no error.
    EXPECT_NE(is_done, disk.has(dune)) << failing;
    if (steps > failing) ++steps;
  }
}

TEST_F(DiskReader, AListingOpensOnlyBooksThatItDoesNotKnow) {
  disk.lay("a.pdf", pdf("Own"));
  disk.lay("b.pdf", pdf("Own"));
  disk.lay("Mr. Named - A. Ito.pdf", "damaged");
  // The size for a.pdf is wrong, so its title is stale and the file has to be opened. The size for
  // b.pdf is right, and its title is taken without opening it.
  disk.lay("metadata.calibre", R"([{"lpath": "a.pdf", "title": "Stale", "size": 1},
    {"lpath": "b.pdf", "title": "Noted", "size": )" +
                                   std::to_string(pdf("Own").size()) + "}]");
  open();
  hook = [](FileStep step, std::string_view path) { return step == FileStep::read && path == "a.pdf" ? EIO : 0; };
  // The failed read gives the file name as a title for now. It is not remembered, so the next
  // listing tries a.pdf again, and only that.
  EXPECT_EQ(titles(), (Names{"Mr. Named", "a", "Noted"}));

  Names opened;
  hook = [&](FileStep step, std::string_view path) {
    if (step == FileStep::open && path.ends_with(".pdf")) opened.emplace_back(path);
    return 0;
  };
  EXPECT_EQ(titles(), (Names{"Mr. Named", "Own", "Noted"}));
  EXPECT_EQ(std::exchange(opened, {}), Names{"a.pdf"});
  // A new device object knows the titles from the listing cache.
  open();
  EXPECT_EQ(titles(), (Names{"Mr. Named", "Own", "Noted"}));
  EXPECT_EQ(opened, Names());

  const auto before = std::filesystem::last_write_time(disk / "a.pdf");
  disk.lay("a.pdf", pdf("New"));
  // "New" is as long as "Own", so the size stays the same and the time is the only sign of a
  // change.
  std::filesystem::last_write_time(disk / "a.pdf", before + 2s);
  // With its list damaged, calibre's title for b.pdf is lost and the one inside the file is used.
  disk.lay("metadata.calibre", "[{");
  EXPECT_EQ(titles(), (Names{"Mr. Named", "New", "Own"}));
}

TEST_F(DiskReader, AReaderPulledDuringAListingIsNotTakenForEmpty) {
  disk.lay("Books/a.pdf");
  open();
  hook = [&](FileStep step, std::string_view path) {
    // The folder vanishes after the listing has begun. Taking the missing files for an empty
    // reader would make the library forget its books.
    if (step == FileStep::list && path == "Books") std::filesystem::remove_all(disk.path);
    return 0;
  };
  EXPECT_EQ(device_error([&] { titles(); }), "device disconnected");
}

TEST_F(DiskReader, WhatCannotBeSentIsNamedAndLeavesNothing) {
  opening.volumes[0].fs = usb::FsKind::fat;
  disk.lay("Books/Blocked");
  open();
  // Claims a size and delivers nothing, so huge books need no memory.
  const auto declared = [](std::uint64_t size) {
    return reader_source(size, [](std::uint64_t, std::span<char>, const core::Stop&) { return std::size_t(); });
  };
  const std::pair<std::function<void(SendRequest&)>, std::string> cases[] = {
      {[](auto& r) { r.format = BookFormat::fb2; }, "format Fb2 not accepted by this device"},
      {[](auto& r) { r.storage = StorageId::card_b; }, "no such storage: CardB"},
      {[&](auto& r) { r.source = declared(1ull << 32); },
       "file too large for this device's file system (limit 4294967295 bytes)"},
      {[&](auto& r) { r.source = declared(10); }, "io: short read: 0 of 10 bytes"},
      {[](auto& r) { r.metadata.authors = {{"blocked"}}; }, "io: a file exists where a folder is needed"}};
  for (const auto& [change, error] : cases) {
    SendRequest changed = request("text");
    change(changed);
    EXPECT_EQ(device_error([&] { send(changed); }), error);
  }
  // This file system has no such limit, so the largest possible number reaches the check of free
  // space, where adding to it must not overflow.
  opening.volumes[0].fs = usb::FsKind::exfat;
  open();
  SendRequest endless = request("");
  endless.source = declared(UINT64_MAX);
  EXPECT_EQ(device_error([&] { send(endless); }), "not enough free space");
  EXPECT_EQ(disk.files(), (Files{{"Books/Blocked", "x"}}));
}

TEST_F(DiskReader, NothingThatLiesOnItLeadsOffIt) {
  const Disk outside;
  for (const char* name : {"a.pdf", ".a.kvzpart-01234567", "Ito/notes"}) outside.lay(name, "text");
  const Files before = outside.files();
  // A path that climbs out of the volume. The book list below claims the file behind it as sent by
  // us, with the right size and digest.
  const std::string escape = (outside / "a.pdf").lexically_relative(disk.path);
  disk.lay(".morvenhale/books.json",
           R"({"schema": 1, "generated": "", "books": [{"rel_path": ")" + escape +
               R"(", "size": 4, "mtime_utc": 0, "format": "pdf", "sent_at": "", "blake3": ")" +
               core::hex(core::blake3("text")) + R"("}]})");
  disk.lay("b.pdf");
  // The books folder and the sidecar of b.pdf both lead outside. Removing b.pdf must not follow
  // the link and delete what is behind it.
  for (const char* name : {"Books", "b.sdr"}) std::filesystem::create_symlink(outside.path, disk / name);
  open();
  EXPECT_EQ(titles(), Names{"b"});
  EXPECT_EQ(device_error([&] { send(request("text")); }), "io: a file exists where a folder is needed");
  EXPECT_EQ(device_error([&] { remove(escape); }), "io: unsafe device path");
  EXPECT_EQ(device_error([&] { remove("Books/a.pdf"); }), "io: refusing a symbolic link on the device");
  remove("b.pdf");
  // Removes the link and not its target. The book is then written anew: the copy claimed by the
  // forged list does not count as already present.
  std::filesystem::remove(disk / "Books");
  EXPECT_EQ(send(request("text")), (model::SentBook{dune, dune, false}));

  std::filesystem::remove_all(disk / ".morvenhale");
  // The state folder is written at each opening, so a link in its place has to stop the opening
  // itself.
  std::filesystem::create_symlink(outside.path, disk / ".morvenhale");
  EXPECT_EQ(device_error([&] { open(); }), "io: refusing a symbolic link on the device");
  EXPECT_EQ(outside.files(), before);
}

TEST_F(DiskReader, AReadOnlyVolumeIsListedAndNeverWritten) {
  disk.lay("a.pdf");
  disk.lay(".b.kvzpart-01234567");
  // The mount says writable; that the volume is read-only shows when the first file is to be
  // created.
  hook = [](FileStep step, std::string_view) { return step == FileStep::create ? EROFS : 0; };
  EXPECT_EQ(open().capabilities().mode.kind, model::DeviceMode::read_only);
  EXPECT_EQ(titles(), Names{"a"});
  EXPECT_EQ(device_error([&] { send(request("text")); }), "not allowed in mode ReadOnly");
  EXPECT_EQ(device_error([&] { remove("a.pdf"); }), "not allowed in mode ReadOnly");
  // The book and the old part file. Nothing was cleaned up and no state folder was made.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(disk.path), {}), 2);
}

TEST_F(DiskReader, BooksCanBeRemovedFromAFullReader) {
  disk.lay("a.pdf");
  const std::string id = open().info().stable_id;
  // The state file cannot be rewritten on a full disk, but the one already there is still read, so
  // the id stays the same.
  hook = [](FileStep step, std::string_view) { return step == FileStep::create ? ENOSPC : 0; };
  EXPECT_EQ(open().info().stable_id, id);
  EXPECT_EQ(device_error([&] { send(request("text")); }), "not enough free space");
  remove("a.pdf");
  EXPECT_EQ(disk.files(), Files());
}

TEST_F(DiskReader, OnlyTheMainStorageMustTakeItsStateFile) {
  const Disk card;
  // A file stands where the state folder should be. On a card this is tolerated.
  card.lay(".morvenhale");
  opening.volumes.push_back({.node = "sdc1", .mount_path = card.path});
  EXPECT_EQ(open().info().volumes.at(StorageId::card_a), "sdc1");
  // Without its mount path the first volume drops out, the card becomes the main storage, and the
  // same file is now an error.
  opening.volumes[0].mount_path.reset();
  EXPECT_EQ(device_error([&] { open(); }), "io: File exists (os error 17)");
  opening.volumes.pop_back();
  EXPECT_EQ(device_error([&] { open(); }), "no such storage: Main");
}

TEST_F(DiskReader, ItIsEjectedOnlyOnceItIsUnmounted) {
  open();
  // The unmounting failed, so the device must go on working as before.
  EXPECT_THROW(device->eject([] { throw DeviceError::busy("in use"); }, {}), DeviceError);
  EXPECT_EQ(titles(), Names());
  device->eject([] {}, {});
  EXPECT_EQ(device_error([&] { titles(); }), "device disconnected");
  // Still answered after the ejection, unlike a listing.
  EXPECT_TRUE(device->storages({}).at(0).free_bytes);
}

// The chosen step gives an error, or it and all later ones find no device, or a stop is requested
// while the step goes on, or it hangs until the sender has given up.
enum class Mishap { fails, pulled, cancelled, stalls };

// A replacement is broken off at each of its steps in turn, in four ways. The reader must never be
// left with half a book, and the next opening has to clean up whatever remains.
TEST(Placing, AfterAMishapAtAnyStepTheOldFileOrTheWholeNewOneIsThere) {
  // One byte more than a chunk, so the writing takes more than one step and can be hit in between.
  const std::string old_text = "old", new_text = core::random_bytes(BookSource::chunk_size + 1);
  const auto try_each_step = [&](Mishap mishap) {
    for (int at = 0;; ++at) {
      SCOPED_TRACE(testing::Message() << "mishap " << static_cast<int>(mishap) << " at step " << at);
      Reader reader;
      reader.open();
      reader.send(request(old_text, "id"));

      int steps = 0;
      std::stop_source stop;
      std::latch given_up(1);
      reader.hook = [&](FileStep, std::string_view) {
        // Steps before the chosen one pass. Later ones pass too, unless the cable was pulled,
        // after which nothing works any more.
        if (steps++ != at) return mishap == Mishap::pulled && steps > at ? ENODEV : 0;
        if (mishap == Mishap::cancelled) stop.request_stop();
        // The clock jumps first, so the sender times out while this thread is still held.
        if (mishap == Mishap::stalls) reader.clock.advance(30s), given_up.wait();
        return mishap == Mishap::fails ? EIO : mishap == Mishap::pulled ? ENODEV : 0;
      };
      const std::string error =
          error_of<std::exception>([&] { reader.device->send_book(request(new_text, "id"), {}, stop.get_token()); });
      // Lets a stuck thread go on. It must come before the wait for recovery, which would
      // otherwise never end.
      given_up.count_down();
      reader.await_recovery();

      const std::string text = reader.disk.bytes(dune);
      // An error together with the new text is allowed, since the mishap may come after the new
      // file is in place. Success with the old text is not.
      EXPECT_TRUE(text == new_text || (text == old_text && error != "no error")) << error;
      // A cancelled send has to mean that nothing was changed.
      EXPECT_TRUE(error != "cancelled" || text == old_text);
      EXPECT_TRUE(mishap != Mishap::stalls || steps <= at || error == "io: timeout") << error;
      // Part files are cleared away at once, except when the cable was pulled; then the next
      // opening does it.
      EXPECT_TRUE(mishap == Mishap::pulled || reader.disk.files().size() == 1);

      reader.hook = {};
      const auto listed = reader.open().list_books({}, {}, {});
      EXPECT_EQ(reader.disk.files().size(), 1u);
      EXPECT_EQ(listed.at(0).library_book_id, "id");
      reader.send(request(new_text, "id"));
      EXPECT_TRUE(reader.disk.files() == (Files{{dune, new_text}}));
      VolumeFiles files(reader.disk.path);
      // Sending again must not leave a second note for the same file.
      EXPECT_EQ(BooksCache::load(files).books.size(), 1u);
      // The chosen step was not reached, so this run had no mishap and all steps have been tried.
      if (steps <= at) break;
    }
  };
  // Declared last, so its threads are joined before the texts they refer to go away. Each attempt
  // has a Reader of its own and shares no state.
  std::vector<std::jthread> side_by_side;  // most of the time goes to waiting for the disk
  for (const Mishap mishap : {Mishap::fails, Mishap::pulled, Mishap::cancelled, Mishap::stalls})
    side_by_side.emplace_back(try_each_step, mishap);
}

TEST_F(DiskReader, ABookWhoseUpdateWasCutOffStaysOursThoughItCannotBeReadAtOnce) {
  open();
  send(request("old", "id"));
  // The new text is complete in its part file, and only the step that would put it in place of the
  // old one fails.
  hook = [](FileStep step, std::string_view path) { return step == FileStep::rename && path == dune ? EIO : 0; };
  EXPECT_EQ(device_error([&] { send(request("new", "id")); }), "io: Input/output error (os error 5)");
  // With the file unreadable, this opening cannot tell whether it holds the old or the new text.
  // It has to keep the note, so that the opening after it can still find the id.
  hook = [](FileStep step, std::string_view path) { return step == FileStep::read && path == dune ? EIO : 0; };
  open();
  hook = {};
  EXPECT_EQ(open().list_books({}, {}, {}).at(0).library_book_id, "id");
}

TEST_F(DiskReader, ManySentBooksAreNotedInAFewWritesAndKnownWhereverTheCableIsPulled) {
  open();
  constexpr int count = 200;
  int writes = 0;
  hook = [&](FileStep step, std::string_view path) {
    // Counts the renames that put a new book list in place. The comma makes the result 0, so the
    // step goes on.
    return writes += step == FileStep::rename && path == ".morvenhale/books.json", 0;
  };
  const auto book = [](int number) {
    const std::string name = std::to_string(number);
    return request("text " + name, "id " + name, "Title " + name);
  };
  // Opens a new device without settling the old one, and counts the books whose id it still knows.
  const auto known = [&] {
    const auto books = open().list_books({}, {}, {});
    return std::ranges::count_if(books, [](const auto& one) { return one.library_book_id.has_value(); });
  };
  for (int sent = 1; sent < count; ++sent) {
    send(book(sent));
    if (sent == 40 || sent == count - 1) { EXPECT_EQ(known(), sent); }  // nothing has settled
  }
  // 199 sends and fewer than 100 lists written: the list is not rewritten for each book.
  EXPECT_LT(writes, count / 2);

  send(book(count));
  // Brings the notes still held back onto the reader. With the cache cleared, its own files are
  // all that is left to know the ids from.
  device->settle({});
  listings.entries.clear();  // another computer
  EXPECT_EQ(known(), count);
}

TEST_F(DiskReader, AFailedBookListDoesNotFailTheSend) {
  open();
  // Set after the opening, which needs these files. The book itself is in place by the time its
  // note fails.
  hook = [](FileStep, std::string_view path) { return path.starts_with(".morvenhale") ? EIO : 0; };
  EXPECT_EQ(send(request("text")).path, dune);
}

TEST_F(DiskReader, OnlyTimeWithoutProgressCounts) {
  open();
  // One second short of the 30 that count as a stall elsewhere in this file. The sum over all
  // steps is far longer, so each finished step has to start the time anew.
  hook = [&](FileStep, std::string_view) { return clock.advance(29s), 0; };
  EXPECT_EQ(send(request("text")).path, dune);
}

TEST_F(DiskReader, AStalledReaderRefusesWorkUntilItsThreadReturnsAndItsBookNeverAppears) {
  open();
  std::latch released(1);
  hook = [&](FileStep step, std::string_view path) {
    // Holds the thread in the middle of writing the book, past the time limit.
    if (step == FileStep::write && path.starts_with("Books/")) clock.advance(30s), released.wait();
    return 0;
  };
  int reports = 0;
  EXPECT_EQ(device_error([&] { device->send_book(request("text"), [&](auto...) { ++reports; }, {}); }), "io: timeout");
  // Refused at once, since the stuck thread may still be at work on the volume.
  EXPECT_EQ(device_error([&] { titles(); }), "io: the device stopped responding; unplug it and reconnect");
  released.count_down();
  await_recovery();
  // The thread went on after its release but reported nothing more to the caller, who had long
  // been answered.
  EXPECT_EQ(reports, 1);
  EXPECT_EQ(titles(), Names());
}

TEST_F(DiskReader, AWriteBackGetsLongerAndNamesItself) {
  struct Slow final : Engine {
    Slow(const VolumeOpening& opening, Stall& stall, const core::Stop& stop) : Engine(opening, {}, stall, stop) {}
    model::Capabilities capabilities() const override { return {}; }
    model::SentBook send_book(SendRequest, const Report&, const core::Stop&) override { return {}; }
    void flush(const core::Stop& stop) override {
      // While this object lives, the stall limit is longer and the given text becomes the reason
      // that is shown.
      const Stall::Patience patience(stall_, "stuck in its database");
      Engine::flush(stop);
    }
  };
  device = open_volumes<Slow>(opening, {});
  std::latch released(1);
  // Waits until someone is really waiting for 120 s before it moves the clock, which proves that
  // the longer limit was in force and not the usual one.
  hook = [&](FileStep, std::string_view) { return clock.await_waiter(120s), clock.advance(120s), released.wait(), 0; };
  EXPECT_EQ(device_error([&] { device->flush({}); }), "io: timeout");
  EXPECT_EQ(device->capabilities().mode.reason, "stuck in its database");
  // The thread is still held by the latch, so a destructor that joined it would hang here.
  device.reset();  // does not wait
  released.count_down();
  // The latch is local and the hook refers to it, so the threads must be done before this function
  // returns; the finish in ~Reader would come too late.
  workers.finish();
}

}  // namespace
}  // namespace devices
