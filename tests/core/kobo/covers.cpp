/*
 * Checks at which paths Covers puts the pictures of a book and at what size render draws them.
 * files() tells what is written and all_paths() what is removed, and both get the same book, id
 * and storage. Paths are compared as texts and the picture is made in memory, so no reader folder
 * is needed.
 */
#include "core/kobo/covers.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "core/formats/thumbnail.h"

namespace kobo {
namespace {

const Model clara = resolve(0x4228, {}), tolino = resolve(0x5239, 691);
constexpr Firmware recent{4, 38, 0};

TEST(KoboCovers, LieWhereEachFirmwareLooks) {
  // Without a known id the name comes from the book's address, where the four signs of :/// become
  // four underscores. The last case has an id with ../ in it and is named after the book instead,
  // so such an id does not lead out of the folder.
  const struct {
    Covers covers;
    std::optional<std::string> known_id;
    bool on_card;
    std::size_t count;
    std::string first;
  } cases[] = {
      {{clara, recent, 120}, "abc", false, 3, ".kobo-images/131/103/abc - N3_FULL.parsed"},
      {{clara, {}, 53}, "abc", false, 4, ".kobo-images/131/103/abc - N3_FULL.parsed"},
      {{clara, recent, 90}, "abc", true, 4, "koboExtStorage/images-cache/131/103/abc - N3_FULL.parsed"},
      {{clara, {2, 4, 1}, 77}, "abc", true, 3, "koboExtStorage/images/abc - N3_FULL.parsed"},
      {{clara, {2, 8, 0}, 120}, {}, false, 3, ".kobo/images/file____mnt_onboard_My_Book_kepub_epub - N3_FULL.parsed"},
      {{clara, {2, 4, 0}, 77}, {}, true, 0},
      {{clara, recent, 76}, {}, true, 0},
      {{tolino, recent, 190}, {}, false, 1, ".kobo-images/file____mnt_onboard_My_Book_kepub_epub"},
      {{tolino, recent, 200}, {}, false, 1, ".kobo-images/file____mnt_onboard_My_Book_kepub.epub"},
      {{tolino, recent, 210}, "../Other.epub", false, 1, ".kobo-images/file____mnt_onboard_My_Book.kepub.epub"}};
  for (const auto& [covers, known_id, on_card, count, first] : cases) {
    const std::string book = "file:///mnt/onboard/My Book.kepub.epub";
    const auto files = covers.files(book, known_id, on_card);
    EXPECT_EQ(files.size(), count) << first;
    EXPECT_EQ(files.empty() ? "" : files[0].path, first);
    const auto removed = covers.all_paths(book, known_id, on_card);
    // A path that is written but not removed would leave a cover behind when its book is deleted.
    for (const CoverFile& file : files) EXPECT_GE(std::ranges::count(removed, file.path), 1) << file.path;
  }
}

TEST(KoboCovers, FitTheScreenAndFillTheLibrarysBoxes) {
  // The header takes 2 + 13 * 4 = 54 bytes, which is also the offset of the pixels. A row has 1200
  // * 3 = 3600 bytes, a multiple of four, and so needs no padding.
  std::string bitmap = "BM";  // 1200 x 1800, grey
  for (const std::uint32_t number : {0, 0, 54, 40, 1200, 1800, 24 << 16 | 1, 0, 0, 0, 0, 0, 0})
    bitmap.append(reinterpret_cast<const char*>(&number), 4);
  bitmap.append(1200 * 1800 * 3, '\x80');

  const auto files = Covers{clara, recent, 120}.files("a", {}, false);
  const auto size = [&](const CoverFile& file) {
    const auto [width, height] = formats::thumbnail::dimensions(render(bitmap, file)).value();
    return std::to_string(width) + " x " + std::to_string(height);
  };
  // Both sizes keep the picture's 2:3: 1448 * 2 / 3 is 965.3, and 355 * 3 / 2 is 532.5, rounded to
  // 533.
  EXPECT_EQ(size(files[0]), "965 x 1448");
  EXPECT_EQ(size(files[1]), "355 x 533");
}

}  // namespace
}  // namespace kobo
