/*
 * Checks the parsing and sorting behind device detection on plain records, without a device: which
 * USB interfaces may speak MTP, in which order disk names come, and which mount is taken for a
 * device number.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "core/usb/devices.h"
#include "core/usb/linux_mounts.h"
#include "core/usb/volumes.h"

namespace usb {
namespace {

TEST(UsbDevice, InterfacesThatMaySpeakMtpAreFound) {
  // Interface 1 has the still image class that MTP uses. Number 3 is just a candidate, as "mtp" in
  // small letters is not the name looked for; 5 is the first that has it.
  UsbDeviceInfo device{.class_code = 0xEF,
                       .interfaces = {{0, 8},
                                      {1, 6, 1, 1},
                                      {2, 0xFF, 0x42, 1, "MTP"},  // Android's debugging, whatever its name
                                      {3, 0xFF, 0, 0, "mtp"},
                                      {5, 0xFF, 0, 0, "Kindle MTP"},
                                      {6, 0xFF, 0, 0, "MTP"},
                                      {7, 3}}};
  DeviceClassification found = classify_device(device);
  EXPECT_TRUE(found.has_mass_storage);
  EXPECT_EQ(found.candidates, (std::vector<std::uint8_t>{1, 3}));
  EXPECT_EQ(found.mtp_interface, 5);

  // A device that is mass storage as a whole has none of its interfaces considered for MTP.
  device.class_code = 8;
  found = classify_device(device);
  EXPECT_TRUE(found.has_mass_storage && found.candidates.empty() && !found.mtp_interface);
}

TEST(Volumes, NamesSortAsTheKernelGaveThem) {
  // Whole disks come first, shorter names before longer ones, then partitions by number, so 2 is
  // before 10. Names of another form follow as text.
  const std::vector<std::string> sorted{"sdb", "sdz", "sdaa", "sdb2",  "sdb10", "sdaa1",
                                        "",    "sd",  "sd1",  "sdb1x", "sr0"};
  auto names = sorted;
  std::ranges::reverse(names);
  std::ranges::sort(names, {}, node_sort_key);
  EXPECT_EQ(names, sorted);
  // The letters count from zero: "a" to "z" are 0 to 25, so "aa" is 26.
  EXPECT_EQ(disk_number("sdaa1"), 26u);
  EXPECT_EQ(disk_number("sr0"), std::nullopt);
}

TEST(Volumes, MountsAreReadByTheirDeviceNumber) {
  // The first line shows a subfolder and is skipped; of the two that show the root of 8:17, the
  // earlier wins. \040 and \134 are an escaped space and backslash. The line of 8:32 ends too
  // early and is ignored, and 8:33 is read-only because of the file system's own options after the
  // dash.
  const auto mounts = read_mounts(
      "30 1 8:17 /Books /home/ada/books rw - vfat /dev/sdb1 rw\n"
      "31 1 8:17 / /media/ada/KOBO\\040e\\134Reader rw,nosuid shared:1 master:2 - vfat /dev/sdb1 rw,errors=remount-ro\n"
      "32 1 8:17 / /mnt rw - vfat /dev/sdb1 rw\n"
      "33 1 8:32 / /media/-\n"
      "34 1 8:33 / /media/Карта rw - exfat /dev/sdc1 ro,fmask=0022\n");
  EXPECT_EQ(mounts, (std::map<std::string, Mount>{{"8:17", {"/media/ada/KOBO e\\Reader", "vfat", false}},
                                                  {"8:33", {"/media/Карта", "exfat", true}}}));
}

}  // namespace
}  // namespace usb
