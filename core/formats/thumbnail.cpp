/*
 * Makes a small JPEG out of a picture's bytes, holding rows rather than whole pictures on its own
 * side. `generate` opens the decoder that fits the sniffed format, checks the size, computes the
 * target with `fit`, then pulls rows through `Shrinker` and `flatten` into the JPEG writer. Rows
 * come from the image in order and once, so one reader must take them from top to bottom.
 * `dimensions` and `PixelBudget` stop after opening and use the width and height alone.
 */
#include "core/formats/thumbnail.h"

#include <array>
#include <vector>

#include "core/formats/cover.h"
#include "core/formats/image.h"

namespace formats::thumbnail {
namespace {

constexpr Limit most_pixels_a_side{image::too_large, 16'384};

std::unique_ptr<image::Image> open_picture(ByteView bytes) {
  const auto type = sniff_image(bytes);
  if (!type) throw FormatError::image("the format is not known");
  // The type serves as the index, so this order must match the enumeration that `sniff_image`
  // returns.
  constexpr std::array openers = {image::open_jpeg, image::open_png, image::open_gif, image::open_webp,
                                  image::open_bmp};
  return openers[static_cast<int>(*type)](bytes);
}

// Rounded up, so that one side is the box's and the other the smallest that keeps the proportions.
Size fit(std::uint64_t width, std::uint64_t height, const Spec& box) {
  // 333 rows of a picture 1000 wide, shrunk to a width of 100, give (33300 + 999) / 1000 = 34.
  const auto shrunk = [](std::uint64_t side, std::uint64_t to, std::uint64_t from) {
    return static_cast<std::uint32_t>((side * to + from - 1) / from);
  };
  if (width <= box.max_width && height <= box.max_height)
    return {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
  const std::uint32_t box_width = std::max(box.max_width, 1u), box_height = std::max(box.max_height, 1u);
  // Compares the proportions without fractions: 400 x 1000 in a box of 200 x 200 gives 80000 <
  // 200000, so the height fills the box and the width becomes 80.
  if (width * box_height < height * box_width) return {shrunk(width, box_height, height), box_height};
  return {box_width, shrunk(height, box_width, width)};
}

// Each pixel that it gives is the average of a block of the picture's pixels.
class Shrinker {
 public:
  Shrinker(image::Image& image, Size to)
      : image_(image), to_(to), sums_(std::size_t{image.width} * image.channels), row_(to.width * image.channels) {}

  const std::uint8_t* next_row() {
    // Neighbouring blocks share their bounds, so no row is lost or read twice: 10 rows made into 4
    // are cut at 0, 2, 5, 7 and 10.
    const std::uint64_t begin = made_ * image_.height / to_.height, end = ++made_ * image_.height / to_.height;
    std::ranges::fill(sums_, 0);
    for (std::uint64_t y = begin; y < end; ++y) {
      core::check(image_.stop);
      const std::uint8_t* from = image_.next_row();
      for (std::size_t i = 0; i < sums_.size(); ++i) sums_[i] += from[i];
    }
    std::uint8_t* out = row_.data();
    const std::uint32_t* from = sums_.data();
    for (std::uint64_t x = 0; x < to_.width; ++x) {
      const std::uint64_t columns = (x + 1) * image_.width / to_.width - x * image_.width / to_.width;
      // Blocks can differ by a row or a column, so the divisor is counted anew for each.
      const std::uint64_t pixels = columns * (end - begin);
      std::uint64_t totals[4] = {};
      for (std::uint64_t column = 0; column < columns; ++column)
        for (int channel = 0; channel < image_.channels; ++channel) totals[channel] += *from++;
      for (int channel = 0; channel < image_.channels; ++channel)
        *out++ = static_cast<std::uint8_t>((totals[channel] + pixels / 2) / pixels);
    }
    return row_.data();
  }

 private:
  image::Image& image_;
  const Size to_;
  std::uint64_t made_ = 0;
  std::vector<std::uint32_t> sums_;  // of the columns of one row of blocks
  std::vector<std::uint8_t> row_;
};

// Over opaque white.
void flatten(const std::uint8_t* from, int channels, std::vector<std::uint8_t>& rgb) {
  // Grey pictures have one or two channels, and their first one then serves as red, green and
  // blue.
  const int green = channels > 2 ? 1 : 0, blue = green * 2;
  for (std::size_t i = 0; i < rgb.size(); i += 3, from += channels) {
    // An even number of channels means that the last one is alpha.
    const std::uint32_t alpha = channels % 2 == 0 ? from[channels - 1] : 255;
    const auto mixed = [&](int channel) {
      return static_cast<std::uint8_t>((from[channel] * alpha + 255 * (255 - alpha) + 127) / 255);
    };
    rgb[i] = mixed(0), rgb[i + 1] = mixed(green), rgb[i + 2] = mixed(blue);
  }
}

}  // namespace

Thumbnail generate(ByteView bytes, const Spec& spec, const core::Stop& stop) {
  const auto image = open_picture(bytes);
  image->stop = stop;
  most_pixels_a_side.check(std::max(image->width, image->height));
  // Checked before a row is decoded; the limit on the sides keeps this product far from
  // overflowing.
  image::most_memory.check(std::uint64_t{image->width} * image->height * image->channels * image->sample_bytes);

  const Size size = fit(image->width, image->height, spec);
  const bool is_shrunk = size.width != image->width || size.height != image->height;
  Shrinker shrinker(*image, size);
  image::JpegWriter jpeg(size.width, size.height, std::clamp<int>(spec.quality, 1, 100));
  std::vector<std::uint8_t> rgb(std::size_t{size.width} * 3);
  for (std::uint32_t y = 0; y < size.height; ++y) {
    core::check(stop);
    flatten(is_shrunk ? shrinker.next_row() : image->next_row(), image->channels, rgb);
    jpeg.add_row(rgb.data());
  }
  return {jpeg.finish(), size.width, size.height};
}

std::optional<Size> dimensions(ByteView bytes) {
  try {
    const auto image = open_picture(bytes);
    return Size{image->width, image->height};
  } catch (const FormatError&) { return {}; }
}

void PixelBudget::take(ByteView image) {
  // A picture that cannot be opened counts as 0 x 0 and costs nothing.
  const Size size = dimensions(image).value_or(Size());
  const std::uint64_t pixels = std::uint64_t{size.width} * size.height;
  // Must come before the subtraction, which would otherwise wrap around to a huge budget.
  Limit{"pixels of the book", left_}.check(pixels);
  left_ -= pixels;
}

}  // namespace formats::thumbnail
