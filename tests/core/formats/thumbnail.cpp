/*
 * Makes pictures of many kinds in memory, turns them into thumbnails and decodes the resulting
 * JPEG to compare size and pixels. expect_pixels does this for colours and thumbnail_error for
 * failures. Other tests look at the bytes of the JPEG itself, at cancelling, and at the limits on
 * size and on scans. Nearly all pictures are tiny, so that their expected pixels can be worked out
 * by hand.
 */
#include "core/formats/thumbnail.h"

#include <gtest/gtest.h>
#include <webp/encode.h>

#include <array>

#include "core/formats/image.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/image_maker.h"

using namespace formats;
using namespace std::string_literals;

namespace {

using Rgb = std::array<int, 3>;

// As a width or height of the box this sets no limit in practice, so the picture keeps its size.
constexpr std::uint32_t any = UINT32_MAX;

// The pixels of a thumbnail, row by row.
std::vector<Rgb> pixels(const std::string& jpeg) {
  const auto image = image::open_jpeg(jpeg);
  std::vector<Rgb> pixels;
  // next_row is called once for each row, and the inner loop then moves three bytes a pixel until
  // the list holds all rows so far: 2 pixels after the first row of a picture 2 wide, 4 after the
  // second.
  for (std::uint32_t y = 0; y < image->height; ++y)
    for (auto* row = image->next_row(); pixels.size() < (y + 1) * image->width; row += 3)
      pixels.push_back({row[0], row[1], row[2]});
  return pixels;
}

// JPEG loses a little even at quality 100, hence the tolerance of 4 for each channel.
void expect_pixels(const std::string& image, const std::vector<Rgb>& expected, thumbnail::Spec spec = {any, any, 100}) {
  const auto found = pixels(thumbnail::generate(image, spec).jpeg);
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i)
    for (int channel = 0; channel < 3; ++channel)
      EXPECT_NEAR(found[i][channel], expected[i][channel], 4) << "pixel " << i << ", channel " << channel;
}

std::string thumbnail_error(ByteView image) {
  return error_of([&] { thumbnail::generate(image, {100, 100, 80}); });
}

std::string webp(std::string rgba, int width, int height) {
  std::uint8_t* bytes = nullptr;
  // The encoder allocates the output, which is copied into a string before WebPFree releases it.
  // The stride is width * 4, for four bytes a pixel.
  const std::size_t size =
      WebPEncodeLosslessRGBA(reinterpret_cast<std::uint8_t*>(rgba.data()), width, height, width * 4, &bytes);
  const std::string webp(reinterpret_cast<char*>(bytes), size);
  WebPFree(bytes);
  return webp;
}

constexpr Rgb red = {255, 0, 0}, green = {0, 255, 0}, blue = {0, 0, 255}, white = {255, 255, 255};
// The fourth pixel is fully transparent, so it shows as white in a thumbnail.
const std::string four_colours = "\xFF\0\0\xFF\0\xFF\0\xFF\0\0\xFF\xFF\0\0\0\0"s;  // RGBA, as small_gif

}  // namespace

TEST(Thumbnail, StopsWhileItDecodes) {
  std::stop_source stop;
  // The stop is requested before any decoding, so the very first row has to throw.
  stop.request_stop();
  // These are decoded as a whole before their first row.
  const std::string jpeg = plain_jpeg(64, 64, JCS_GRAYSCALE, "\x80", true);
  const std::string interlaced = png(1, 1, 0, std::string(2, '\0'), 8, {}, true);
  for (const auto& picture : {formats::image::open_jpeg(jpeg), formats::image::open_png(interlaced)}) {
    picture->stop = stop.get_token();
    EXPECT_THROW(picture->next_row(), core::Cancelled);
  }
  EXPECT_THROW(formats::thumbnail::generate(small_gif, {9, 9, 80}, stop.get_token()), core::Cancelled);
}

TEST(Thumbnail, FitsTheBoxAndIsNeverEnlarged) {
  struct Case {
    std::uint32_t width, height, box_width, box_height, new_width, new_height;
  };
  // The smaller ratio decides and the other side is rounded up: 1000 x 1500 in 330 x 470 is scaled
  // by 470 / 1500, which makes the width 313.3 and thus 314. No side drops below 1, not even in a
  // box of 0 x 0.
  for (const auto& [width, height, box_width, box_height, new_width, new_height] : {
           Case{300, 400, 330, 470, 300, 400},
           Case{1000, 1500, 330, 470, 314, 470},
           Case{1000, 1500, 470, 330, 220, 330},
           Case{1200, 800, 500, 500, 500, 334},
           Case{2000, 1000, 1000, 500, 1000, 500},
           Case{30, 40, any, any, 30, 40},
           Case{100, 100, 0, 0, 1, 1},
           Case{1, 3000, 10, 10, 1, 10},
       }) {
    const std::string image = plain_png(width, height, 0, "\x80");
    const auto made = thumbnail::generate(image, {box_width, box_height, 80});
    EXPECT_EQ(std::pair(made.width, made.height), std::pair(new_width, new_height));
    const auto size = thumbnail::dimensions(made.jpeg);
    EXPECT_EQ(std::pair(size->width, size->height), std::pair(new_width, new_height));
  }
}

// Each block of the first picture holds two black and two white pixels, so its mean is 510 / 4 =
// 127.5, shown as 128. In the second, 0 stands alone and 100 and 200 average to 150.
TEST(Thumbnail, AveragesBlocksOfPixels) {
  // Columns of black and white; then a picture of three pixels, which fall into blocks of one and two.
  expect_pixels(png(4, 2, 0, "\0\0\xFF\0\xFF\0\0\xFF\0\xFF"s), {{128, 128, 128}, {128, 128, 128}}, {2, 1, 100});
  expect_pixels(png(3, 1, 0, "\0\0\x64\xC8"s), {{0, 0, 0}, {150, 150, 150}}, {2, 1, 100});
}

TEST(Thumbnail, LaysTransparentPicturesOnWhite) {
  // Alpha 128 of 255 leaves 127 parts of the white ground: green and blue become 127 while red
  // stays 255.
  expect_pixels(plain_png(1, 1, 6, "\xFF\0\0\x80"s), {{255, 127, 127}});
  expect_pixels(plain_png(1, 1, 6, "\xFF\0\0\0"s), {white});
  expect_pixels(plain_png(1, 1, 4, "\0\x80"s), {{127, 127, 127}});
}

TEST(Thumbnail, ReadsEveryKindOfPicture) {
  const std::vector<Rgb> corners = {red, green, blue, white};
  const std::string palette = png_chunk("PLTE", "\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0"s);
  // The fourth palette entry is made transparent, which turns its black into white.
  const std::string clear = png_chunk("tRNS", "\xFF\xFF\xFF\0"s);
  // Two bits a pixel: after the filter byte, 0x10 holds the indexes 0 and 1, and 0xB0 holds 2 and
  // 3.
  expect_pixels(png(2, 2, 3, "\0\x10\0\xB0"s, 2, palette + clear), corners);
  // Interlaced, a pass holds the first pixel, the next that beside it, the last the lower row.
  expect_pixels(png(2, 2, 3, "\0\0\0\x40\0\xB0"s, 2, palette + clear, true), corners);
  expect_pixels(plain_png(1, 1, 2, "\xFF\xFF\x80\0\0\0"s.substr(0, 3)), {{255, 255, 128}});
  // Samples of 16 bits come down to 8, so 0x8000 becomes about 128.
  expect_pixels(png(1, 1, 2, "\0\xFF\xFF\x80\0\0\0"s, 16), {{255, 128, 0}});

  expect_pixels(small_gif, corners);
  expect_pixels(webp(four_colours, 2, 2), corners);

  // Blue, green, red; each row is filled up to four bytes and the lowest comes first.
  expect_pixels(bmp(2, 2, 24, 0, 54, "\xFF\0\0\xFF\xFF\xFF\0\0\0\0\xFF\0\xFF\0\0\0"s), corners);
  // The negative height means that rows run from the top. Read with the low byte first, the pixels
  // are 0x7C00 and 0x03E0: five bits of red, then five of green.
  expect_pixels(bmp(2, -1, 16, 0, 54, "\0\x7C\xE0\x03"s), {red, green});
  // Two palette entries, red and green, and 254 blank ones make 1024 bytes; with the 54 of the
  // headers, pixels start at 1078.
  const std::string colours = "\0\0\xFF\0\0\xFF\0\0"s + std::string(1016, '\0');
  // Run-length coded, bottom row first: two pixels of index 1, end of line, one of index 0, one of
  // index 1, end of picture.
  expect_pixels(bmp(2, 2, 8, 1, 1078, colours + "\2\1\0\0\1\0\1\1\0\1"s), {red, green, green, green});
  // Here 0 and 3 announce three literal pixels, packed as half bytes 0, 1, 0 and filled up to two
  // bytes.
  expect_pixels(bmp(3, 1, 4, 2, 1078, colours + "\0\3\1\0\0\1"s), {red, green, red});

  expect_pixels(plain_jpeg(1, 1, JCS_GRAYSCALE, "\x64", false), {{100, 100, 100}});
  // The inks are stored inverted, so 255 means none and 0x80 dims green alone.
  expect_pixels(plain_jpeg(1, 1, JCS_CMYK, "\xFF\x80\xFF\xFF", false), {{255, 128, 255}});
}

TEST(Thumbnail, TakesTheFirstFrameOfAnAnimatedWebP) {
  // Drops the 12 bytes of the RIFF header, since an animation holds the bare picture chunk.
  const std::string frame = webp(four_colours, 2, 2).substr(12);
  // The size is written as one byte and three zeros, so a chunk must stay below 256 bytes. Its
  // length must also be even, as no padding is added.
  const auto chunk = [](std::string_view type, const std::string& bytes) {
    const auto size = static_cast<char>(bytes.size());
    return std::string(type) + size + "\0\0\0"s + bytes;
  };
  // A picture of 4 x 2 whose first frame leaves the left half bare.
  const std::string chunks = chunk("VP8X", "\x12\0\0\0\3\0\0\1\0\0"s) + chunk("ANIM", "\0\0\0\0\0\0"s) +
                             chunk("ANMF", "\1\0\0\0\0\0\1\0\0\1\0\0\0\0\0\0"s + frame);
  // The size in the header also counts the four letters WEBP. The chunks store sizes less one and
  // offsets halved, so the frame's 1 means it starts at x = 2.
  const std::string animated = "RIFF" + std::string(1, static_cast<char>(chunks.size() + 4)) + "\0\0\0WEBP"s + chunks;
  expect_pixels(animated, {white, white, red, green, white, white, blue, white});
}

TEST(Thumbnail, WritesABaselineJpegThatEveryReaderShows) {
  const std::string jpeg = thumbnail::generate(plain_png(20, 10, 0, "\x80"), {any, any, 0}).jpeg;
  EXPECT_EQ(jpeg.substr(0, 20), "\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\2\0\0\1\0\1\0\0"s);
  // The frame header gives a height of 10 before a width of 20, then three components, all at full
  // resolution.
  EXPECT_EQ(jpeg.substr(20, 19), "\xFF\xC0\0\x11\x08\0\x0A\0\x14\3\1\x11\0\2\x11\1\3\x11\1"s);
  std::string order;
  // Starts behind the two bytes that open the file. A segment's length includes its own two bytes
  // but not the marker's: the first is 16 long, so the next begins at 2 + 2 + 16 = 20.
  for (std::size_t at = 2; jpeg.substr(at, 2) != "\xFF\xDA"; at += 2 + *ByteView(jpeg).u16be(at + 2))
    order += jpeg[at + 1];
  EXPECT_EQ(order, "\xE0\xC0\xDB\xDB\xC4\xC4\xC4\xC4");
  EXPECT_EQ(jpeg.substr(39, 6), "\xFF\xDB\0\x43\0\xFF"s);  // the poorest quality
  // A quality above 100 works as the best one: the first table entry is 1, against 255 at quality
  // 0.
  const std::string best = thumbnail::generate(plain_png(20, 10, 0, "\x80"), {any, any, 255}).jpeg;
  EXPECT_EQ(best.substr(39, 6), "\xFF\xDB\0\x43\0\1"s);
}

TEST(Thumbnail, RefusesPicturesThatCostTooMuch) {
  constexpr auto too_large = "input exceeds safety limit: image dimensions or allocation";
  const std::string wide = png(16'385, 2, 0, "");
  EXPECT_EQ(thumbnail_error(wide), too_large);
  // The size of a picture can be read even if it is too large for a thumbnail.
  EXPECT_EQ(thumbnail::dimensions(wide)->width, 16'385);
  // At four bytes a pixel, 16,384 x 8,192 makes exactly 512 MiB and passes this limit, to fail
  // later for lack of pixel data. One row more is refused at once.
  EXPECT_EQ(thumbnail_error(png(16'384, 8'193, 6, "")), too_large);
  EXPECT_TRUE(thumbnail_error(png(16'384, 8'192, 6, "")).starts_with("image error: "));
  EXPECT_EQ(thumbnail_error(bmp(16'384, 16'384, 24, 0, 54, "")), too_large);

  // Every scan of a progressive picture costs as much as the whole picture.
  std::string jpeg = plain_jpeg(16, 16, JCS_GRAYSCALE, "\x80", true);
  EXPECT_EQ(thumbnail_error(with_scans(jpeg, 100)), "no error");
  EXPECT_EQ(thumbnail_error(with_scans(jpeg, 101)), too_large);
}

TEST(Thumbnail, NamesDamageAndNeverCrashes) {
  for (const std::string_view other : {"", "II*\0",
                                       "\0\0\0\x20"
                                       "ftypavif",
                                       "random bytes that are no picture"}) {
    EXPECT_TRUE(thumbnail_error(other).starts_with("image error: ")) << other;
    // Unknown data gives no dimensions here, where generate throws.
    EXPECT_FALSE(thumbnail::dimensions(other));
  }
  for (const std::string& image :
       {png(2, 2, 0, "\0\1\2\0\1\2"s), small_gif, webp(four_colours, 2, 2), bmp(2, 2, 24, 0, 54, std::string(16, 'x')),
        plain_jpeg(20, 20, JCS_RGB, "abc", false)}) {
    // The whole picture must work first, so that the errors below come from the cut alone.
    EXPECT_EQ(thumbnail_error(image), "no error");
    // Cuts stop at three quarters of the file; nothing is required of longer pieces.
    for (std::size_t size = 0; size < image.size() * 3 / 4; ++size)
      EXPECT_TRUE(thumbnail_error(image.substr(0, size)).starts_with("image error: "))
          << size << " bytes of " << image.substr(0, 4);
  }
}
