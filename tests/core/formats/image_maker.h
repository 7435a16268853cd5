/*
 * Writes small PNG, JPEG, GIF and BMP files into strings for tests of image reading. The PNG and
 * BMP builders put the given fields into the headers unchecked, so a test can describe a picture
 * that its data does not match. The JPEG comes from libjpeg, and a second function lengthens it by
 * repeating its last scan. The results own their bytes and nothing is written to disk.
 */
#pragma once
#include <zlib.h>

#include <cstdint>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

#include <jpeglib.h>

#include "core/formats/bytes.h"

// Pictures whose every field a test may choose. Pixels are bytes as the format stores them.

inline std::string png_chunk(std::string_view type, std::string_view bytes) {
  std::string chunk;
  // The length counts only the data, not the type or the checksum.
  formats::append_u32be(chunk, bytes.size());
  chunk.append(type).append(bytes);
  // The checksum covers type and data but not the length, so it starts 4 bytes in.
  const auto crc = crc32(0, reinterpret_cast<const Bytef*>(chunk.data()) + 4, chunk.size() - 4);
  formats::append_u32be(chunk, crc);
  return chunk;
}

// `colour`: 0 grey, 2 RGB, 3 palette, 4 grey and alpha, 6 RGBA. `rows`: each begins with its filter, 0.
inline std::string png(std::uint32_t width, std::uint32_t height, int colour, std::string_view rows, int bits = 8,
                       std::string_view chunks = {}, bool is_interlaced = false) {
  std::string header, packed(compressBound(rows.size()), '\0');
  formats::append_u32be(header, width), formats::append_u32be(header, height);
  header += {static_cast<char>(bits), static_cast<char>(colour), 0, 0, static_cast<char>(is_interlaced)};
  // Goes in as the room available and comes back as the packed length, which is why only that part
  // of the buffer is written below.
  uLongf size = packed.size();
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(rows.data()), rows.size());
  // Extra chunks stand between IHDR and IDAT, where a palette has to be.
  return "\x89PNG\r\n\x1A\n" + png_chunk("IHDR", header) + std::string(chunks) +
         png_chunk("IDAT", packed.substr(0, size)) + png_chunk("IEND", "");
}

// A picture of one colour, given by the bytes of a pixel.
inline std::string plain_png(std::uint32_t width, std::uint32_t height, int colour, std::string_view pixel) {
  std::string row(1, '\0'), rows;
  for (std::uint32_t x = 0; x < width; ++x) row += pixel;
  for (std::uint32_t y = 0; y < height; ++y) rows += row;
  return png(width, height, colour, rows);
}

// The number of bytes in the pixel becomes the number of components, so it must suit the colour
// space: 3 for RGB, 1 for grey.
inline std::string plain_jpeg(int width, int height, J_COLOR_SPACE space, std::string_view pixel, bool is_progressive) {
  jpeg_compress_struct codec{};
  jpeg_error_mgr errors;
  codec.err = jpeg_std_error(&errors);
  jpeg_create_compress(&codec);
  // With a null pointer and size 0, libjpeg allocates the buffer itself. Both variables hold the
  // result only after jpeg_finish_compress, and the caller has to free it.
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&codec, &bytes, &size);
  codec.image_width = width, codec.image_height = height;
  codec.input_components = static_cast<int>(pixel.size()), codec.in_color_space = space;
  // The defaults depend on the input colour space, so that is set before. The progressive script
  // comes after, or the defaults would undo it.
  jpeg_set_defaults(&codec);
  if (is_progressive) jpeg_simple_progression(&codec);
  jpeg_start_compress(&codec, TRUE);
  std::string row;
  for (int x = 0; x < width; ++x) row += pixel;
  auto* line = reinterpret_cast<JSAMPROW>(row.data());
  for (int y = 0; y < height; ++y) jpeg_write_scanlines(&codec, &line, 1);
  jpeg_finish_compress(&codec);
  jpeg_destroy_compress(&codec);
  const std::string jpeg(reinterpret_cast<const char*>(bytes), size);
  std::free(bytes);
  return jpeg;
}

// With the last scan of the picture written again until there are so many.
inline std::string with_scans(const std::string& progressive_jpeg, int count) {
  const std::string_view mark = "\xFF\xDA";
  // The last scan runs from its marker to the end mark, whose two bytes are left out here and
  // added again at the end.
  const std::size_t last = progressive_jpeg.rfind(mark), end = progressive_jpeg.size() - 2;
  int scans = 0;
  for (std::size_t at = 0; (at = progressive_jpeg.find(mark, at)) != std::string::npos; ++at) ++scans;
  std::string jpeg = progressive_jpeg.substr(0, end);
  // With 10 scans and a count of 12, two copies are added. If there are enough already, the
  // picture stays as it was.
  for (; scans < count; ++scans) jpeg += progressive_jpeg.substr(last, end - last);
  return jpeg + "\xFF\xD9";
}

// 2 x 2 pixels: red, green; blue, clear.
inline const std::string small_gif = [] {
  // The lengths are given because the parts contain zero bytes, at which a plain literal would
  // end.
  const std::string_view parts[] = {{"GIF89a\2\0\2\0\x91\0\0", 13},
                                    {"\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0", 12},
                                    {"!\xF9\4\1\0\0\3\0", 8},
                                    {",\0\0\0\0\2\0\2\0\0", 10},
                                    {"\2\3\x44\x34\x05\0;", 7}};
  std::string gif;
  for (const auto part : parts) gif += part;
  return gif;
}();

// `rest`: what follows the header of 40 bytes, which `pixels_at` counts from the file's start.
inline std::string bmp(std::int32_t width, std::int32_t height, int bits, int packing, std::uint32_t pixels_at,
                       std::string_view rest) {
  std::string file = "BM";
  // Lowest byte first, as BMP wants it: 258 in two bytes becomes 2, 1. A negative height keeps its
  // two's complement bits.
  const auto put = [&](std::uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) file += static_cast<char>(value >> 8 * i);
  };
  // The 8 zeros stand for the file size and the reserved fields.
  file.append(8, 0), put(pixels_at, 4), put(40, 4), put(width, 4), put(height, 4), put(1, 2), put(bits, 2),
      put(packing, 4);
  // The fields above fill 20 of the header's 40 bytes and these zeros the rest. `rest` thus begins
  // at byte 54, the right `pixels_at` when no palette comes first.
  file.append(20, 0);
  return file.append(rest);
}
