/*
 * Picks a cover for a PDF: the JPEG with the largest area among the pictures that the first page's
 * resources name. It goes down the page tree to those resources, passes over other formats and
 * what looks like a logo, and compares the rest by their declared sizes. The bytes are returned as
 * they stand in the file unless the picture is for print, in which case it is encoded anew.
 */
#include <algorithm>
#include <limits>

#include "core/formats/image.h"
#include "core/formats/pdf/document.h"
#include "core/formats/pdf/metadata.h"

namespace formats::pdf {
namespace {

constexpr int most_nodes = 64;
constexpr std::size_t most_pictures = 4096;

// What the first page may draw. A page inherits it from the nodes above.
Object first_page_resources(Document& document) {
  Object node = document.get_resolved(document.catalog(), "Pages");
  Object resources = document.get_resolved(node, "Resources");
  // The limit ends a tree whose first children lead in a circle. The resources found up to then
  // are still used.
  for (int level = 0; level < most_nodes; ++level) {
    const Object* type = node.dict() ? get(*node.dict(), "Type") : nullptr;
    if (type && type->is_name("Page")) break;
    const Object kids = document.get_resolved(node, "Kids");
    if (!kids.array() || kids.array()->empty()) return {};
    node = document.resolve(kids.array()->front());
    Object own = document.get_resolved(node, "Resources");
    // The nearest dictionary replaces the inherited one as a whole; the two are not merged. A
    // stream is refused because it has a dictionary too.
    if (own.dict() && !own.stream()) resources = std::move(own);
  }
  return resources;
}

bool is_jpeg(const Stream& stream) {
  const Object *type = get(*stream.dict, "Subtype"), *filter = get(*stream.dict, "Filter");
  // A list of one filter means the same as its name alone. With more, the stored bytes are not yet
  // a JPEG.
  if (filter && filter->array() && filter->array()->size() == 1) filter = &filter->array()->front();
  return type && type->is_name("Image") && filter && filter->is_name("DCTDecode") &&
         sniff_image(stream.data) == ImageType::jpeg;
}

std::int64_t side_of(const Stream& picture, std::string_view key) {  // 0: not known
  const Object* value = get(*picture.dict, key);
  return value ? value->number().value_or(0) : 0;
}

// As a cover it would be cut to a few letters, or a blur.
bool is_logo(const Stream& picture, bool is_beside_text) {
  constexpr std::int64_t least_side = 350;
  const std::int64_t width = side_of(picture, "Width"), height = side_of(picture, "Height");
  // A picture of 800 by 300 is a logo (400 > 300), one of 700 by 350 is not. Beside text, 300 by
  // 200 is one as well. Unknown sides never make a logo.
  return width > 0 && height > 0 && (width / 2 > height || (is_beside_text && std::max(width, height) < least_side));
}

std::int64_t area_of(const Stream& picture) {
  const std::int64_t width = side_of(picture, "Width"), height = side_of(picture, "Height");
  std::int64_t area = 0;
  if (!__builtin_mul_overflow(width, height, &area)) return area;
  using Area = std::numeric_limits<std::int64_t>;
  // The sides come from the file and can be huge. A product that doesn't fit becomes the limit on
  // its own side of zero, so the comparison still orders it.
  return (width < 0) == (height < 0) ? Area::max() : Area::min();
}

// A picture for print says how much ink there is, which other programs take for how little.
std::string shown_everywhere(Document& document, const Object& picture) {
  std::string jpeg(picture.stream()->data.text());
  try {
    const auto image = image::open_jpeg(jpeg);
    if (!image->is_for_print) return jpeg;
    // Checked before decoding, at four bytes a pixel. Failure here, as in the decoding, gives back
    // the original bytes.
    image::most_memory.check(std::uint64_t{image->width} * image->height * 4);
    const Object decode = document.get_resolved(picture, "Decode");
    // A "Decode" that starts with 1 turns the meaning of the samples around.
    image->counts_ink = !decode.array() || decode.array()->empty() || decode.array()->front().number() != 1;
    image::JpegWriter writer(image->width, image->height, 90);
    for (std::uint32_t y = 0; y < image->height; ++y) writer.add_row(image->next_row());
    return writer.finish();
  } catch (const FormatError&) { return jpeg; }
}

}  // namespace

std::optional<CoverImage> extract_cover(ByteView file) {
  Document document(file);
  const Object resources = first_page_resources(document), pictures = document.get_resolved(resources, "XObject");
  const bool has_text = !document.get_resolved(resources, "Font").is_null();
  Object largest;
  std::int64_t largest_area = 0;
  const std::size_t count = pictures.dict() ? std::min(pictures.dict()->size(), most_pictures) : 0;
  for (std::size_t i = 0; i < count; ++i) {
    const Object picture = document.resolve((*pictures.dict())[i].second);
    if (!picture.stream() || !is_jpeg(*picture.stream()) || is_logo(*picture.stream(), has_text)) continue;
    const std::int64_t area = area_of(*picture.stream());
    // The first candidate is taken even when its area is 0, and of equal ones the earlier stays.
    if (!largest.is_null() && area <= largest_area) continue;
    largest = picture;
    largest_area = area;
  }
  // Lookups pass over errors, so a spent budget would otherwise look like a file without pictures.
  document.budget().check();
  if (largest.is_null()) return {};
  return CoverImage{shown_everywhere(document, largest), ImageType::jpeg};
}

}  // namespace formats::pdf
