/*
 * Decodes BMP pictures row by row from the bytes of the file. The constructor reads the header,
 * and with it the palette or the colour masks, and refuses layouts it does not know. Rows of plain
 * data are then located by arithmetic and converted when asked for. Run-length data has no fixed
 * row positions, so the first call unpacks the whole picture into colour numbers, from which all
 * rows are served.
 */
#include <array>
#include <bit>
#include <vector>

#include "core/formats/image.h"

namespace formats::image {
namespace {

class Bmp : public Image {
 public:
  explicit Bmp(ByteView bytes) : bytes_(bytes) {
    constexpr int info_header = 40, with_alpha = 56;
    const auto size = number(bytes.u32le(14));
    std::int64_t lines = 0;
    // The 12-byte header has 16-bit sizes and no field for the compression, so packing_ stays
    // plain.
    if (size == 12) {
      width = number(bytes.u16le(18)), lines = number(bytes.u16le(20));
      bits_ = number(bytes.u16le(24));
    } else {
      if (size < info_header) fail("the header is not known");
      width = number(bytes.u32le(18)), lines = static_cast<std::int32_t>(number(bytes.u32le(22)));
      bits_ = number(bytes.u16le(28)), packing_ = number(bytes.u32le(30));
    }
    // A negative height means that the top row comes first. It is held in 64 bits, so that even
    // the lowest 32-bit number can be negated.
    is_top_down_ = lines < 0;
    height = static_cast<std::uint32_t>(std::abs(lines));
    if (width == 0 || width > INT32_MAX || height == 0) fail("the size makes no sense");

    const bool is_run_length = (packing_ == run_length_8 && bits_ == 8) || (packing_ == run_length_4 && bits_ == 4);
    const bool has_masks = packing_ == masks || packing_ == masks_and_alpha;
    if (packing_ != plain && !is_run_length && !(has_masks && bits_ >= 16)) fail("the compression is not known");
    if (bits_ <= 8) {
      if (!std::has_single_bit(bits_)) fail("the pixel size is not known");
      // The palette follows the header directly; its entries have three bytes after the short
      // header, else four.
      read_palette(14 + size, size == 12 ? 3 : 4);
    } else if (bits_ == 16 || bits_ == 32) {
      // Without masks in the file, 16-bit pixels have five bits a colour and 32-bit pixels eight,
      // neither with alpha.
      masks_ = bits_ == 16 ? std::array{0x7C00u, 0x3E0u, 0x1Fu, 0u} : std::array{0xFF0000u, 0xFF00u, 0xFFu, 0u};
      // The alpha mask is read only where the header is long enough to hold it or the compression
      // announces it. Otherwise it stays 0 and the rows have three channels.
      const int count = !has_masks ? 0 : size >= with_alpha || packing_ == masks_and_alpha ? 4 : 3;
      for (int i = 0; i < count; ++i) masks_[i] = number(bytes.u32le(14 + info_header + 4 * i));
      if (masks_[3] != 0) channels = 4;
    } else if (bits_ != 24) {
      fail("the pixel size is not known");
    }
  }

  const std::uint8_t* next_row() override {
    if (row_.empty()) {
      row_.resize(std::size_t{width} * channels);
      if (packing_ == run_length_8 || packing_ == run_length_4) read_runs();
    }
    const std::uint64_t line = is_top_down_ ? given_ : height - 1 - given_;
    ++given_;
    std::uint8_t* to = row_.data();
    if (!runs_.empty()) {
      for (std::uint32_t x = 0; x < width; ++x, to += 3) std::ranges::copy(palette_[runs_[line * width + x]], to);
      return row_.data();
    }
    // Stored rows are filled up to a multiple of four bytes: 5 pixels of 24 bits need 15 bytes and
    // take 16. Only the 15 are demanded, so the last row may lack its padding.
    const std::uint64_t size = (std::uint64_t{width} * bits_ + 31) / 32 * 4, begin = start() + line * size;
    const auto from = bytes_.slice(begin, begin + (std::uint64_t{width} * bits_ + 7) / 8);
    if (!from) fail("the data ends early");
    for (std::uint32_t x = 0; x < width; ++x, to += channels) {
      if (bits_ <= 8) {
        const std::uint32_t bit = x * bits_;
        // The leftmost pixel sits in the highest bits. With 4 bits a pixel, x = 3 gives bit 12,
        // which is byte 1 with a shift of 0, its lower half.
        std::ranges::copy(palette_[(*from)[bit / 8] >> (8 - bits_ - bit % 8) & ((1 << bits_) - 1)], to);
      } else if (bits_ == 24) {
        // The file stores blue, green, red; the row wants red first.
        for (int i = 0; i < 3; ++i) to[i] = (*from)[std::uint64_t{x} * 3 + 2 - i];
      } else {
        const std::uint32_t pixel =
            bits_ == 16 ? *from->u16le(std::uint64_t{x} * 2) : *from->u32le(std::uint64_t{x} * 4);
        for (int i = 0; i < channels; ++i) to[i] = sample(pixel, masks_[i]);
      }
    }
    return row_.data();
  }

 private:
  enum : std::uint32_t { plain = 0, run_length_8 = 1, run_length_4 = 2, masks = 3, masks_and_alpha = 6 };

  [[noreturn]] static void fail(const std::string& message) { throw FormatError::image("damaged BMP: " + message); }
  template <class T>
  static std::uint32_t number(std::optional<T> value) {
    if (!value) fail("the header ends early");
    return *value;
  }
  // Scales a colour of any width to 0 to 255. With the mask 0x7C00 the most is 31, so a red of 16
  // becomes 16 * 255 / 31 = 131.
  static std::uint8_t sample(std::uint32_t pixel, std::uint32_t mask) {
    if (mask == 0) return 0;
    const std::uint64_t most = mask >> std::countr_zero(mask);
    return static_cast<std::uint8_t>(((pixel & mask) >> std::countr_zero(mask)) * 255ull / most);
  }
  std::uint64_t start() const { return number(bytes_.u32le(10)); }

  // Fills all 256 entries whatever the pixel size, so every colour number has an entry. Those
  // beyond the real palette hold whatever follows it, but smaller pixels cannot reach them.
  void read_palette(std::uint64_t at, int entry_size) {
    for (auto& colour : palette_) {
      colour = {bytes_[at + 2], bytes_[at + 1], bytes_[at]};
      at += entry_size;
    }
  }

  void read_runs() {
    runs_.resize(std::size_t{width} * height);
    std::uint64_t at = start(), x = 0, y = 0;
    const auto put = [&](std::uint8_t colour) {
      // Pixels beyond the edge are dropped while x still counts on; a run that is too long does
      // not spill into the next line.
      if (x < width && y < height) runs_[y * width + x] = colour;
      ++x;
    };
    const auto half = [&](std::uint8_t pair, int i) -> std::uint8_t {
      return bits_ == 8 ? pair : i % 2 == 0 ? pair >> 4 : pair & 15;
    };
    while (y < height) {
      const auto count = bytes_.u8(at), value = bytes_.u8(at + 1);
      if (!value) fail("the data ends early");
      at += 2;
      if (*count > 0) {
        for (int i = 0; i < *count; ++i) put(half(*value, i));
      } else if (*value == 0) {  // the next line
        x = 0, ++y;
      } else if (*value == 1) {  // the end
        // Pixels that were never set, here or after a jump, keep colour number 0.
        return;
      } else if (*value == 2) {  // a jump
        x += bytes_[at], y += bytes_[at + 1];
        at += 2;
      } else {  // single pixels, filled up to an even number of bytes
        for (int i = 0; i < *value; ++i) put(half(bytes_[at + (bits_ == 8 ? i : i / 2)], i));
        // Three pixels take 2 bytes at 4 bits each, and 4 bytes at 8 bits each.
        at += (*value * bits_ + 15) / 16 * 2;
      }
    }
  }

  ByteView bytes_;
  std::uint32_t bits_ = 0, packing_ = plain;
  bool is_top_down_ = false;
  std::array<std::array<std::uint8_t, 3>, 256> palette_{};
  std::array<std::uint32_t, 4> masks_{};  // red, green, blue, alpha
  std::uint32_t given_ = 0;
  std::vector<std::uint8_t> row_, runs_;  // runs: colour numbers of the whole picture
};

}  // namespace

std::unique_ptr<Image> open_bmp(ByteView bytes) { return std::make_unique<Bmp>(bytes); }

}  // namespace formats::image
