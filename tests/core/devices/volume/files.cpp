/*
 * Runs file access, clean-up and scanning against real folders on disk. A test lays files with
 * Disk, acts through VolumeFiles opened on that folder, then checks what came back or what now
 * lies on the disk. Refusals are compared by their exact text, so rewording one breaks the tests.
 */
#include "core/devices/volume/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "core/devices/volume/scan.h"
#include "tests/core/devices/volume/disk.h"

namespace devices {
namespace {

using model::BookFormat;
using Names = std::vector<std::string>;

TEST(VolumeFiles, NoPathAndNoLinkLeadsOffTheVolume) {
  const Disk disk, outside;
  outside.lay("secret");
  disk.lay("book");
  std::filesystem::create_symlink(outside.path, disk / "folder");
  std::filesystem::create_symlink(outside / "secret", disk / "file");
  VolumeFiles files(disk.path);

  const std::string unsafe = "io: unsafe device path", link = "io: refusing a symbolic link on the device";
  const std::string secret = outside / "secret";
  // The length 6 keeps the zero byte and the x behind it; a plain literal would end at "book", a
  // valid path. In "folder/new/file" nothing called new exists, so the link must be noticed before
  // any folder is created.
  const std::pair<std::string, std::string> cases[] = {
      {secret, unsafe}, {"../../.." + secret, unsafe}, {"a/../book", unsafe},   {"a//b", unsafe},
      {"a\\b", unsafe}, {{"book\0x", 6}, unsafe},      {"folder/secret", link}, {"folder/new/file", link},
      {"file", link}};
  for (const auto& [name, error] : cases) {
    SCOPED_TRACE(name);
    const std::string& path = name;
    EXPECT_EQ(device_error([&] { files.stat(path); }), error);
    EXPECT_EQ(device_error([&] { files.list(path); }), error);
    EXPECT_EQ(device_error([&] { files.open(path); }), error);
    EXPECT_EQ(device_error([&] { files.put(path, "new"); }), error);
    EXPECT_EQ(device_error([&] { files.remove(path); }), error);
    EXPECT_EQ(device_error([&] { files.remove_file(path); }), error);
    EXPECT_EQ(device_error([&] { files.rename("book", path); }), error);
    EXPECT_EQ(device_error([&] { files.rename(path, "book"); }), error);
    EXPECT_FALSE(files.read_small(path));
  }
  EXPECT_EQ(device_error([&] { files.remove(""); }), unsafe);
  EXPECT_EQ(outside.files(), (Disk::Files{{"secret", "x"}}));
  // "file" is read through its link here; the refused calls left both the link and the book in
  // place.
  EXPECT_EQ(disk.files(), (Disk::Files{{"book", "x"}, {"file", "x"}}));
}

TEST(VolumeFiles, ReadsWhatIsAFileAndNotTooLarge) {
  const Disk disk;
  VolumeFiles files(disk.path);
  // The last name has 253 + 2 = 255 bytes, the most that common file systems take.
  const std::string longest = "a/b/" + std::string(253, 'n') + ".x";
  files.put(longest, "0123456789");
  EXPECT_EQ(files.read(longest, 7, 100), "789");
  EXPECT_EQ(files.read(longest, 11, 100), "");

  std::filesystem::resize_file(disk / longest, ReaderFiles::small_limit + 1);
  ::mkfifo((disk / "pipe").c_str(), 0600);
  // Opening a pipe that nobody writes to can block for good, so read_small has to turn it away
  // without waiting.
  for (const std::string& path : Names{longest, "pipe", "a", "missing"}) EXPECT_FALSE(files.read_small(path)) << path;
}

TEST(VolumeFiles, NoSyncCarriesMoreThanEightMebibytes) {
  const Disk disk;
  std::string steps;
  VolumeFiles files(disk.path, {}, [&](FileStep step, std::string_view) {
    steps += step == FileStep::write ? "w" : step == FileStep::sync ? "S" : step == FileStep::rename ? "R" : "";
    return 0;
  });
  files.put("book", std::string(17 << 20, 'x'));
  // 17 MiB go out as 17 writes of 1 MiB, synced after the 8th, the 16th and the last. The last
  // sync precedes the rename, so the final name never stands for unsynced data.
  EXPECT_EQ(steps, "wwwwwwwwSwwwwwwwwSwSR");
}

TEST(VolumeFiles, OnlyOurTemporaryFilesAreSwept) {
  const Disk disk;
  // Near misses: no leading dot, a G that is no hex digit, nine digits instead of eight, a place
  // inside .Trashes.
  for (const char* name :
       {"Tale.kvzpart-0a1b2c3d", ".Tale.kvzpart-0a1B2c3G", ".Tale.kvzpart-0a1b2c3d9", ".Trashes/.a.kvzpart-0a1b2c3d"})
    disk.lay(name);
  const Disk::Files others = disk.files();
  disk.lay("a/b/.Tale.kvzpart-0a1B2c3D");
  VolumeFiles files(disk.path);
  cleanup_temps(files, {});
  EXPECT_EQ(disk.files(), others);
}

TEST(Scan, FindsBooksInOrderAndNothingElse) {
  const Disk disk;
  for (const char* name : {"z.EPUB", ".Tale.epub", "Books/c.kepub.epub", "Books/New/d.prc", "a/e.epub", "Books/f.kepub",
                           "._z.epub", "n.txt", "\xFF.epub", ".kobo/k.epub", "LOST.DIR/l.epub", "z.SDR/s.epub"})
    disk.lay(name);
  std::filesystem::create_symlink(disk / "z.EPUB", disk / "link.epub");
  VolumeFiles files(disk.path);
  const auto found = [&](Names roots, bool descend) {
    Names paths;
    for (const ScannedFile& file : scan(files, {roots, {BookFormat::epub, BookFormat::mobi}, {".sdr"}, descend}, {}))
      paths.push_back(file.path);
    return paths;
  };
  // A folder's own files come before its subfolders, and names sort by bytes, so "Books" precedes
  // "a".
  EXPECT_EQ(found({}, true), (Names{".Tale.epub", "z.EPUB", "Books/c.kepub.epub", "Books/New/d.prc", "a/e.epub"}));
  EXPECT_EQ(found({}, false), (Names{".Tale.epub", "z.EPUB"}));
  // Roots match in any case while paths keep the disk's spelling, and d.prc comes once though two
  // roots cover it.
  EXPECT_EQ(found({"books", "BOOKS/new", "missing"}, true), (Names{"Books/c.kepub.epub", "Books/New/d.prc"}));
}

}  // namespace
}  // namespace devices
