// A Kindle in both of its forms.
#include <gtest/gtest.h>

#include "core/base/workers.h"
#include "core/formats/thumbnail.h"
#include "core/kindle/collections.h"
#include "core/kindle/mtp_device.h"
#include "core/kindle/thumbnails.h"
#include "core/kindle/volume.h"
#include "tests/core/devices/volume/disk.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/kfx_maker.h"
#include "tests/core/kindle/samples.h"
#include "tests/core/mtp/device.h"
#include "tests/support/clock.h"
#include "tests/support/listing_cache.h"

namespace kindle {
namespace {

using namespace kindle_test;
using model::BookFormat, model::DeviceBook;
using Names = std::set<std::string>;

// The thumbnail's name is made of the ASIN that request() gives its books and the type EBOK. The
// reader's own folder holds one copy, and the one under .morvenhale is what a lost cover is
// restored from. The path in dune has no extension, so that tests can add .azw3, .sdr or .apnx to
// it.
const std::string thumbnail = "thumbnail_B00ABCDEFG_EBOK_portrait.jpg", shown = "system/thumbnails/" + thumbnail,
                  kept = ".morvenhale/kindle-thumbnails/" + thumbnail, dune = "documents/Dune - Ann Lee";

// Lets one test run against a disk or a fake MTP device. Tests lay and look at files through
// lay(), drop() and files(), which pick the form, and speak to the code under test through reader.
// What lies on the device outlives reader, so a second open() stands for plugging the same Kindle
// in again.
class Kindle : public testing::Test {
 protected:
  // These two files make the folders for thumbnails and books exist before the first opening. Both
  // have "/other" in their paths, by which names() leaves them out.
  explicit Kindle(bool over_mtp) : over_mtp(over_mtp) {
    lay("system/thumbnails/other.jpg");
    lay("documents/Other.sdr/other");
  }

  void lay(const std::string& path, const std::string& bytes = "x") {
    if (!over_mtp) return disk.lay(path, bytes);
    // MTP knows objects by handle, not by name, so adding a path twice could leave two objects
    // there. Dropping the old one first makes lay() replace a file, as it does on the disk.
    drop(path);
    usb.add(path, bytes);
  }
  // Clears the path in both forms without asking which is in use: handle_of() gives 0 for a path
  // that is not there, and filesystem::remove() just returns false for one.
  void drop(const std::string& path) {
    usb.objects.erase(usb.handle_of(path));
    std::filesystem::remove(disk / path);
  }
  Disk::Files files() const { return over_mtp ? usb.files() : disk.files(); }
  // JSON files are left out too, so the indexes under .morvenhale do not show up here; tests that
  // care about them look into files(). A file laid by a test under a path with "/other" in it
  // would go unnoticed.
  Names names() const {  // of what the fixture did not bring
    Names all;
    for (const auto& [name, bytes] : files())
      if (!name.contains("/other") && !name.ends_with(".json")) all.insert(name);
    return all;
  }

  // Product id and serial number matter on the disk alone, where they tell the models apart; the
  // MTP client gets fixed ids. Calling it again gives a new reader over the same files, clock and
  // listing cache.
  void open(std::uint16_t product_id = 0x0324, const std::string& serial = "G090G105") {
    // The old reader goes before the new one is made, so two are not at work on the same files at
    // once, and none is left over if the opening throws.
    reader.reset();
    const auto& profiles = devices::ProfileTable::builtin();
    const devices::OpenContext context{.workers = workers, .clock = clock, .listing_cache = &listings};
    if (over_mtp) {
      reader = open_mtp(std::make_unique<mtp::Client>(usb.plug(), 0x1949, 0x9981, usb.clock, core::Stop{}),
                        {.profile = *profiles.find("kindle-mtp"), .context = context}, {});
      return;
    }
    devices::VolumeOpening opening{.volumes = {{}}, .profile = *profiles.find("kindle-msc"), .context = context};
    opening.usb.product_id = product_id;
    opening.usb.serial = serial;
    opening.volumes[0].mount_path = disk.path;
    opening.volumes[0].writable = true;
    // Runs at the file steps of the volume, where 0 lets a step go on and EIO makes it fail. It
    // reads the members of the fixture when it is called, so a test can set failing, last_removed
    // or time_of_file after the opening too.
    opening.on_file_step = [this](devices::FileStep step, std::string_view path) {
      // A rename stands for one file written, so this is where the time for it passes.
      if (step == devices::FileStep::rename) clock.advance(time_of_file);
      // Once the named file is gone, the steps after it fail, as if the cable had been pulled
      // right after that removal.
      const bool is_cut = !last_removed.empty() && !std::filesystem::exists(disk / last_removed);
      return is_cut || (!failing.empty() && path.contains(failing)) ? EIO : 0;
    };
    reader = open_volume(opening, {});
  }

  // The bytes are an AZW3 file whatever format says, so a test that sends a PDF checks naming and
  // acceptance, not content. The ASIN is the one in the thumbnail's name, which is why two books
  // from here share one cover unless a test changes that.
  static devices::SendRequest request(const std::string& title, BookFormat format = BookFormat::azw3) {
    const std::string bytes = azw3(title);
    return {.format = format,
            .metadata = {.title = title,
                         .authors = {{"Ann Lee"}},
                         .identifiers = {{{model::IdentifierScheme::asin}, "B00ABCDEFG"}}},
            .source = devices::bytes_source(bytes),
            .blake3 = core::blake3(bytes),
            .cover = plain_png(500, 700, 0, "\x80")};
  }
  std::string send(devices::SendRequest book) { return reader->send_book(std::move(book), {}, {}).path; }
  // Lists the books anew at each call, so it sees what a test has just changed. It throws for a
  // path that is not listed, which lets tests check with EXPECT_THROW that a file is no book.
  DeviceBook listed(const std::string& path) {
    for (const DeviceBook& book : reader->list_books({}, {}, {}))
      if (book.path == path) return book;
    throw std::runtime_error(path + " is not listed");
  }
  model::RawProgress progress(const std::string& path) { return reader->reading_progress(listed(path), {}).value(); }

  const bool over_mtp;
  Disk disk;
  mtp_test::Device usb;
  std::string failing;                  // on the disk: steps on paths with this in them
  std::string last_removed;             // on the disk: every step fails once this is gone
  std::chrono::seconds time_of_file{};  // on the disk: that writing one takes
  // Belongs to the fixture and not to the reader, so what one opening learned about the books is
  // there for the next.
  support::MemoryListingCache listings;
  support::ManualClock clock;
  core::Workers workers;
  // Declared last, so that it is destroyed first: it was opened with a pointer to listings and
  // with the workers and the clock above.
  std::unique_ptr<devices::Device> reader;
};

struct KindleDisk : Kindle {
  KindleDisk() : Kindle(false) {}
};
struct KindleMtp : Kindle {
  KindleMtp() : Kindle(true) {}
};
// Takes WithParamInterface and not TestWithParam, because testing::Test already comes in through
// Kindle and must be there once. GoogleTest sets the parameter before it builds the fixture, so
// GetParam() can be used in the constructor.
struct EitherKindle : testing::WithParamInterface<bool>, Kindle {
  EitherKindle() : Kindle(GetParam()) {}
};
// The empty prefix leaves the suite's name as it is, and the parameter becomes a readable ending,
// such as EitherKindle.ADroppedOrReplacedCoverComesBack/Mtp.
INSTANTIATE_TEST_SUITE_P(, EitherKindle, testing::Bool(), [](const auto& form) { return form.param ? "Mtp" : "Disk"; });

TEST_P(EitherKindle, ABookComesAndGoesWithItsPagesAndItsCover) {
  open();
  const std::string pages = dune + ".sdr/Dune - Ann Lee.apnx";
  EXPECT_EQ(send(request("Dune")), dune + ".azw3");
  EXPECT_EQ(names(), (Names{dune + ".azw3", pages, shown, kept}));
  EXPECT_EQ(formats::mobi::read(files()[dune + ".azw3"]).asin, "B00ABCDEFG");
  // The index holds the BLAKE3 of the pages file as it lies on the device, so the hash is taken
  // from the file and not from what was sent.
  EXPECT_TRUE(files()[".morvenhale/apnx.json"].contains(core::hex(core::blake3(files()[pages]))));
  // The cover of 500 by 700 is scaled to a height of 500, and 500 * 500 / 700 = 357.1 gives a
  // width of 357.
  const auto size = formats::thumbnail::dimensions(files()[shown]);
  EXPECT_EQ(std::pair(size.value().width, size->height), std::pair(357u, 500u));

  const DeviceBook book = listed(dune + ".azw3");
  EXPECT_EQ(book.metadata.title + "/" + book.metadata.authors.at(0).name, "Dune/Ann Lee");
  EXPECT_EQ(devices::read_all(*reader->read_book(book, {}), {}), files()[book.path]);

  reader->delete_book(book, {});
  EXPECT_EQ(names(), Names{});
  // The index file itself stays after the last book and just loses its entry. names() would not
  // show it, so it is read here.
  EXPECT_EQ(files()[".morvenhale/apnx.json"], "{\n  \"files\": {}\n}");
  EXPECT_EQ(device_error([&] { send(request("Dune", BookFormat::kfx)); }), "format Kfx not accepted by this device");
}

TEST_P(EitherKindle, TheIndexOfPagesIsNotWrittenWithEachOfManyBooksAndWholeInTheEnd) {
  open();
  constexpr int count = 60;
  Names versions;
  const auto index = [&] { return files()[".morvenhale/apnx.json"]; };
  for (int book = 0; book < count; ++book) {
    send(request("Book " + std::to_string(book)));
    // Each book adds an entry, so an index written after each of the 60 sends would give 60
    // different texts. Fewer than 50 shows that some sends left the writing for later.
    versions.insert(index());
  }
  EXPECT_LT(versions.size(), count - 10u);
  // Entries that were held back must be written by now, so after this call the index has to name
  // the pages of all 60 books.
  reader->settle({});
  for (int book = 0; book < count; ++book)
    EXPECT_TRUE(index().contains("/Book " + std::to_string(book) + " - Ann Lee.apnx"));
}

TEST_P(EitherKindle, PagesOfASendThatWasCutOffAreKnownAfterTheNext) {
  for (int time = 0; time < 2; ++time) {
    // In the second round the pages of the first still lie there but no index knows them, as after
    // a send that was cut off between the two. The new send must enter them again and not take
    // them for someone else's.
    if (time) drop(".morvenhale/apnx.json");
    open();
    reader->list_books({}, {}, {});
    devices::SendRequest book = request("Dune");
    book.library_book_id = "0192f0c1-0000-7000-8000-00000000000a";
    // Without an ASIN the book goes by its library id, which is the same in both rounds, so both
    // sends concern the same book under the same path.
    book.metadata.identifiers.clear();
    EXPECT_EQ(send(std::move(book)), dune + ".azw3");
    reader->settle({});
  }
  const std::string pages = files()[dune + ".sdr/Dune - Ann Lee.apnx"];
  EXPECT_TRUE(files()[".morvenhale/apnx.json"].contains(core::hex(core::blake3(pages))));
}

TEST_P(EitherKindle, ABookArrivesUnderTheNamesThatTheLibraryHasForIt) {
  open();
  devices::SendRequest book = request("In the file");
  // The file says "In the file" and Ann Lee; the request says otherwise. What is listed afterwards
  // must be the request's title and both authors, in their order.
  book.metadata = {.title = "Corrected", .authors = {{"One"}, {"Two"}}};
  book.library_book_id = "0192f0c1-0000-7000-8000-00000000000a";
  const DeviceBook there = listed(send(book));
  EXPECT_EQ(there.metadata.title, "Corrected");
  EXPECT_EQ(there.metadata.authors, book.metadata.authors);
  if (over_mtp) { EXPECT_EQ(there.library_book_id, book.library_book_id); }
}

TEST_P(EitherKindle, ARemovalThatWasCutOffIsFinishedAtTheNextOpening) {
  open();
  send(request("Dune"));
  const DeviceBook book = listed(dune + ".azw3");
  // Two ways to the same break: on the disk, steps fail once the book's file is gone, and over MTP
  // the refusal below starts when the book has no handle any more.
  last_removed = book.path;
  usb.refusal = [&](mtp::Operation) { return usb.handle_of(book.path) ? 0 : 0x2002; };
  devices::attempt([&] { reader->delete_book(book, {}); });
  last_removed.clear();
  usb.refusal = {};
  // The state in between: the book is gone and its cover still there. Without this check the test
  // could pass though nothing had been cut off.
  EXPECT_TRUE(names().contains(shown) && !names().contains(book.path));
  open();
  EXPECT_EQ(names(), Names{});
  // The note about the removal must go once the work is done. It is a JSON file, which names()
  // leaves out, so it is asked for by itself.
  EXPECT_FALSE(files().contains(".morvenhale/removal.json"));
}

TEST_P(EitherKindle, WhatAnotherBookUsesOrAnotherProgramWroteStays) {
  // Pages that lie where the ones for "Dune 2" would go, but with content that is in no index. The
  // send must leave them as they are.
  const std::string foreign = "documents/Dune 2 - Ann Lee.sdr/Dune 2 - Ann Lee.apnx";
  lay(foreign, "theirs");
  // But for its case this has the same name as the book sent below, so the two share one .sdr
  // folder. That is why the pages and their entry in the index stay when the AZW3 is deleted.
  lay("documents/DUNE - Ann Lee.pdf");
  open();
  send(request("Dune"));
  send(request("Dune 2"));
  EXPECT_EQ(files()[foreign], "theirs");

  const std::string index = files()[".morvenhale/apnx.json"];
  reader->delete_book(listed(dune + ".azw3"), {});
  EXPECT_TRUE(names().contains(dune + ".sdr/Dune - Ann Lee.apnx"));
  EXPECT_EQ(files()[".morvenhale/apnx.json"], index);
}

TEST_P(EitherKindle, ABookArrivesThoughItsCompanionsFail) {
  lay(dune + ".sdr");  // a file, where the folder should be
  open();
  devices::SendRequest book = request("Dune");
  book.cover = "no picture";
  send(book);
  // This one has a good picture, yet no thumbnail is expected: its bytes cannot be read as a book.
  // It arrives with its content unchanged and without companions.
  book = request("Odd", BookFormat::mobi);
  book.source = devices::bytes_source("no book");
  send(book);
  EXPECT_EQ(files()["documents/Odd - Ann Lee.mobi"], "no book");
  EXPECT_EQ(names(), (Names{dune + ".azw3", dune + ".sdr", "documents/Odd - Ann Lee.mobi"}));
}

TEST_P(EitherKindle, ADroppedOrReplacedCoverComesBack) {
  open();
  send(request("Dune"));
  const std::string picture = files()[shown];
  // With the cover in place there is nothing to do, and the count of 0 shows that maintain() does
  // not write it again for nothing.
  EXPECT_EQ(reader->maintain({}, {}).at(0).count, 0);
  drop(shown);
  EXPECT_EQ(reader->maintain({}, {}),
            (std::vector<model::MaintenanceReport>{{"kindle.restore_covers", "restored 1 covers", 1}}));
  EXPECT_EQ(files()[shown], picture);

  // Here the cover is not missing but replaced by other bytes, so looking whether a file is there
  // would not be enough.
  lay(shown, "no image available");
  open();
  EXPECT_EQ(reader->maintain({}, {}).at(0).count, over_mtp ? 1 : 0);  // a disk has it back at the opening
  EXPECT_EQ(files()[shown], picture);
}

TEST_P(EitherKindle, StoreBooksAreKnownByWhatLiesBesideThem) {
  // The name alone carries title and ASIN, since the content is no readable book. For x.kfx the
  // title comes from the metadata file in the .sdr folder beside it.
  const std::string tagged = "My Book-asin_B00ABCDEFG-type_EBOK-v_1";
  lay("documents/" + tagged + ".azw", "protected");
  lay("documents/x.kfx");
  lay("documents/x.sdr/assets/metadata.kfx", kfx_file({list(fact("title", "Beside"))}));
  open();
  EXPECT_EQ(listed("documents/" + tagged + ".azw").metadata.title, "My Book");
  EXPECT_EQ(listed("documents/x.kfx").metadata.title, "Beside");
}

TEST_P(EitherKindle, TextsThatBelongToTheKindleItselfAreNoBooks) {
  lay("fonts/readme.txt");
  lay("documents/Readme.txt");
  open();
  EXPECT_NO_THROW(listed("documents/Readme.txt"));
  EXPECT_THROW(listed("fonts/readme.txt"), std::runtime_error);
}

TEST_P(EitherKindle, TellsHowFarABookWasReadAndWhatWasMarked) {
  // The four books cover four cases: A has its places spread over two sidecars, B counts in pages,
  // C has no sidecar and so was not opened, and D has a sidecar of the .mbs kind.
  lay("documents/A.azw3", azw3("A", {{113, "B000000001"}}, std::string(900, 'a')));
  lay("documents/A.sdr/A.azw3r",
      sidecar(2, object("fpr", utf("x:450") + whole(1'700'000'000'000)) + object("erl", utf("880"))));
  lay("documents/A.sdr/A.azw3f", sidecar(2, object("lpr", utf("300")) + object("timer.model", real(0.25))));
  lay("documents/B.pdf");
  lay("documents/B.sdr/B.pds", sidecar(2, object("lpr", utf("12 0 0")) + object("erl", utf("40"))));
  lay("documents/C.mobi");
  lay("documents/D.mobi");
  lay("documents/D.sdr/D.mbs", sidecar(1, object("lpr", "\7\2" + utf("7:6:1:REFUQQ") + whole(1'700'000'000'000))));
  lay("documents/My Clippings.txt", "A (Ann Lee)\n- Your Highlight at location 3-4\n\nWords\n==========\n");
  open();

  model::RawProgress read = progress("documents/A.azw3");
  // The time of the sidecar file depends on when the test ran, so it is taken out before the whole
  // value is compared.
  read.file_time.reset();
  // The last place comes from the .azw3f file, the furthest from the .azw3r file, whose
  // 1,700,000,000,000 milliseconds are 2023-11-14T22:13:20Z. The fraction is the stored 0.25 and
  // not 300 / 900, and the length of 900 is that of the text without its styles.
  EXPECT_EQ(read, (model::RawProgress{.device_key = listed("documents/A.azw3").device_key,
                                      .last = {{300, "300"}},
                                      .furthest = {{450, "x:450", "2023-11-14T22:13:20Z"}},
                                      .unit = model::PositionUnit::text_offset,
                                      .length = 900,
                                      .end = 880,
                                      .fraction = 0.25,
                                      .identity = "B000000001",
                                      .opened = true}));
  read = progress("documents/B.pdf");
  EXPECT_EQ(read.last.value().value, 12);
  // The sidecar has an erl of 40, but for a PDF no end is given.
  EXPECT_FALSE(read.end);
  read = progress("documents/C.mobi");
  EXPECT_FALSE(read.opened);
  EXPECT_EQ(read.unit, model::PositionUnit::location);
  EXPECT_EQ(progress("documents/D.mobi").last.value().value, 7);
  EXPECT_EQ(reader->annotations({}, {}).at(0).text, "Words");
}

TEST_P(EitherKindle, TheFileOfItsClippingsHasANameInTheLanguageOfItsMenus) {
  // The marked passage is 5000 bytes long and must come back whole, without the byte order mark
  // and line ends of the file around it.
  const std::string passage(5000, 'w');
  lay("documents/Meine Clippings.txt",
      "\uFEFFA (Ann Lee)\r\n- Ihre Markierung bei Position 3-4 | Hinzugefügt am\r\n\r\n" + passage +
          "\r\n==========\r\n");
  lay("documents/My Clippings.txt", "A (Ann Lee)\n- Your Highlight at location 9\n\nWords\n==========\n");
  // The second line looks much like that of a clipping, but this is a text of the user's and must
  // stay among the books.
  lay("documents/Party.txt", "To bring\n- a note on page 5 | salad\n");
  open();
  const auto marks = reader->annotations({}, {});
  ASSERT_EQ(marks.size(), 2u);
  EXPECT_EQ(marks[0].text, passage);
  EXPECT_EQ(marks[1].text, "Words");
  EXPECT_NO_THROW(listed("documents/Party.txt"));
  EXPECT_THROW(listed("documents/Meine Clippings.txt"), std::runtime_error);
}

TEST_P(EitherKindle, OfANoteThatWasChangedTheFileThatWasWrittenLastCounts) {
  const std::string now = "documents/Meine Clippings.txt", before = "documents/My Clippings.txt";
  lay(now, "\uFEFFA (Ann Lee)\n- Ihre Notiz bei Position 9 | Hinzugefügt am\n\nAsk Marit again.\n==========\n");
  lay(before, "\uFEFFA (Ann Lee)\n- Your Note at location 9 | Added on\n\nAsk Marit.\n==========\n");
  // The older file is laid second and its date then set back, so the order of laying cannot
  // decide. On the disk the date is set from that of the other file, which makes the gap a day
  // whatever the clock says.
  if (over_mtp)
    usb.objects[usb.handle_of(before)].date = "20231231T000000";
  else
    std::filesystem::last_write_time(disk / before,
                                     std::filesystem::last_write_time(disk / now) - std::chrono::days(1));
  open();
  const auto marks = reader->annotations({}, {});
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ(marks[0].note, "Ask Marit again.");
}

TEST_P(EitherKindle, ASidecarThatIsBeingWrittenLeavesTheLastPlace) {
  const std::string book = "documents/Οδός.azw", folder = "documents/Οδός.sdr/Οδός";
  // Sidecars can have 32 hexadecimal digits after the book's name. Two such sets lie here, and the
  // one with both files counts: the fraction is its 0.5 and not the 0.9 of the other, though that
  // was laid later.
  const std::string hashed = folder + std::string(32, 'A'), other = folder + std::string(32, 'b');
  lay(book);
  lay(hashed + ".azw3r", read_up_to("1"));
  lay(hashed + ".azw3f", sidecar(1, object("book.info.store", real(0.5))));
  lay(other + ".azw3f", sidecar(1, object("book.info.store", real(0.9))));
  open();
  EXPECT_EQ(progress(book).fraction, 0.5);

  lay(folder + ".mbp1", read_up_to("22"));  // a plain name wins
  EXPECT_EQ(progress(book).last.value().value, 22);
  // A sidecar that cannot be parsed is taken for one half written: the 22 read before stays and is
  // marked as stale. The readable place of 1 in the hashed file is not used instead.
  lay(folder + ".mbp1", "half");
  EXPECT_EQ(progress(book).last.value().value, 22);
  EXPECT_TRUE(progress(book).stale);

  // The place that was kept lived in the old reader alone. After a new opening the book still
  // counts as opened, but has no last place.
  open();
  EXPECT_TRUE(progress(book).opened);
  EXPECT_FALSE(progress(book).last);
}

TEST_F(KindleDisk, OlderOnesGetOnlyWhatTheyKnow) {
  const std::string book = dune + ".mobi", beside = dune + ".apnx";
  // Product id and serial decide together: 0x0002 stands for readers with and without page
  // numbers, and just the serial tells B002 from B008. Pages lie directly beside the book here and
  // not in an .sdr folder. The cases share one disk, so each must leave it empty for the next.
  const std::tuple<int, const char*, Names> cases[] = {
      {0x0001, "B001", {book}},
      {0x0003, "B004", {book, beside}},
      {0x0002, "B002", {book, shown, kept}},
      {0x0002, "B008", {book, beside, shown, kept}},
  };
  for (const auto& [product, serial, expected] : cases) {
    open(product, serial);
    send(request("Dune", BookFormat::mobi));
    EXPECT_EQ(names(), expected) << serial;
    EXPECT_EQ(reader->capabilities().read_progress, product == 2);
    reader->delete_book(listed(book), {});
    EXPECT_EQ(names(), Names{}) << serial;
  }
  // The reader is still that of the last case, with the serial B008.
  EXPECT_EQ(reader->info().display_name, "Kindle 3");
  EXPECT_EQ(device_error([&] { open(0x0005); }), "operation not supported by this device");
}

TEST_F(KindleDisk, ARemovalSucceedsThoughItsIndexCannotBeWritten) {
  open();
  send(request("Dune"));
  const DeviceBook book = listed(dune + ".azw3");
  // Set after the send, so that book, pages and cover arrive as usual and the failure meets the
  // removal alone.
  failing = "kvzpart";
  reader->delete_book(book, {});
  EXPECT_EQ(names(), Names{});
}

TEST_F(KindleDisk, AnOpeningRestoresCoversForHalfAMinuteAtMost) {
  for (const char* name : {"a", "b", "c", "d", "e"}) lay(".morvenhale/kindle-thumbnails/" + std::string(name));
  const auto restored = [this] {
    return std::ranges::count_if(names(), [](const std::string& name) { return name.starts_with("system/"); });
  };
  // Each cover takes 20 seconds. After the first, 20 of the 30 are used and another is begun;
  // after the second it is 40, so the opening stops at 2. maintain() has no such limit and writes
  // the other 3, though that takes a minute.
  time_of_file = std::chrono::seconds(20);
  open();
  EXPECT_EQ(restored(), 2);
  EXPECT_EQ(reader->maintain({}, {}).at(0).count, 3);
  EXPECT_EQ(restored(), 5);
}

TEST_F(KindleDisk, AThumbnailOfTwoCopiesGoesWithTheSecond) {
  open();
  for (devices::SendRequest copy : {request("Dune"), request("Arrakis", BookFormat::mobi)}) {
    // Both have the same ASIN and library id, so they share one thumbnail; title and format
    // differ, which gives them separate files.
    copy.library_book_id = "dune";
    send(std::move(copy));
  }
  reader->delete_book(listed("documents/Arrakis - Ann Lee.mobi"), {});
  EXPECT_TRUE(names().contains(shown) && names().contains(kept));
  reader->delete_book(listed(dune + ".azw3"), {});
  EXPECT_EQ(names(), Names{});
}

TEST_F(KindleDisk, ItsCollectionsAreReadAndNeverWritten) {
  lay("documents/a.azw3", azw3("A", {{113, "B000000001"}}));
  // The item names its book by ASIN and type, so it is found through the EXTH record 113 of the
  // book above. The language after the @ is not part of the collection's name.
  lay("system/collections.json", R"({"Novels@en-US": {"items": ["#B000000001^EBOK"]}})");
  open();
  EXPECT_EQ(reader->collections({}), (std::vector<model::DeviceCollection>{{"Novels", {"documents/a.azw3"}}}));
  EXPECT_EQ(device_error([&] { reader->apply_collection({}, {}); }), "operation not supported by this device");
}

TEST_F(KindleMtp, ATakenNameGetsANumber) {
  // The folder is there in another spelling, which the paths of sent books must take over.
  usb.objects[usb.handle_of("documents")].name = "Documents";
  lay("Documents/DUNE - ann lee.PDF");
  open();
  EXPECT_EQ(send(request("Dune", BookFormat::pdf)), "Documents/Dune - Ann Lee (2).pdf");
  // The name without a number and the one with 2 are taken by now. With 3 to 99 laid as well, no
  // number below 100 is left, and the send must fail rather than overwrite.
  for (int number = 3; number < 100; ++number) lay("Documents/Dune - Ann Lee (" + std::to_string(number) + ").pdf");
  EXPECT_EQ(device_error([&] { send(request("Dune", BookFormat::pdf)); }),
            "io: no free file name for this book on the device");
}

TEST_F(KindleMtp, AReplacedBookKeepsItsNameAndItsPlace) {
  lay("documents/old.azw3", azw3("Old"));
  lay("documents/old.sdr/old.azw3r", read_up_to("5"));
  lay("documents/locked.azw3", palm_file({MobiHeader{.version = 8, .encryption = 2}.record()}));
  lay("documents/x.kfx");
  open();
  const auto replace = [&](const std::string& path, BookFormat format) {
    // The file's own title differs from the one in the request, so the test can tell which of them
    // is listed. The spaces around the latter must be gone afterwards.
    devices::SendRequest book = request("In the file", format);
    book.metadata.title = " Edited ";
    book.metadata.authors = {{"One"}, {"Two"}};
    reader->replace_book(listed(path), book, {}, {});
  };
  replace("documents/old.azw3", BookFormat::azw3);
  const model::BookMetadata now = listed("documents/old.azw3").metadata;
  EXPECT_EQ(now.title, "Edited");
  EXPECT_EQ(now.authors, (std::vector<model::Author>{{"One"}, {"Two"}}));
  // The sidecar is found through the name of the book, so the reading place survives because the
  // replacement keeps the old name.
  EXPECT_EQ(progress("documents/old.azw3").last.value().value, 5);

  EXPECT_EQ(device_error([&] { replace("documents/old.azw3", BookFormat::mobi); }),
            "format Mobi not accepted by this device");
  EXPECT_EQ(device_error([&] { replace("documents/locked.azw3", BookFormat::azw3); }),
            "operation not supported by this device");
  EXPECT_EQ(device_error([&] { replace("documents/x.kfx", BookFormat::kfx); }),
            "operation not supported by this device");
}

TEST_F(KindleMtp, AThumbnailOfTwoBooksGoesWithTheSecond) {
  // A record that another program keeps: it is named after the SHA-1 of the book's path in lower
  // case and holds the name of the thumbnail. It belongs to one path, so it goes with the first
  // book while the shared cover stays.
  const std::string record = "amazon-cover-bug/" + collections::sha1_hex("documents/dune - ann lee.azw3");
  lay(record, thumbnail + "\n");
  open();
  send(request("Dune"));
  send(request("Twin"));
  reader->delete_book(listed(dune + ".azw3"), {});
  EXPECT_TRUE(names().contains(shown));
  EXPECT_FALSE(names().contains(record));

  reader->delete_book(listed("documents/Twin - Ann Lee.azw3"), {});
  // After the upkeep too, neither copy of the cover may be left or have come back.
  reader->maintain({}, {});
  EXPECT_EQ(names(), Names{});
}

TEST_F(KindleMtp, ABookOfAnotherProgramTakesItsCoverAndItsEmptiedFoldersAlong) {
  // Nothing was sent here, so no index leads to the cover. Its name has to come from the records
  // 113 and 501 in the book itself.
  lay("documents/A/B/x.azw3", azw3("X", {{113, "B00ABCDEFG"}, {501, "EBOK"}}));
  lay(shown);
  open();
  reader->delete_book(listed("documents/A/B/x.azw3"), {});
  EXPECT_EQ(names(), Names{});
  // files() knows no folders, so the emptied one is looked up by its handle.
  EXPECT_EQ(usb.handle_of("documents/A"), 0);
}

TEST_F(KindleMtp, AFolderIsNotEmptyForWhatNoListingShows) {
  lay("documents/A/x.pdf");
  // One object whose own name has a slash in it, so it cannot be told as a path. Deleting a folder
  // over MTP takes its content along, so the folder must count as full though the listing shows it
  // empty.
  usb.objects[usb.add("documents/A/y.pdf", "theirs")].name = "either/or.pdf";
  open();
  reader->delete_book(listed("documents/A/x.pdf"), {});
  EXPECT_EQ(names(), Names{"documents/A/either/or.pdf"});
}

TEST_F(KindleMtp, ALengthThatCouldNotBeReadIsAskedForAgain) {
  lay("documents/A.azw3", azw3("A", {}, std::string(70'000, 'a')));
  lay("documents/A.sdr/A.azw3r", read_up_to("5"));
  open();
  // A value other than 0 refuses the operation. Here that is just the reading of parts of a file,
  // so listing and sidecars can still be had.
  usb.refusal = [](mtp::Operation operation) { return operation == mtp::get_partial_object ? 0x2002 : 0; };
  EXPECT_FALSE(progress("documents/A.azw3").length);
  usb.refusal = {};
  // The missing length was not remembered as an answer. The header says 70,004, with the 4 bytes
  // of the styles; the length of the text alone is 70,000.
  EXPECT_EQ(progress("documents/A.azw3").length, 70'000);
}

TEST_F(KindleMtp, ABookIsReadOnceUnlessThatFailed) {
  lay("documents/name.azw3", azw3("Title", {{103, std::string(100'000, 'd')}}));
  lay("documents/My Clippings.txt");
  lay("elsewhere/b.pdf");
  open();
  usb.refusal = [](mtp::Operation operation) { return operation == mtp::get_partial_object ? 0x2002 : 0; };
  // With the book unreadable, the title falls back to the file's name. That must not be kept, or
  // the next listing would not show the real one.
  EXPECT_EQ(listed("documents/name.azw3").metadata.title, "name");
  usb.refusal = {};
  EXPECT_EQ(listed("documents/name.azw3").metadata.title, "Title");

  open();
  // Cleared after the opening, so the counts are those of the listing alone. It must take the
  // title from the cache that the earlier reader filled, without reading a byte of the book.
  usb.counts.clear();
  const auto books = reader->list_books({}, {}, {});
  // The clippings and the PDF outside the documents folder are no books, so one is left.
  ASSERT_EQ(books.size(), 1);
  EXPECT_EQ(books[0].metadata.title, "Title");
  EXPECT_EQ(usb.counts[mtp::get_partial_object] + usb.counts[mtp::get_object], 0);
}

TEST_F(KindleMtp, OneMoreBookCostsTheSameOnAFullReader) {
  open();
  // A first send pays for what is made just once, which would otherwise make the first measurement
  // dearer.
  send(request("First"));
  std::set<int> costs;
  for (const int books : {10, 300}) {
    for (int i = 0; i < books; ++i) usb.add("documents/" + std::to_string(books + i) + ".pdf", "x");
    // Lets the reader learn of the files added behind its back before counting starts, so that
    // only the send is measured. One size in the set means that 10 and 300 more books cost the
    // same.
    reader->list_books({}, {}, {});
    usb.transactions = 0;
    send(request("After " + std::to_string(books)));
    costs.insert(usb.transactions);
  }
  EXPECT_EQ(costs.size(), 1);
  EXPECT_LT(*costs.begin(), 100);
}

}  // namespace
}  // namespace kindle
