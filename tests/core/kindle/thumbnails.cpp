/*
 * Checks how a cover's file name is derived from a KFX book, and how restore_covers() fills the
 * thumbnails folder from two stores of copies, of which ours wins when both have the same name.
 */
#include "core/kindle/thumbnails.h"

#include <gtest/gtest.h>

#include "tests/core/devices/volume/disk.h"
#include "tests/core/formats/kfx_maker.h"

namespace kindle {
namespace {

TEST(KindleThumbnails, AKfxBookIsKnownByItsContentIdBeforeItsAsin) {
  const std::string keys = fact("ASIN", "B00ABCDEFG") + fact("cde_content_type", "EBOK");
  EXPECT_EQ(thumbnail_of(kfx_file({list(keys)})), "thumbnail_B00ABCDEFG_EBOK_portrait.jpg");
  EXPECT_EQ(thumbnail_of(kfx_file({list(keys + fact("content_id", "ID"))})), "thumbnail_ID_EBOK_portrait.jpg");
  EXPECT_FALSE(thumbnail_of(std::string("%PDF")));
}

TEST(KindleThumbnails, OurCopyComesBeforeCalibresAndOneThatFailsStopsNoOther) {
  Disk disk;
  devices::VolumeFiles files(disk.path);
  for (const std::string name : {"blocked", "both", "intact"})
    disk.lay(".morvenhale/kindle-thumbnails/" + name, "ours");
  for (const std::string name : {"both", "only", "folder/x"}) disk.lay("amazon-cover-bug/" + name, "calibre's");
  // Without a thumbnails folder nothing is restored, and none is made.
  EXPECT_EQ(restore_covers(files, {}), 0);
  EXPECT_FALSE(files.stat("system"));

  // A folder now stands where the cover "blocked" should go. That one fails, and "both" and "only"
  // make up the 2.
  disk.lay("system/thumbnails/blocked/x", "x");
  // Four bytes, as many as our copy has, though others: it is left as it is.
  disk.lay("system/thumbnails/intact", "same");
  EXPECT_EQ(restore_covers(files, {}), 2);
  EXPECT_EQ(files.read_small("system/thumbnails/both"), "ours");
  EXPECT_EQ(files.read_small("system/thumbnails/only"), "calibre's");
  EXPECT_EQ(files.read_small("system/thumbnails/intact"), "same");
}

}  // namespace
}  // namespace kindle
