/*
 * Builds the tiles for works of the catalog, and the small texts, links and lines used around
 * them. A ListedWork decides from its optional copy and shelf what its status says, which badge it
 * bears and where a click leads; WorkTile lays these out. Many helpers take an optional text and
 * give an empty view without it, so callers can list them unconditionally.
 */
#include "app/ui/library/work_tile.h"

#include <cmath>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "core/base/text.h"

namespace app {

// The shelf goes before the copy: a book that is in the library and being read says "Reading".
std::optional<std::string> ListedWork::status() const {
  if (shelf) return std::string(shelf == model::Shelf::reading ? "Reading" : model::reading_title(shelf));
  if (copy) return "In your library";
  return {};
}

BookCover ListedWork::cover(double width) const {
  return {.book = copy, .work = work, .title = title, .author = author, .width = width};
}

View ListedWork::markedCover(double width, bool lifted) const {
  BookCover shown = cover(width);
  shown.lifted = lifted;
  const View badge = If(copy, [] {
    return Icon("checkmark")
        .font(qvlFixed({.size = 9, .weight = Weight::bold}))
        .color(QvlColor::onAccent)
        .frame(18, 18)
        .background(QvlColor::accent, circle())
        .offset(5, -5)
        .silent();
  });
  return View(shown).frame(width).overlay(badge, TopTrailing, false);
}

Action ListedWork::opener(Navigation& navigation) const {
  // The action takes a copy of the whole work, since it may run after this object is gone. The
  // navigation is held by reference and has to outlive the action.
  return [&navigation, *this] { copy ? navigation.openBook(*copy) : navigation.openWork(work, title); };
}

View ListedWork::button(Navigation& navigation, const View& label, const std::string& spoken) const {
  return Button(label, opener(navigation))
      .buttonLook(PlainButton)
      .label(spoken)
      .hint(copy ? "Opens your copy" : "Opens the book's page");
}

ListedWork listedWork(const model::SeriesEntry& entry) {
  const auto author = entry.authors.empty() ? std::nullopt : std::optional(entry.authors.front());
  // Filled by position, so this order must follow the fields of ListedWork. Of several authors the
  // first is kept.
  return {entry.work_id, entry.library_book_id, entry.title, author, entry.status};
}

View WorkTile::body() const {
  // `hovering` is set by onHover below and comes back here as the `lifted` of the cover. A tile
  // that isn't main has only its cover dimmed, not its lines.
  const View tile = VStack({.gap = 8, .align = Leading},
                           {work.markedCover(width, hovering).opacity(isMain ? 1 : 0.85), above, TitleText(work.title),
                            below, StatusText(work.status()),
                            If(awaitsDetails, [] { return DetailText("Details on the way").redacted().silent(); })});
  return work.button(navigation, tile.frame(width, Ideal, Leading), spoken).onHover(hovering.bind());
}

// For example "2019", nothing and "Novel" give "2019 · Novel". A part that is set but empty still
// counts as present.
std::optional<std::string> lineOf(std::initializer_list<std::optional<std::string>> parts, std::string_view between) {
  std::vector<std::string> present;
  for (const auto& part : parts)
    if (part) present.push_back(*part);
  return present.empty() ? std::nullopt : std::optional(core::joined(present, between));
}

std::string starsText(float stars) {
  // Rounding to whole tenths comes before the split, so that it carries over: 3.96 becomes 40 and
  // then "4.0", and 4.26 becomes 43 and then "4.3".
  const long tenths = std::lround(stars * 10);
  return std::to_string(tenths / 10) + '.' + std::to_string(tenths % 10);
}

std::optional<std::string> ratingText(std::optional<float> stars) {
  return stars.transform([](float value) { return "★ " + starsText(value); });
}

View DetailText(const std::optional<std::string>& text) {
  return If(text, [&] { return Text(*text).font(Caption).color(QvlColor::inkSecondary); });
}

View StatusText(const std::optional<std::string>& text) {
  return If(text, [&] { return Text(*text).font(Caption, Weight::semibold).color(QvlColor::accent); });
}

View ReadProgress(float part, const std::optional<std::string>& line) {
  if (!line) return {};
  // `part` is a fraction of one: 0.426 becomes 43 percent.
  return View(ProgressLine{.percent = int(std::lround(part * 100)), .label = line}).limit({.max_w = 320});
}

View Kicker(const std::string& text) { return StatusText(core::upper(text)).tracking(1).silent(); }

View TitleText(const std::string& title) {
  return Text(title).serif(Heading).color(QvlColor::ink).lines(2).textAlign(Leading).fixed(false, true);
}

View ChevronLink(const std::string& text, Action open) {
  return Button(HStack({.gap = 2}, {text, Icon("chevron.right", IconSize::small)}).color(QvlColor::accent).fixed(),
                std::move(open))
      .buttonLook(PlainButton);
}

View ChevronCard(Views content, double gap) {
  return HStack({.gap = gap}, {Group(std::move(content)), Icon("chevron.right").color(QvlColor::inkSecondary).silent()})
      .padding(16)
      .with(qvlFill(QvlColor::surface, QvlShape::card));
}

View LoadingLine(bool isLoading, const std::string& text, const std::optional<core::CoreError>& failed, Action load) {
  // Loading goes before failure: while a new attempt runs, the spinner stands in place of the old
  // error. With neither, nothing is drawn.
  if (!isLoading && !failed) return {};
  if (!isLoading) return LoadFailure(readable(*failed), std::move(load));
  return HStack({.gap = 12}, {Spinner().controlSize(ControlSize::small).silent(), text})
      .font(Subheadline)
      .color(QvlColor::inkSecondary);
}

}  // namespace app
