/*
 * Builds the common skeleton of a page: a scrolling column on a wash of colour, with the picture,
 * buttons and paragraphs that go into it. PageFrame first makes its tint readable, then waits for
 * the size it gets, decides between wide and compact, and hands that choice to `parts`. PageHero
 * and HeroActions take the same flag, so a page should pass it on to them unchanged. coverTint
 * supplies a colour that suits `PageFrame::tint`.
 */
#include "app/ui/design/page_frame.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "app/ui/design/covers.h"
#include "app/ui/design/placeholder.h"

namespace app {

// Mixes each 8-bit channel on its own: `part` 0 gives `from`, 1 gives `to`, and 0x00 to 0xFF at
// 0.5 gives 0x80. Outside 0 to 1 a channel could spill into its neighbours.
static std::uint32_t mixed(std::uint32_t from, std::uint32_t to, double part) {
  std::uint32_t out = 0;
  for (const int shift : {0, 8, 16}) {
    const double a = from >> shift & 255, b = to >> shift & 255;
    out |= std::uint32_t(std::lround(a + (b - a) * part)) << shift;
  }
  return out;
}

// Moves the tint towards white for light windows and black for dark ones, in steps of 5%, and
// takes the first that passes. A tint that already passes returns unchanged at step 0; if even 95%
// fails, it becomes plain white or black. The alpha stays as it was, since the test already counts
// it in.
Color readableTint(Color tint) {
  constexpr double atFirstWords = 0.27;  // of the wash below
  const auto fitted = [&](std::uint32_t rgb, bool dark) {
    const auto isReadable = [&](std::uint32_t next) {
      // One tint serves all four palettes, so the worst of them decides, and within each the
      // weaker of the accent and the secondary ink.
      return std::ranges::all_of(
          std::array{QvlPalette::standard, QvlPalette::ink, QvlPalette::oled, QvlPalette::library},
          [&](QvlPalette palette) {
            const Theme theme = colours(QvlTheme::system, palette, dark);
            const auto of = [&](ColorRole role) { return theme.roles[int(role)].rgb; };
            const std::uint32_t ground = mixed(of(ColorRole::paper), next, atFirstWords * tint.alpha);
            return std::min(contrast(ground, of(ColorRole::accent)), contrast(ground, of(ColorRole::inkSecondary))) >=
                   4.5;
          });
    };
    const std::uint32_t end = dark ? 0x000000 : 0xFFFFFF;
    for (int step = 0; step < 20; ++step)
      if (const std::uint32_t next = mixed(rgb, end, step / 20.0); isReadable(next)) return next;
    return end;
  };
  return Color::pair(fitted(tint.light, false), fitted(tint.dark, true), tint.alpha);
}

View PageFrame::body() const {
  // The closure works on a copy of the frame, as it runs once the size is known. Inside it `tint`
  // means the readable colour, which hides the member of that name.
  return Geometry([*this, tint = readableTint(tint)](Size size) {
           const bool wide = size.w >= widePage;
           // Zero stands for no index: it takes away both the column's extra padding and the
           // overlay.
           const double indexWidth = wide && index ? 168 : 0;
           const View wash =
               Filled({}, Gradient{.stops = {{tint.opacity(0.3), 0}, {tint.opacity(0.1), 0.5}, {tint.opacity(0), 1}}});
           const View column = VStack({.gap = QvlSpace::xxl, .align = Leading}, parts(wide))
                                   .fillWidth(Leading)
                                   .padding(Horizontal, wide ? QvlSpace::pageWide : QvlSpace::pageCompact)
                                   .padding(Bottom, QvlSpace::xxl)
                                   .limit({.max_w = QvlTokens::pageWidth})
                                   .fillWidth()
                                   .padding(Leading, indexWidth)
                                   .background(wash.frame(Ideal, wide ? depth : narrowDepth), Top);
           // The wash belongs to the column and scrolls with it; the index lies over the Scroll
           // itself and so stays.
           return Scroll(Axis::vertical, column, {.to = scrollTo, .toward = Top})
               .overlay(If(indexWidth > 0, [&] { return index.frame(indexWidth, Ideal, Leading).padding(Top, 48); }),
                        TopLeading);
         })
      .background(QvlColor::paper);
}

// No store, no key or no tint yet all lead to the colour that CoverPlaceholder has for the same
// title, so page and placeholder match until the cover is there.
Color coverTint(const std::optional<core::Id>& book, const std::optional<core::Id>& work, const std::string& title) {
  CoverStore* const store = covers;
  const auto key = store ? store->keyOf(book, work) : std::nullopt;
  const auto tint = key ? store->slot(*key, interface::CoverSize::cover).tint.get() : std::nullopt;
  return tint.value_or(placeholderTint(title));
}

View PageHero(bool wide, const View& picture, const Views& lines, double most) {
  const Align align = wide ? Leading : Center;
  const View text = VStack({.gap = 12, .align = align}, lines).textAlign(align);
  if (!wide) return VStack({.gap = 24}, {picture, text}).fillWidth().padding(Top, 24);
  return HStack({.gap = 32, .align = Bottom},
                {picture, text.limit({.max_w = most, .align = Leading}).padding(Bottom, 8), Spacer()})
      .padding(Top, 48);
}

View HeroActions(bool wide, const View& first, const View& second) {
  constexpr double gap = 12;
  const View row = HStack({.gap = gap}, {first, second});
  const View rows = VStack({.gap = gap, .align = wide ? Leading : Center},
                           {HStack({.gap = gap}, {first}), If(second, [&] { return HStack({.gap = gap}, {second}); })});
  // Tried in this order, so the Flow comes last, for when even two rows are too wide.
  return FirstThatFits(Axis::horizontal, {row, rows, Flow(gap, {first, second})});
}

View Paragraphs::body() const {
  Views shown;
  for (const std::string& paragraph : paragraphs)
    if (expanded || shown.size() < preview)
      shown.push_back(Text(paragraph).serif(Body).color(QvlColor::ink).selectable().fixed(false, true));
  // With `preview` 2, three paragraphs show two and a toggle; two show both and no toggle.
  const View toggle = If(paragraphs.size() > preview, [this] {
    return Button(expanded ? "Less" : "More", [this] { expanded = !expanded; })
        .buttonLook(PlainButton)
        .font(Subheadline, Weight::medium)
        .color(QvlColor::accent);
  });
  const View from =
      If(source, [](const std::string& text) { return Text(text).font(Caption).color(QvlColor::inkSecondary); });
  const View foot = from ? HStack({.gap = 16}, {toggle, Spacer(), from}) : toggle;
  return VStack({.gap = 16, .align = Leading}, {Group(shown), foot});
}

}  // namespace app
