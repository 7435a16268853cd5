#pragma once
#include <cstdint>
#include <optional>
#include <string>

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

Thumbnail generate(ByteView image, const Spec& spec);
std::optional<Size> dimensions(ByteView image);  // never fails

}  // namespace formats::thumbnail
