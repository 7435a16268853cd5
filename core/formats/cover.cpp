/*
 * Recognises an image by its first bytes, whatever its name or declared type says, and gives the
 * matching media type and extension.
 */
#include "core/formats/cover.h"

namespace formats {

std::optional<ImageType> sniff_image(ByteView image) {
  if (image.starts_with("\xFF\xD8\xFF")) return ImageType::jpeg;
  if (image.starts_with("\x89PNG\r\n\x1A\n")) return ImageType::png;
  if (image.starts_with("GIF87a") || image.starts_with("GIF89a")) return ImageType::gif;
  // RIFF also holds other kinds of data, such as WAV sound, so the mark at byte 8 has to agree.
  if (image.starts_with("RIFF") && image.has(8, "WEBP")) return ImageType::webp;
  if (image.starts_with("BM") && image.size() >= 26) return ImageType::bmp;
  return {};
}

std::string_view media_type(ImageType type) {
  // Indexed by the enum's value, so the order has to follow ImageType here and in extension().
  constexpr std::string_view types[] = {"image/jpeg", "image/png", "image/gif", "image/webp", "image/bmp"};
  return types[static_cast<int>(type)];
}

std::string_view extension(ImageType type) {
  constexpr std::string_view extensions[] = {"jpg", "png", "gif", "webp", "bmp"};
  return extensions[static_cast<int>(type)];
}

std::optional<CoverImage> cover_from(std::string bytes) {
  const auto type = sniff_image(bytes);
  if (!type) return {};
  return CoverImage{std::move(bytes), *type};
}

}  // namespace formats
