/*
 * Checks what is remembered on the volume itself: the identity of a storage and the list of books
 * placed there. Both tests write through VolumeFiles and then load again, so they judge what
 * reached the disk, not what was still in memory.
 */
#include "core/devices/volume/state.h"

#include <gtest/gtest.h>

#include "tests/core/devices/volume/disk.h"
#include "tests/support/clock.h"

namespace devices {
namespace {

TEST(StateFiles, AStorageKeepsItsIdUntilItsFileIsDamaged) {
  const Disk disk;
  VolumeFiles files(disk.path);
  support::ManualClock clock;
  const auto connect = [&](std::string store) {
    return StorageState::connect(files, model::StorageId::card_a, store, clock);
  };
  const std::string id = connect("first").storage_id, sound = disk.bytes(".morvenhale/storage.json");
  const StorageState again = connect("second");
  EXPECT_EQ(again.storage_id, id);
  EXPECT_EQ(again.calibre_store_uuid, "first");

  const auto changed = [&](std::string_view from, std::string_view to) {
    return std::string(sound).replace(sound.find(from), from.size(), to);
  };
  // In turn: trailing text, a missing field, a number given as a string, a key that appears twice,
  // an empty file. Each must yield a new id, and the second connect shows that this id was saved.
  for (const std::string& damaged : {sound + "x", changed("first_seen", "other"), changed(": 1,", R"(: "1",)"),
                                     changed("{", R"({"schema": 1,)"), std::string()}) {
    disk.lay(".morvenhale/storage.json", damaged);
    const std::string fresh = connect("first").storage_id;
    EXPECT_NE(fresh, id) << damaged;
    EXPECT_EQ(connect("first").storage_id, fresh) << damaged;
  }
}

TEST(StateFiles, PlacedBooksAreKnownInAnySpellingAndSavedInOrder) {
  const Disk disk;
  VolumeFiles files(disk.path);
  support::ManualClock clock;
  BooksCache cache;
  // The first and last paths differ only in case and composition, so the last upsert replaces the
  // first and its spelling stays.
  for (const char* path : {"É.epub", "b.epub", "gone.epub", "Z/x.epub", "e\u0301.EPUB"}) cache.upsert({path});
  cache.remove("GONE.epub");
  cache.save(files, clock);

  cache = BooksCache::load(files);
  std::vector<std::string> paths;
  for (const CachedBook& book : cache.books) paths.push_back(book.rel_path);
  // Sorted by the bytes of the path as spelled, not by its key: Z comes before b.
  EXPECT_EQ(paths, (std::vector<std::string>{"Z/x.epub", "b.epub", "e\u0301.EPUB"}));
  EXPECT_TRUE(cache.get("z/X.epub"));
}

}  // namespace
}  // namespace devices
