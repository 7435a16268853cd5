// What every kind of reader must do.
#include <gtest/gtest.h>

#include <random>

#include "core/base/files.h"
#include "core/base/workers.h"
#include "core/convert/azw3.h"
#include "core/features/devices/open_mounted.h"
#include "core/features/devices/open_mtp.h"
#include "local/readers/readers.h"
#include "tests/support/folder.h"
#include "tests/support/listing_cache.h"
#include "tests/support/seed.h"

namespace {

using devices::DeviceError;
using Kinds = std::vector<const char*>;
using Titles = std::multiset<std::string>;

// Plugs one kind of simulated reader, named by the test parameter, and opens it as the application
// would. The reader's memory is a folder that outlives each plugging, so what one connection wrote
// is there for the next. The device is declared last and so is destroyed before the workers, clock
// and listings that its context refers to.
class EveryReader : public testing::TestWithParam<const char*> {
 protected:
  ~EveryReader() override { workers.finish(); }

  void plug() {
    // The key is empty before the first plugging, and also when a test has pulled the cable itself
    // and taken the key away.
    if (!key.empty()) readers.unplug(key);
    key = readers.plug(kind, folder / "reader");
    open();
  }
  void open() {
    // The old device must be gone before the next is opened. Assigning over it would keep it alive
    // until the new one was complete.
    device.reset();
    core::make_private_folder(folder / "scratch");
    const devices::OpenContext context{workers, clock, {}, folder / "scratch", folder / "devices", nullptr, &listings};
    device = is_disk() ? features::open_mounted(readers.opening(key, context), {})
                       : features::open_mtp(readers, readers.mtp_opening(key, context), {});
  }
  // A kind without MTP extensions is one whose memory is mounted as volumes. This decides which of
  // the two opening functions is used.
  bool is_disk() const { return !kind.mtp_extensions; }
  // Its books cannot be read back, and go by the names of their files.
  bool is_android() const { return device->info().kind == model::DeviceKind::android_mtp; }
  // The device gets the unmounting as a callback and runs it as part of its own eject, so an error
  // of the backend passes through the device to the test.
  void eject() {
    device->eject([&] { readers.eject(readers.volumes_of(key), {}); }, {});
  }

  // The library id is made of title and author alone. Two requests that differ just in their text
  // therefore count as two versions of one book, which the scenario needs for replacing.
  devices::SendRequest request(const std::string& title, const std::string& text,
                               const std::string& author = "Ada Ek") {
    const bool is_kindle = device->info().vendor == model::Vendor::amazon;
    std::string bytes = local::sample::epub(title, author, {{"One", {text}}});
    // The conversion comes before the hash is taken, so that the hash belongs to the bytes that
    // are really sent.
    if (is_kindle) bytes = convert::to_azw3(bytes, [](float) {}, {}).bytes;
    return {.format = is_kindle ? model::BookFormat::azw3 : model::BookFormat::epub,
            .metadata = {title, {{author}}},
            .source = devices::bytes_source(bytes),
            .blake3 = core::blake3(bytes),
            .library_book_id = title + author};
  }
  model::SentBook send(devices::SendRequest request) { return device->send_book(std::move(request), {}, {}); }
  // A multiset keeps doubles, so a book listed twice makes the comparison fail. For Android
  // readers the title is the file name, and it is cut at the separator: "Late - Ada Ek" becomes
  // "Late".
  Titles titles() {
    Titles titles;
    for (const model::DeviceBook& book : device->list_books({}, {}, {}))
      titles.insert(book.metadata.title.substr(0, is_android() ? book.metadata.title.find(" - ") : std::string::npos));
    return titles;
  }
  // Turns the result of sending into the listed book with the same key, as reading, replacing and
  // deleting take the listed form. A book that is missing from the listing ends the test with its
  // key.
  model::DeviceBook listed(const model::SentBook& sent) {
    for (const model::DeviceBook& book : device->list_books({}, {}, {}))
      if (book.device_key == sent.device_key) return book;
    throw std::runtime_error("not listed: " + sent.device_key);
  }
  // Where the device cannot read a book back, the file is taken straight from the folder behind
  // the simulated reader, up to 1 MiB.
  std::string bytes_of(const model::SentBook& sent) {
    if (is_android()) return core::read_file(folder / "reader/main" / listed(sent).path, 1 << 20);
    return devices::read_all(*device->read_book(listed(sent), {}), {});
  }

  void scenario() {
    plug();
    const std::string id = device->info().stable_id;
    Titles expected = titles();
    // The simulated reader comes with two books of its own, which must stay listed through all
    // that follows.
    EXPECT_EQ(expected.size(), 2u);

    // The neighbour has nearly the same name, so that a replacement or removal that matched too
    // loosely would show in the titles. Dune is sent first, as the declarators are evaluated in
    // order.
    const model::SentBook dune = send(request("Dune и жизнь", "Sand.")), neighbour = send(request("Dune 2", "More."));
    EXPECT_FALSE(dune.already_present);
    if (is_disk()) { EXPECT_TRUE(send(request("Dune и жизнь", "Sand.")).already_present); }
    expected.insert({"Dune и жизнь", "Dune 2"});
    EXPECT_EQ(titles(), expected);
    if (!is_android()) { EXPECT_EQ(listed(dune).metadata.authors.at(0).name, "Ada Ek"); }

    const std::string first = bytes_of(dune);
    const devices::SendRequest revised = request("Dune и жизнь", "Sand, and the wind that moves it.");
    // A reader that cannot replace gets the new version by an ordinary send. Either way the key
    // must stay the same, or the library would lose track of the book.
    const model::SentBook replaced =
        device->capabilities().replace_books ? device->replace_book(listed(dune), revised, {}, {}) : send(revised);
    EXPECT_EQ(replaced.device_key, dune.device_key);
    const std::string second = bytes_of(dune);
    EXPECT_NE(second, first);

    device->delete_book(listed(neighbour), {});
    expected.erase("Dune 2");
    EXPECT_EQ(titles(), expected);

    if (is_disk()) {
      // While the volume is held busy the eject must fail with the backend's own error, and the
      // same open device must still list its books.
      readers.hold_busy(key, true);
      EXPECT_THROW(eject(), usb::EjectError);
      EXPECT_EQ(titles(), expected);
      readers.hold_busy(key, false);
    }
    open();
    send(request("Late", "After the refusal."));
    expected.insert("Late");
    eject();
    // A try block instead of a throw expectation, because the kind of the error matters too: after
    // an eject it must read as disconnected.
    try {
      send(request("Too late", "After the eject."));
      ADD_FAILURE();
    } catch (const DeviceError& error) { EXPECT_EQ(error.kind, DeviceError::Kind::disconnected); }

    // A new plugging must give the same stable id, and the key from the first connection must
    // still lead to the revised bytes.
    plug();
    EXPECT_EQ(device->info().stable_id, id);
    EXPECT_EQ(titles(), expected);
    EXPECT_EQ(bytes_of(dune), second);
  }

  support::Folder folder;
  local::ReaderKind kind = local::reader_kind(GetParam());
  local::Readers readers;
  core::SystemClock clock;
  core::Workers workers;
  support::MemoryListingCache listings;
  std::string key;
  std::unique_ptr<devices::Device> device;
};
INSTANTIATE_TEST_SUITE_P(, EveryReader, testing::Values("generic", "kobo", "kindle", "kindle-mtp", "mtp"));

TEST_P(EveryReader, TakesListsReplacesRemovesAndEjects) { scenario(); }

// Stops a transfer in the middle and takes the reader away. The error must say disconnected, and
// after the next plugging neither a lost book nor a half-sent one may change the titles.
TEST_P(EveryReader, APulledCableIsToldAsSuchAndLosesNoBook) {
  plug();
  const Titles before = titles();
  readers.stall_step(key, 3);
  // The sending runs on a worker because it blocks at the stalled step, while this thread waits
  // for the stall and then pulls the cable.
  const auto sending = workers.start([this](const core::Stop&) { return send(request("Dune", "Sand.")); });
  readers.wait_for_stall(key);
  // Emptying the key keeps the next plug() from unplugging this reader a second time.
  readers.unplug(std::exchange(key, {}));
  try {
    sending.wait({});
    ADD_FAILURE();
  } catch (const DeviceError& error) { EXPECT_EQ(error.kind, DeviceError::Kind::disconnected); }
  plug();
  EXPECT_EQ(titles(), before);
}

// A suite of its own, so that its tests can be given just the kinds that are mounted as disks.
class EveryDisk : public EveryReader {};
INSTANTIATE_TEST_SUITE_P(, EveryDisk, testing::Values("generic", "kobo", "kindle"));

TEST_P(EveryDisk, ACardComesAndGoesWhileTheReaderIsOpen) {
  using enum model::StorageId;
  // Leaves the main volume alone, so that the card's place is free. This must come before plug(),
  // which builds the reader from the kind.
  kind.volumes.resize(1);
  plug();
  const Titles before = titles();
  const usb::VolumeInfo card{.name = "CARD", .mount_path = folder / "slot"};
  std::filesystem::create_directory(*card.mount_path);
  device->add_storage(card_a, card, {});
  EXPECT_EQ(device->storages({}).at(1).label, "CARD");
  devices::SendRequest dune = request("Dune", "Sand.");
  dune.storage = card_a;
  const model::DeviceBook book = listed(send(dune));
  EXPECT_TRUE(std::filesystem::exists(*card.mount_path / book.path));

  // The files vanish from the mount path before the device is told, as when a card is pulled out.
  // They are kept aside, so that the same card can come back with its book.
  std::filesystem::rename(*card.mount_path, folder / "pocket");
  device->remove_storage(card_a, {});
  EXPECT_EQ(titles(), before);
  // The request still names the card as its storage, and that must fail rather than put the book
  // into the main memory. The request was copied by the first send, so it is whole here.
  EXPECT_THROW(send(dune), DeviceError);

  std::filesystem::rename(folder / "pocket", *card.mount_path);
  device->add_storage(card_a, card, {});
  EXPECT_TRUE(titles().contains("Dune"));
  eject();
}

// The main memory is a real exFAT file system: the one judge of our names that we did not write.
class OnExfat : public EveryReader {
 protected:
  bool run(const std::string& command) {
    return std::system(("cd " + folder.path.string() + " && PATH=$PATH:/usr/sbin:/sbin && " + command).c_str()) == 0;
  }
  // The system's own watcher must tell of it.
  void change_mounts(const std::string& command) {
    // The order of these lines matters. The watch begins before the command, so the change cannot
    // be missed, and on leaving, the lock is released first and the watch ends before the flag
    // that its listener writes to.
    core::Guarded<bool> told;
    const auto watch = usb::linux_backend()->watch([&] { *told.lock() = true; });
    ASSERT_TRUE(run(command));
    auto was_told = told.lock();
    EXPECT_TRUE(was_told.wait_until(clock, clock.now() + std::chrono::seconds(60), {}, [&] { return *was_told; }));
  }

  void SetUp() override {
    // The result is kept inside the assertion because TearDown runs even when SetUp has failed,
    // and must then leave alone a loop device that was not made. The device's name goes into the
    // file "loop", from which the later commands read it.
    ASSERT_TRUE(has_loop_ = run("truncate -s 64M image && losetup -f --show image > loop"));
    change_mounts(
        "mkdir -p reader/main && mkfs.exfat $(cat loop) > log && mount.exfat-fuse $(cat loop) reader/main > log");
    kind.volumes[0].fs = usb::FsKind::exfat;
  }
  void TearDown() override {
    if (!has_loop_) return;
    change_mounts("umount reader/main");  // with the reader open: it holds nothing between its operations
    EXPECT_TRUE(run("losetup -d $(cat loop)"));
  }

 private:
  bool has_loop_ = false;
};
// It needs root, a loop device and /dev/fuse. script/test --deep asks for it where they are to be had.
INSTANTIATE_TEST_SUITE_P(, OnExfat, testing::ValuesIn(std::getenv("QVL_EXFAT") ? Kinds{"generic", "kobo"} : Kinds{}));
// Without QVL_EXFAT the list of kinds is empty, and GoogleTest would report a suite without
// instances as a failure.
GTEST_ALLOW_UNINSTANTIATED_PARAMETERIZED_TEST(OnExfat);

TEST_P(OnExfat, TakesListsReplacesRemovesAndEjects) { scenario(); }

TEST_P(OnExfat, EveryTitleGetsAFileOfItsOwn) {
  std::mt19937 random(support::seed());
  const auto words = [&] {
    // Chosen to clash: letters that differ by case alone, one accented letter in composed and
    // decomposed form, characters with special rules for case, and names and signs that file
    // systems reserve.
    constexpr std::string_view pieces[] = {"É", "é",  "e\u0301", "a", "A", "ß",  "İ",   "ı",   "Σ", "ς",
                                           "σ", "本", "📚",      "ش", " ", ".",  "..",  ":",   "?", "*",
                                           "/", "\\", "\"",      "<", "|", "\t", "CON", "\x7F"};
    std::string text;
    // Most are short, so that they meet; some are longer than any name.
    for (int left = random() % 8 ? 1 + random() % 2 : 400; left > 0; --left)
      text += pieces[random() % std::size(pieces)];
    return text;
  };

  plug();
  std::map<std::string, model::SentBook> sent;
  for (int number = 0; number < 150; ++number) {
    devices::SendRequest book = request("Number " + std::to_string(number), "Text.");
    // The library id keeps its number from request(), so equal titles still are different books
    // and need separate files. Two thirds are by "Émile", odd multiples of three such as 3 and 9
    // by "éMILE", and even ones such as 0 and 6 by random pieces, so author folders clash as well.
    book.metadata = {words(), {{number % 3 ? "Émile" : number % 2 ? "éMILE" : words()}}};
    SCOPED_TRACE(book.metadata.title + " by " + book.metadata.authors[0].name);
    const model::SentBook placed = send(book);
    // Inserting fails when the key is already taken, which means that a second book was put in the
    // place of an earlier one.
    EXPECT_TRUE(sent.emplace(placed.device_key, placed).second) << placed.device_key;
  }
  eject();
  plug();
  const auto books = device->list_books({}, {}, {});
  EXPECT_EQ(books.size(), sent.size() + 2);
  // Erasing tells whether the book was one of those sent. Such a book is deleted from the reader,
  // the reader's own two are spared, and whatever is left in the map was not listed.
  for (const model::DeviceBook& book : books)
    if (sent.erase(book.device_key)) device->delete_book(book, {});
  for (const auto& [key, book] : sent) ADD_FAILURE() << "not listed: " << key;
  EXPECT_EQ(titles().size(), 2u);
}

}  // namespace
