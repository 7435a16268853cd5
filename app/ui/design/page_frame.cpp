#include "app/ui/design/page_frame.h"

#include "app/ui/design/covers.h"
#include "app/ui/design/placeholder.h"

namespace app {

View PageFrame::body() const {
  return Geometry([*this](Size size) {
           const bool wide = size.w >= widePage;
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
                                   .background(wash.frame(Ideal, wide ? 520 : 460), Top);
           return Scroll(Axis::vertical, column, {.to = scrollTo, .toward = Top})
               .overlay(If(indexWidth > 0, [&] { return index.frame(indexWidth, Ideal, Leading).padding(Top, 48); }),
                        TopLeading);
         })
      .background(QvlColor::paper);
}

Color coverTint(const std::optional<core::Id>& book, const std::optional<core::Id>& work, const std::string& title) {
  CoverStore* const store = covers;
  const auto key = store ? store->keyOf(book, work) : std::nullopt;
  const auto tint = key ? store->slot(*key, interface::CoverSize::cover).tint.get() : std::nullopt;
  return tint.value_or(placeholderTint(title));
}

View PageHero(bool wide, const View& picture, const Views& lines) {
  const Align align = wide ? Leading : Center;
  const View text = VStack({.gap = 12, .align = align}, lines).textAlign(align);
  if (!wide) return VStack({.gap = 24}, {picture, text}).fillWidth().padding(Top, 24);
  return HStack({.gap = 32, .align = Bottom},
                {picture, text.limit({.max_w = 560, .align = Leading}).padding(Bottom, 8), Spacer()})
      .padding(Top, 48);
}

View HeroActions(bool wide, const View& first, const View& second) {
  constexpr double gap = 12;
  if (wide) return Flow(gap, {first, second});
  return VStack({.gap = gap}, {Flow(gap, {first}), If(second, [&] { return Flow(gap, {second}); })});
}

View Paragraphs::body() const {
  Views shown;
  for (const std::string& paragraph : paragraphs)
    if (expanded || shown.size() < preview)
      shown.push_back(Text(paragraph).serif(Body).color(QvlColor::ink).selectable().fixed(false, true));
  return VStack({.gap = 12, .align = Leading}, {Group(shown), If(paragraphs.size() > preview, [this] {
                                                  return Button(expanded ? "Less" : "More",
                                                                [this] { expanded = !expanded; })
                                                      .buttonLook(PlainButton)
                                                      .font(Subheadline, Weight::medium)
                                                      .color(QvlColor::accent);
                                                })});
}

}  // namespace app
