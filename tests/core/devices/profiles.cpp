/*
 * Checks how a plugged-in device becomes a known reader: which profile its ids and strings lead
 * to, which devices are refused, which volume is the main storage, and what name the reader keeps.
 * Detection ends in one profile, a list of candidates to ask about, or a reason to ignore the
 * device. told() turns the three into one string, so a table can hold the expected answers.
 */
#include "core/devices/profiles.h"

#include <gtest/gtest.h>

#include "core/base/words.h"
#include "core/devices/identity.h"

namespace devices {
namespace {

// The second number is the USB interface class: 8 for mass storage, 6 for still images, 3 for
// input devices. The class 0xFF is left to the vendor, so that interface is recognised by its name
// "MTP".
const usb::UsbInterfaceInfo disk{0, 8}, mtp{0, 0xFF, 0, 0, "MTP"}, ptp_camera{0, 6, 1, 1}, keyboard{0, 3};

// "kobo", "? a, b" for a question, "-1" for a reason to ignore it.
std::string told(const Detection& detection) {
  if (const auto* profile = std::get_if<const DeviceProfile*>(&detection)) return (*profile)->id;
  if (const auto* reason = std::get_if<IgnoreReason>(&detection))
    return '-' + std::to_string(std::to_underlying(*reason));
  std::vector<std::string> ids;
  for (const DeviceProfile* profile : std::get<Candidates>(detection)) ids.push_back(profile->id);
  // With no candidates this gives "? " and nothing after it: the device is unknown, but the user
  // may still choose a profile.
  return "? " + core::joined(ids);
}

// Rows without a face are disks. The same ids can give different answers: 0x525:0xA4A5 is told
// apart by its strings alone and becomes a question without them. Padding and a zero byte after a
// string do no harm, as in "Obreey \0", but case counts, since "obreey" misses. The last row has
// the ids of a Kindle but just a keyboard interface, and is ignored.
TEST(Profiles, DevicesAreToldApart) {
  const struct {
    std::string expected;
    std::uint16_t vendor, product, release;
    usb::UsbInterfaceInfo face = disk;
    std::optional<std::string> maker, name, scsi_vendor, scsi_model;
  } cases[] = {{"kindle-msc", 0x1949, 4, 0x100},
               {"kindle-mtp", 0x1949, 0x1234, 1, mtp},
               {"kobo", 0x2237, 0x4228, 0x110},
               {"kobo", 0x2237, 0x4228, 0x110, disk, {}, {}, "KOBO_INC"},  // a guess with strings does not outrank ids
               {"? kobo", 0x2237, 0x4228, 0x515},                          // after an update of its firmware
               {"tolino-netronix", 0x4173, 0x8000, 0x226, mtp},
               {"pocketbook-linux", 0x1D6B, 0x104, 0x100, disk, std::string("Obreey \0", 8)},
               {"? bookeen-diva-hd", 0x1D6B, 0x104, 0x100, disk, "obreey"},
               {"spring-alex", 0x525, 0xA4A5, 0x323, disk, "Linux 2.6.28 with pxa3xx_u2d", "Seleucia Disk", "INGENIC",
                "_FILE-STOR_GADGE"},
               {"pocketbook-360plus", 0x525, 0xA4A5, 0x323, disk, {}, {}, "__POCKET  ", "BOOK_USB_STORAGE"},
               {"? linux-gadget-shared", 0x525, 0xA4A5, 0x323},
               {"sony-prs", 0x54C, 0x31E, 1},
               {"? sony-dpt, sony-prs-t", 0x54C, 0x5B9, 1},
               {"? jetbook", 0x951, 0x1666, 1},                               // a memory stick of that vendor
               {"? android-ums", 0x4E8, 0x61F5, 1, disk, {}, {}, "SAMSUNG"},  // a portable disk
               {"? ", 0x781, 0x5581, 1},
               {"? ", 0x18D1, 0x4EE1, 1, mtp},
               {"? ", 0x1949, 0x9981, 1, ptp_camera},
               {"-1", 0x5AC, 1, 1},
               {"-2", 0xFFFF, 0xFFFF, 1},
               {"-3", 0x45E, 0xE1, 1},
               {"-6", 0x1949, 4, 0x100, keyboard}};
  for (const auto& c : cases) {
    const usb::UsbDeviceInfo device{"k", c.vendor, c.product, c.release, 0, c.maker, c.name, {}, {c.face}};
    // One volume is passed in every case, also when it has no SCSI strings and when the device
    // speaks MTP.
    const usb::VolumeInfo volumes[] = {{.vendor = c.scsi_vendor, .model = c.scsi_model}};
    EXPECT_EQ(told(ProfileTable::builtin().detect(device, volumes)), c.expected) << usb::ids_text(device);
  }
  // The ids are those of the first row; the 9 in the field after the release is enough to have the
  // device ignored.
  EXPECT_EQ(told(ProfileTable::builtin().detect({"k", 0x1949, 4, 0x100, 9, {}, {}, {}, {disk}}, {})), "-0");
}

TEST(Profiles, AProfileThatNothingCouldMatchIsRefused) {
  const auto profiles =
      R"({"version": 1, "profiles": [{"id": "a", "display_name": "A", "kind": "kobo", "vendor": "kobo",
      "formats": [], "main": {"upload": [], "scan": "root", "subdirs": "no"}, "swap": "none", "path_budget": 9,
      "sidecars": []}]})";
  // The two texts are joined by the id of the profile.
  EXPECT_NO_THROW(ProfileTable(profiles, R"({"version": 1, "profiles": [{"id": "a", "matchers": [{"vids": [1]}]}]})"));
  // Here "a" has no matcher left, and the matchers given belong to no profile.
  EXPECT_THROW(ProfileTable(profiles, R"({"version": 1, "profiles": [{"id": "b", "matchers": [{"vids": [1]}]}]})"),
               core::Failure);
}

TEST(Profiles, ADeviceIsDeniedByItsSerialNumberElseByItsIds) {
  // An entry is a serial number, or vendor and product as four hex digits each.
  const DetectionPolicy policy{{"AB12", "0001:4228"}};
  EXPECT_TRUE(policy.denied({.serial = "AB12 "}));
  EXPECT_TRUE(policy.denied({.vendor_id = 1, .product_id = 0x4228, .serial = "  "}));
  // The ids are on the list, but a device with a serial number of its own is judged by that alone.
  // A serial of blanks counts as none, as in the case before.
  EXPECT_FALSE(policy.denied({.vendor_id = 1, .product_id = 0x4228, .serial = "AB13"}));
}

TEST(Identity, TheMainStorageComesFirst) {
  // A node, and after it: its unit, Marked, Fixed, Read-only, Unmounted.
  const struct {
    // Order by unit, then by node, with at most three storages kept: "sdc 1", "sdd 0" and "sdb"
    // come out as sdd, sdc, sdb, and sde is dropped. A fixed disk goes before a removable one, and
    // a single marked volume before both, whatever the swap says. Two marks cancel each other, and
    // a writable volume goes before a read-only one even if that is marked.
    std::vector<std::string> volumes;
    std::string expected;
    // The swap exchanges the first two. With hanlin, units 1 and 0 would give sdc first, and the
    // swap puts sdb back in front; binatone leaves these two as they are.
    CardSwap swap{};
  } cases[] = {{{"sdc", "sdb"}, "sdb sdc"},
               {{"sdb", "sdc 1", "sdd 0", "sde"}, "sdd sdc sdb"},
               {{"sdb F", "sdc", "sdd M"}, "sdd sdb sdc", CardSwap::always},
               {{"sdb M", "sdc M", "sdd F"}, "sdd sdb sdc"},
               {{"sdb F", "sdc F"}, "sdc sdb", CardSwap::user_option_default_on},
               {{"sdb", "sdc"}, "sdb sdc", CardSwap::binatone},
               {{"sdb 1", "sdc 0"}, "sdb sdc", CardSwap::hanlin},
               {{"sdb MR", "sdc R", "sdd"}, "sdd sdb sdc"},
               {{"sdb R", "sdc R"}, "sdb sdc"},
               {{"sdb MU", "sdc"}, "sdc", CardSwap::always},
               {{"sdb U"}, ""}};
  for (const auto& [texts, expected, swap] : cases) {
    std::vector<usb::VolumeInfo> volumes;
    for (const std::string& text : texts) {
      // The capital letters and digits cannot occur in the node names used here, so searching the
      // whole text for them is enough.
      volumes.push_back(
          {.node = text.substr(0, 3), .name = text, .writable = !text.contains('R'), .removable = !text.contains('F')});
      if (!text.contains('U')) volumes.back().mount_path = "/media";
      if (text.contains('0') || text.contains('1')) volumes.back().unit = text.contains('1');
    }
    std::vector<std::string> nodes;
    const auto is_marked = [](const usb::VolumeInfo& volume) { return volume.name.contains('M'); };
    for (const OrderedStorage& storage : order_storages(volumes, {.swap = swap, .main_marker = ".kobo"}, is_marked)) {
      // Ids follow the order without gaps, so the first storage is the main one.
      EXPECT_EQ(storage.id, static_cast<model::StorageId>(nodes.size()));
      nodes.push_back(storage.volume.node);
    }
    EXPECT_EQ(core::joined(nodes, " "), expected) << core::joined(texts);
  }
}

TEST(Identity, AReaderKeepsItsIdFromOnePluggingToTheNext) {
  EXPECT_EQ(stable_id({}, "kobo", "N123"), "4c537f709ed552e759583f86ead0331f");  // links and backups hang on it
  EXPECT_NE(stable_id({1}, "kobo", "N123"), stable_id({}, "kobo", "N123"));
  // Joined without a boundary, both pairs would be "koboN123" and two different readers would
  // share an id.
  EXPECT_NE(stable_id({}, "kob", "oN123"), stable_id({}, "kobo", "N123"));

  // The serial number comes first, then the name from the state file, then the uuid of the volume.
  // An empty serial number counts as missing.
  EXPECT_EQ(lasting_name({.key = "1-2@7", .serial = "N123"}, "state", {.uuid = "uuid"}), "N123");
  EXPECT_EQ(lasting_name({.key = "1-2@7", .serial = ""}, "state", {.uuid = "uuid"}), "state");
  EXPECT_EQ(lasting_name({.key = "1-2@7"}, {}, {.uuid = "uuid"}), "uuid");
}

}  // namespace
}  // namespace devices
