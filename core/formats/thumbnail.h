#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/base/stop.h"
#include "core/formats/bytes.h"

namespace formats::thumbnail {

struct Spec {
  std::uint32_t max_width = 0, max_height = 0;  // the box that the result fits in
  std::uint8_t quality = 0;                     // 1 to 100
};

struct Thumbnail {
  std::string jpeg;
  std::uint32_t width = 0, height = 0;
};

struct Size {
  std::uint32_t width = 0, height = 0;
};

Thumbnail generate(ByteView image, const Spec& spec, const core::Stop& stop = {});
std::optional<Size> dimensions(ByteView image);  // never fails

// The pixels that may be decoded for one book, in proportion to its size: a few bytes can stand for very many of them.
class PixelBudget {
 public:
  explicit PixelBudget(std::uint64_t book_size) : left_(50'000'000 + 2'000 * book_size) {}

  void take(ByteView image);  // throws FormatError when there are not enough left for it

 private:
  std::uint64_t left_;
};

}  // namespace formats::thumbnail
