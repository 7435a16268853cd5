/*
 * Makes an image in one of several formats from the input, has a thumbnail generated from it, and
 * checks the thumbnail's size. The first byte picks the format, and the next three give width,
 * height and one more choice, whose meaning depends on the format.
 */
#include "core/formats/thumbnail.h"

#include <cstdlib>

#include "core/formats/error.h"
#include "tests/core/formats/image_maker.h"
#include "tests/fuzz/input.h"

namespace {

// Headers that let the decoders come as far as the pixels.
std::string picture(Input input) {
  const int kind = input.byte() % 8, width = input.byte(), height = input.byte(), choice = input.byte();
  if (kind == 0) {
    // One byte makes three choices: 137 gives colour type 3 (137 % 5 is 2), 4 bits (137 / 5 % 5 is
    // 2) and, being over 127, true for the last argument.
    constexpr int colours[] = {0, 2, 3, 4, 6}, bits[] = {1, 2, 4, 8, 16};
    const auto chunks = png_chunk("PLTE", input.text()) + png_chunk("tRNS", input.text());
    return png(width, height, colours[choice % 5], input.rest(), bits[choice / 5 % 5], chunks, choice > 127);
  }
  // The height runs from -128 to 127, as a BMP with a negative height stores its rows from the top
  // down.
  if (kind == 1) return bmp(width, height - 128, choice % 33, choice / 33, 54, input.rest());
  if (kind == 2) return small_gif.substr(0, choice % 45) + std::string(input.rest());
  if (kind == 3) {
    // Static, so the encoder runs once and not for every input.
    static const std::string jpegs[] = {plain_jpeg(20, 20, JCS_RGB, "abc", false),
                                        plain_jpeg(20, 20, JCS_RGB, "abc", true),
                                        plain_jpeg(9, 9, JCS_CMYK, "abcd", false)};
    // A copy is damaged, so the next input starts from a sound picture again.
    std::string jpeg = jpegs[choice % 3];
    while (input.has_more()) jpeg[(input.byte() << 8 | input.byte()) % jpeg.size()] = static_cast<char>(input.byte());
    return jpeg;
  }
  if (kind == 4) {
    const std::string_view types[] = {"VP8 ", "VP8L", "VP8X", "ANMF"};
    // The length is given because the text has NULs in it.
    std::string webp("RIFF\xFF\0\0\0WEBP", 12);
    for (int type = choice; input.has_more(); type = input.byte()) {
      const auto chunk = input.text();
      webp += types[type % 4];
      // RIFF wants the size with its lowest byte first, and the padding byte below is not counted
      // in it.
      for (int i = 0; i < 4; ++i) webp += static_cast<char>(chunk.size() >> 8 * i);
      webp.append(chunk).append(chunk.size() % 2, '\0');
    }
    return webp;
  }
  return std::string(input.rest());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace formats;
  const std::string image = picture({data, size});
  const auto found = thumbnail::dimensions(image);
  // Multiplied in 64 bits, since the product of two large sides could overflow.
  if (found && std::uint64_t{found->width} * found->height > 1 << 20) return 0;  // slow under the sanitizers
  try {
    const auto made = thumbnail::generate(image, {50, 60, 80});
    const auto read = thumbnail::dimensions(made.jpeg);
    // An image that gave a thumbnail must have had dimensions that could be read, and the
    // thumbnail must fit into 50 by 60.
    if (!found || made.width > 50 || made.height > 60) std::abort();
    if (!read || read->width != made.width || read->height != made.height) std::abort();
  } catch (const FormatError&) {}
  return 0;
}
