/*
 * Drives the MTP opening code and the file layer under it against a simulated device, with no
 * hardware and on a clock that the device owns. The fixture is itself the USB backend, so opening
 * a reader leads back to its own link function, which either throws a prepared error or plugs in
 * the simulated device. Tests shape that device beforehand through its refusals, lock and
 * capacity, then judge both the answers of the reader and the objects left on the device. The last
 * test goes one layer lower and uses the file operations directly on an MTP client.
 */
#include "core/features/devices/open_mtp.h"

#include <gtest/gtest.h>

#include "core/base/workers.h"
#include "tests/core/mtp/device.h"

namespace {

using namespace std::chrono_literals;
using mtp_test::failure_of;

struct OpenMtp : testing::Test, usb::Backend {
  mtp_test::Device device;
  std::optional<usb::UsbError> claim_error;
  core::Workers workers;

  std::vector<usb::UsbDeviceInfo> devices() override { return {}; }
  std::vector<usb::VolumeInfo> volumes() override { return {}; }
  std::unique_ptr<Watch> watch(std::function<void()>) override { return {}; }
  void mount(const usb::VolumeInfo&, const core::Stop&) override {}
  void eject(std::span<const usb::VolumeInfo>, const core::Stop&) override {}
  std::optional<usb::MsOsCompat> ms_os_descriptor(const std::string&, usb::Timeout) override { return {}; }
  std::unique_ptr<usb::Link> open_mtp(const std::string&, std::uint8_t) override {
    // The error stays set after it is thrown, so each further open fails alike until the test
    // resets or replaces it.
    if (claim_error) throw *claim_error;
    return device.plug();
  }

  // The profile must be one of the built-in ones, as the result of the lookup is dereferenced
  // unchecked.
  std::unique_ptr<devices::Device> open(std::string_view profile = "boox-android") {
    return features::open_mtp(*this,
                              {.profile = *devices::ProfileTable::builtin().find(profile),
                               .context = {.workers = workers, .clock = device.clock}},
                              {});
  }
  static model::SentBook send(devices::Device& reader, std::string bytes) {
    return reader.send_book({.format = model::BookFormat::epub,
                             .metadata = {.title = "Dune", .authors = {{.name = "Frank Herbert"}}},
                             .source = devices::bytes_source(std::move(bytes))},
                            {}, {});
  }
};

TEST_F(OpenMtp, ABookIsSentListedAndRemovedAlsoWhereNothingCanBeRenamed) {
  // The folder stands here in lower case, while the key below says eBooks. The single object left
  // at the end shows that the book went into this folder and that no second one was made beside
  // it.
  device.add("ebooks", "", true);
  // A nonzero result is the response code the device answers with, and 0 lets the operation
  // through. Here just the setting of object properties is turned down.
  device.refusal = [](mtp::Operation asked) { return asked == mtp::set_object_prop_value ? 0x2005 : 0; };
  const auto reader = open("nook-mtp");  // its profile names no formats
  EXPECT_EQ(send(*reader, "text").device_key, "mtp:65537:eBooks/Herbert, Frank/Dune - Frank Herbert.epub");
  const auto books = reader->list_books({}, {}, {});
  ASSERT_EQ(books.size(), 1u);
  EXPECT_EQ(books[0].metadata.title, "Dune");
  EXPECT_EQ(device.files().at(books[0].path), "text");
  reader->delete_book(books[0], {});
  // What remains is the folder added above: deleting the book has also taken away the author's
  // folder that sending had made.
  EXPECT_EQ(device.objects.size(), 1u);
  reader->eject([] {}, {});
  EXPECT_EQ(failure_of([&] { reader->list_books({}, {}, {}); }), "device disconnected");
}

TEST_F(OpenMtp, EachObstacleHasItsOwnErrorAndLeavesTheReaderUsable) {
  claim_error = usb::UsbError::in_use();
  EXPECT_EQ(failure_of([&] { open(); }),
            "device busy: Another app is using the Onyx BOOX. Quit other file-transfer apps, then try again. If "
            "your file manager shows it, unmount it there.");
  claim_error = usb::UsbError::access_denied();
  EXPECT_EQ(failure_of([&] { open(); }), "access to the device was denied");
  claim_error.reset();
  device.is_locked = true;
  EXPECT_EQ(failure_of([&] { open(); }), "unlock your device and tap Allow");
  // The locked device is asked again until the simulated clock reads 60 seconds, and then the
  // opening gives up.
  EXPECT_EQ(device.clock.time, 60s);

  // The comma expression updates the lock before each operation and then yields 0, so nothing is
  // refused. The clock stands at 60 seconds, so this opening meets a locked device for ten seconds
  // more and must succeed by trying again.
  device.refusal = [&](mtp::Operation) { return device.is_locked = device.clock.time < 70s, 0; };
  device.capacity = 5 << 20;
  const auto reader = open();
  const std::string large(2 << 20, 'x');
  const model::SentBook first = send(*reader, large);
  // Of 5 MiB the first book leaves less than 3 MiB. The second needs 2 MiB and is still refused,
  // so sending asks for more room than the bare size of the book.
  EXPECT_EQ(failure_of([&] { send(*reader, large); }), "not enough free space");
  reader->delete_book({.device_key = first.device_key}, {});
  // Now there is room, but the device itself turns down the data. The message must be the same as
  // for the check made beforehand, and no half-made file may stay behind.
  device.refusal = [](mtp::Operation asked) { return asked == mtp::send_object ? 0x200C : 0; };
  EXPECT_EQ(failure_of([&] { send(*reader, "x"); }), "not enough free space");
  EXPECT_TRUE(device.files().empty());
  device.refusal = {};
  EXPECT_EQ(failure_of([&] { send(*reader, large); }), "");
  // In turn: a prefix in the wrong case, an empty storage, a storage of 2^32, which is one more
  // than 32 bits hold, a missing path, and a prefix alone.
  for (const char* key : {"MTP:1:a", "mtp::a", "mtp:4294967296:a", "mtp:1", "mtp"})
    EXPECT_EQ(failure_of([&] { reader->delete_book({.device_key = key}, {}); }), "io: not an MTP book");
}

TEST_F(OpenMtp, AStorageHasTheFaceOfADisk) {
  mtp::Client client(device.plug(), mtp::amazon_vendor, 1, device.clock, {});
  devices::MtpFiles files(client, mtp_test::Device::storage);
  // Putting a file makes the folders above it. The file b goes in before a, so finding a first in
  // the listing, asked for in another case, shows that names are sorted and matched without regard
  // to case.
  files.put("documents/A.sdr/b", "first", {});
  files.put("documents/A.sdr/a", "0123456789", {});
  EXPECT_EQ(files.list("Documents/a.sdr", {}).at(0).name, "a");
  // Reading 100 bytes from offset 7 of a ten-byte file gives the three that are there, not an
  // error.
  EXPECT_EQ(files.read("documents/A.sdr/a", 7, 100, {}), "789");
  EXPECT_EQ(files.read_small("documents/A.sdr/b"), "first");
  EXPECT_TRUE(files.stat("documents/A.sdr/b", {})->modified);
  // Removing a folder takes the two files in it along. Afterwards its listing is empty rather than
  // a failure.
  files.remove("documents/A.sdr", {});
  EXPECT_FALSE(files.stat("documents/A.sdr", {}));
  EXPECT_TRUE(files.list("documents/A.sdr", {}).empty());
}

}  // namespace
