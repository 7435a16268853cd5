/*
 * Unpacks a PNG held in memory through libpng and hands it out row by row. The constructor reads
 * the header for the size and the channels, and the first next_row() sets up the conversions. A
 * plain picture is then read one row per call into the same buffer, an interlaced one as a whole
 * at that first call. Errors of libpng go to the guard that its calls run under.
 */
#include <png.h>

#include <cstring>
#include <vector>

#include "core/formats/image.h"

namespace formats::image {
namespace {

class Png : public Image {
 public:
  explicit Png(ByteView bytes) : rest_(bytes) {
    png_ = png_create_read_struct(
        PNG_LIBPNG_VER_STRING, this,
        [](png_structp png, png_const_charp message) {
          static_cast<Png*>(png_get_error_ptr(png))->guard_.fail(message);
        },
        [](png_structp, png_const_charp) {});
    if (png_ == nullptr) throw FormatError::image("no memory");
    try {
      guard_.run([&] { read_header(); });
    } catch (const FormatError&) {
      // The destructor does not run when a constructor throws, so the structures are freed here.
      png_destroy_read_struct(&png_, &info_, nullptr);
      throw;
    }
  }
  ~Png() override { png_destroy_read_struct(&png_, &info_, nullptr); }

  const std::uint8_t* next_row() override {
    if (rows_.empty()) start();
    if (is_interlaced_) return &rows_[row_size_ * given_++];
    guard_.run([&] { png_read_row(png_, rows_.data(), nullptr); });
    return rows_.data();
  }

 private:
  void read_header() {
    info_ = png_create_info_struct(png_);
    png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX);  // the caller looks at the size
    // Texts and colour profiles, which may unpack to any size, are passed over.
    png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
    png_set_read_fn(png_, this, [](png_structp png, png_bytep to, std::size_t size) {
      auto& rest = static_cast<Png*>(png_get_io_ptr(png))->rest_;
      // libpng counts on getting the full size it asked for, so a short rest must fail before the
      // copy.
      if (rest.size() < size) png_error(png, "the file ends early");
      std::memcpy(to, rest.text().data(), size);
      rest = rest.from(size);
    });
    png_read_info(png_, info_);
    width = png_get_image_width(png_, info_), height = png_get_image_height(png_, info_);
    const int colour = png_get_color_type(png_, info_);
    // Counts the channels as start() will expand them: a palette has the colour bit and gives 3,
    // or 4 with a tRNS chunk; grey with alpha gives 2.
    channels = colour & PNG_COLOR_MASK_COLOR ? 3 : 1;
    if (colour & PNG_COLOR_MASK_ALPHA || png_get_valid(png_, info_, PNG_INFO_tRNS)) ++channels;
    sample_bytes = png_get_bit_depth(png_, info_) == 16 ? 2 : 1;
    is_interlaced_ = png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE;
  }

  void start() {
    int passes = 1;
    guard_.run([&] {
      png_set_expand(png_);
      png_set_scale_16(png_);
      // Gives 7 passes for an interlaced picture, else 1. It must come before the update, which
      // settles the row size.
      passes = png_set_interlace_handling(png_);
      png_read_update_info(png_, info_);
    });
    row_size_ = png_get_rowbytes(png_, info_);
    rows_.resize(is_interlaced_ ? row_size_ * height : row_size_);
    if (!is_interlaced_) return;
    // A pass fills in some of the pixels, so it needs the rows as the earlier passes left them.
    for (int pass = 0; pass < passes; ++pass)
      for (std::uint32_t y = 0; y < height; ++y) {
        core::check(stop);
        guard_.run([&] { png_read_row(png_, &rows_[row_size_ * y], nullptr); });
      }
  }

  Guard guard_;
  ByteView rest_;
  png_structp png_ = nullptr;
  png_infop info_ = nullptr;
  bool is_interlaced_ = false;
  std::size_t row_size_ = 0, given_ = 0;
  std::vector<std::uint8_t> rows_;  // one, or all of an interlaced picture
};

}  // namespace

std::unique_ptr<Image> open_png(ByteView bytes) { return std::make_unique<Png>(bytes); }

}  // namespace formats::image
