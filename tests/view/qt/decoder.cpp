/*
 * Makes pictures in memory or in a file, has them decoded, and checks size, colour and the answer
 * to bad input. Answers arrive through a callback, so a test waits with settle_until before it
 * looks. The pictures are computed here, which lets the expected sizes and colours be worked out
 * by hand.
 */
#include "view/decoder.h"

#include <gtest/gtest.h>
#include <webp/encode.h>

#include <QBuffer>
#include <QCoreApplication>
#include <QImage>

#include "tests/support/folder.h"
#include "tests/view/qt/settle.h"
#include "view/qt/bitmap.h"
#include "view/qt/services.h"

using namespace view;

// Red runs through 200 to 239 across the picture, so its mean is about 219 in each format, even
// after lossy coding. WebP goes through libwebp, whose buffer has to be copied before WebPFree;
// the others are written by Qt.
static std::string encoded(const char* format, int w, int h) {
  QImage image(w, h, QImage::Format_RGB32);
  for (int y = 0; y < h; ++y)
    for (int x = 0; x < w; ++x) image.setPixel(x, y, qRgb(200 + x * 7 % 40, 40 + y * 5 % 20, 90));
  if (std::string(format) == "webp") {
    uint8_t* out = nullptr;
    const size_t n = WebPEncodeBGRA(image.constBits(), w, h, int(image.bytesPerLine()), 90, &out);
    const std::string bytes(reinterpret_cast<char*>(out), n);
    WebPFree(out);
    return bytes;
  }
  QByteArray bytes;
  QBuffer buffer(&bytes);
  image.save(&buffer, format);
  return bytes.toStdString();
}

// The decoder is held until the answer has come.
static Decoded decode(const std::string& bytes, Size most = {400, 400}) {
  const auto decoder = makeDecoder();
  std::optional<Decoded> answer;
  decoder->bytes(bytes, most, [&](const Decoded& decoded) { answer = decoded; });
  settle_until([&] { return answer.has_value(); });
  return *answer;
}

TEST(Decoder, GivesAPictureOfAtMostTheSizeAskedFor) {
  for (const char* format : {"jpg", "png", "webp"}) {
    const std::string bytes = encoded(format, 600, 900);
    const Decoded small = decode(bytes, {200, 200});
    ASSERT_TRUE(small.picture) << format;
    // The height decides: 600 by 900 scaled by 200/900 is 133 by 200. A larger limit does not
    // enlarge the picture.
    EXPECT_EQ(small.size, (Size{133, 200}));
    EXPECT_NEAR(small.mean >> 16, 219, 6);
    EXPECT_EQ(decode(bytes, {2000, 2000}).size, (Size{600, 900}));
  }
}

TEST(Decoder, WhatWouldLoseMuchInItsPlaceStandsWholeInIt) {
  support::Folder folder;
  const std::string path = folder / "cover.png";
  // A place 300 high at 2/3 is 200 wide. 675 by 900 is close enough to keep its own shape, at 225
  // wide; the square and the strip are fitted whole into 200 by 300.
  const struct {
    int w, h;
    Size shown;
    bool whole;
  } cases[] = {{600, 900, {200, 300}, false},
               {675, 900, {225, 300}, false},
               {600, 600, {200, 300}, true},
               {40, 10, {200, 300}, true}};
  for (const auto& c : cases) {
    QImage image(c.w, c.h, QImage::Format_RGB32);
    image.fill(Qt::white);
    for (int x = 0; x < c.w / 5; ++x)
      for (int y = 0; y < c.h; ++y) image.setPixelColor(x, y, Qt::red);
    ASSERT_TRUE(image.save(QString::fromStdString(path)));
    const auto decoder = makeDecoder();
    std::optional<Decoded> answer;
    decoder->file(path, {300, 300}, 2.0 / 3, [&](const Decoded& decoded) { answer = decoded; });
    settle_until([&] { return answer.has_value(); });
    EXPECT_EQ(answer->size, c.shown) << c.w;
    const QImage& shown = answer->picture->image;
    // The square becomes 200 by 200, from y 50 to 250, so (3, 150) lies in its red fifth and (3,
    // 3) in the margin, filled with the mean colour.
    EXPECT_EQ(shown.pixelColor(3, 150), Qt::red) << c.w;
    EXPECT_EQ(shown.pixel(3, 3) & 0xFFFFFF, c.whole ? answer->mean : 0xFF0000) << c.w;
  }
}

TEST(Decoder, BadFilesGiveNoPicture) {
  // 8001 times 8000 is 64,008,000, just above 64 million, at one bit a pixel.
  QImage black(8001, 8000, QImage::Format_Mono);  // sound, and small as a file
  black.fill(0);
  QByteArray huge;
  QBuffer buffer(&huge);
  black.save(&buffer, "png");
  const std::string jpg = encoded("jpg", 300, 300), png = encoded("png", 300, 300), webp = encoded("webp", 300, 300);
  const std::pair<const char*, std::string> cases[] = {{"empty", ""},
                                                       {"text", "not a picture"},
                                                       {"64 million pixels", huge.toStdString()},
                                                       {"cut jpeg", jpg.substr(0, jpg.size() / 2)},
                                                       {"cut png", png.substr(0, png.size() / 2)},
                                                       {"cut webp", webp.substr(0, webp.size() / 2)},
                                                       {"half a header", png.substr(0, 20)}};
  for (const auto& [name, bytes] : cases) EXPECT_FALSE(decode(bytes).picture) << name;
}

TEST(Decoder, WhatWasCancelledIsNotAnswered) {
  const auto decoder = makeDecoder();
  bool first = false, second = false;
  // The trailing call runs the returned cancel at once.
  decoder->bytes(encoded("png", 50, 50), {50, 50}, [&](const Decoded&) { first = true; })();
  decoder->bytes(encoded("png", 50, 50), {50, 50}, [&](const Decoded&) { second = true; });
  // Waits for the work to end, so a wrongly sent answer would have arrived.
  settle_until([] { return !decoding(); });
  EXPECT_FALSE(first);
  EXPECT_TRUE(second);
}
