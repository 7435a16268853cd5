#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/formats/bytes.h"

namespace formats {

enum class ImageType { jpeg, png, gif, webp, bmp };

std::optional<ImageType> sniff_image(ByteView image);
std::string_view media_type(ImageType type);  // "image/jpeg"
std::string_view extension(ImageType type);   // "jpg"

struct CoverImage {
  std::string bytes;  // as they stand in the book
  ImageType type = ImageType::jpeg;
};

// An image with its type, when it is one that we know.
std::optional<CoverImage> cover_from(std::string bytes);

}  // namespace formats
