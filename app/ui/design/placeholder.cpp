#include "app/ui/design/placeholder.h"

#include <algorithm>

#include "core/base/text.h"

namespace app {

static constexpr std::uint32_t cloths[] = {0x6B2E2A, 0x2F4A3A, 0x2B3F5C, 0x7A5A1F,
                                           0x4A4F57, 0x5A3550, 0x245457, 0x3B3631};
static constexpr Color gilt = Color::hex(0xEDDBAD), ivory = Color::hex(0xF5EBD1);

// XORs in and multiplies byte by byte, with unsigned wraparound, so a text has the same colour in
// each run. The cast matters because plain char may be signed, and bytes above 127 would then hash
// differently. Another constant, or another number or order of cloths, recolours existing titles.
int stablePaletteIndex(std::string_view text) {
  if (text.empty()) return 3;
  std::uint64_t hash = 0x14650fb0739d0383;
  for (const char byte : text) hash = (hash ^ static_cast<unsigned char>(byte)) * 0x100000001b3;
  return int(hash % std::size(cloths));
}
Color cloth(std::uint32_t index) { return Color::hex(cloths[index % std::size(cloths)]); }
Color placeholderTint(std::string_view text) { return cloth(std::uint32_t(stablePaletteIndex(text))); }

Font letters(double size, Family family, Weight weight, double tracking) {
  return qvlFixed({.size = size, .weight = weight, .family = family, .tracking = tracking});
}

// At 200 points wide the title has letters of 23, the author of 12, and the rule is 32 by 1.2.
// Below 70 only the first letter remains, of 0.42 times the width.
static View face(const CoverPlaceholder& cover, double width) {
  if (!cover.showsTitle || width < 70) {
    std::string_view title = cover.title;
    // For a blank title the search returns npos; the min then cuts the whole text, where
    // remove_prefix past the end would be undefined.
    title.remove_prefix(std::min(title.find_first_not_of(" \t"), title.size()));
    return Text(core::upper(core::first_letter(title))).font(letters(0.42 * width, Family::serif, Weight::regular));
  }
  const std::string author = core::upper(cover.author.value_or(""));
  return VStack({.gap = 0.05 * width},
                {Text(cover.title).font(letters(0.115 * width, Family::serif, Weight::medium)).lines(5).shrink(0.6),
                 Filled(rectangle(), ivory.opacity(0.7)).frame(0.16 * width, std::max(0.006 * width, 0.5)),
                 If(!author.empty(),
                    [&] {
                      return Text(author)
                          .font(letters(0.06 * width, Family::sans, Weight::medium, 0.006 * width))
                          .lines(2)
                          .shrink(0.7);
                    })})
      .textAlign(Center)
      .padding(Horizontal, 0.14 * width)
      .padding(Vertical, 0.12 * width);
}

View CoverPlaceholder::body() const {
  const Gradient sheen{.stops = {{White.opacity(0.1), 0}, {Clear, 0.5}, {Black.opacity(0.12), 1}}, .to = {1, 1}};
  return Geometry([cover = *this](Size size) {
           return face(cover, size.w)
               .color(ivory)
               .frame(size.w, size.h)
               .border(gilt.opacity(0.55), std::max(0.008 * size.w, 0.5), rectangle(), -0.07 * size.w);
         })
      .background(sheen)
      .background(placeholderTint(title))
      .aspect(QvlTokens::coverAspect)
      .combine()
      .role(Role::image)
      .label(author ? title + ", by " + *author : title);
}

}  // namespace app
