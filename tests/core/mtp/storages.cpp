#include "core/mtp/storages.h"

#include <gtest/gtest.h>

namespace {

using namespace mtp;

constexpr std::uint64_t megabyte = 1 << 20;

TEST(MtpStorages, ThreeThatCanBeWrittenAreChosenAndACardIsNotTheMainOne) {
  const auto chosen = select_storages({{0x90001, {3}},
                                       {0x80001, {4}},
                                       {0x70001, {4}},
                                       {0x60001, {4}},
                                       {0x10001, {1}},
                                       {0x20000, {3}},
                                       {0x30001, {3, 3}},
                                       {0x40001, {3, 2, 1}}});
  std::vector<StorageId> ids;
  for (const SelectedStorage& storage : chosen) ids.push_back(storage.id);
  EXPECT_EQ(ids, (std::vector<StorageId>{0x90001, 0x60001, 0x70001}));
}

TEST(MtpStorages, AFigureThatDoesNotMoveIsCorrectedByWhatWeSent) {
  StorageInfo info{.max_capacity = 100 * megabyte, .free_space_bytes = 10 * megabyte};
  FreeSpace space;
  for (int sends = 0; sends < 2; ++sends) {
    space.reported(info);
    EXPECT_TRUE(space.has_room(8 * megabyte, true));
    space.sent(megabyte);
  }
  space.reported(info);
  EXPECT_FALSE(space.has_room(6 * megabyte + 1, true));
  EXPECT_TRUE(space.has_room(7 * megabyte, false));
  EXPECT_FALSE(space.has_room(UINT64_MAX, false));
  info.free_space_bytes = 0;  // what some say after any write
  space.reported(info);
  EXPECT_TRUE(space.has_room(50 * megabyte, true));
}

TEST(MtpStorages, IgnoredFolders) {
  const VendorRules kindle = VendorRules::for_device(0x1949, 1), other = VendorRules::for_device(1, 1);
  const std::tuple<const char*, bool, bool> cases[] = {
      {"DCIM/x", true, true},           {"documents/dcim", false, false},
      {"documents/A.SDR", true, false}, {"System/thumbnails", false, true},
      {"system/fonts", true, true},     {".tolino/x", false, false},
      {".morvenhale", true, true},      {"Android/data", false, false},
      {"Android/data/x", true, true},   {"Android/data/com.amazon.kindle/files", false, false}};
  for (const auto& [folder, on_kindle, on_other] : cases) {
    EXPECT_EQ(kindle.is_ignored_folder(folder), on_kindle) << folder;
    EXPECT_EQ(other.is_ignored_folder(folder), on_other) << folder;
  }
}

TEST(MtpStorages, ADeviceWithoutASerialNumberStillHasAKey) {
  const DeviceInfo info{.model = "Reader", .serial_number = "  "};
  EXPECT_EQ(identity(info, " U1 ", "", 0x1234, 0xAB, "").key, "U1");
  EXPECT_EQ(identity(info, "", "", 0x1234, 0xAB, "").key, "weak:1234:00ab:Reader:");
}

}  // namespace
