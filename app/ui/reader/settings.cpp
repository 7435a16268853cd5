/*
 * Keeps how books look and how far PDFs are enlarged, and steps both through fixed tables. The
 * font scale and theme hold for all books; a zoom has a key of its own for each book. Loading
 * starts from the defaults and takes over what it can read, so missing or odd preferences do no
 * harm. A font scale may lie between the steps, while a loaded zoom is one of its table's values.
 */
#include "app/ui/reader/settings.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "core/base/enumeration.h"

namespace app {

static constexpr double steps[] = {0.8, 0.9, 1.0, 1.1, 1.25, 1.4, 1.6, 1.8, 2.1, 2.5};
static constexpr double tolerance = 0.001;

// load() makes a ReaderTheme of a row's index, so the rows keep the order of the enum.
static constexpr struct {
  std::string_view id, title;
  ReaderColours colours;
} themes[] = {{"light", "Light", {0xFFFFFF, 0x1F1C18, 0xA6492A, 0xFFFFFF}},
              {"sepia", "Sepia", {0xF4ECD8, 0x4B3A26, 0x8A3C22, 0xFBF6EA}},
              {"dark", "Dark", {0x141311, 0xE6E1D8, 0xE79A72, 0x24221F}}};

ReaderColours coloursOf(ReaderTheme theme) { return core::row_of(themes, theme).colours; }
std::string_view titleOf(ReaderTheme theme) { return core::row_of(themes, theme).title; }

bool ReaderSettings::canGrow() const { return fontScale < std::end(steps)[-1] - tolerance; }
bool ReaderSettings::canShrink() const { return fontScale > steps[0] + tolerance; }

// From a kept 1.3 this goes to 1.4, and shrink() to 1.25. The tolerance passes over a step that
// differs by a hair.
void ReaderSettings::grow() {
  for (const double step : steps)
    if (step > fontScale + tolerance) return void(fontScale = step);
}

void ReaderSettings::shrink() {
  for (auto step = std::rbegin(steps); step != std::rend(steps); ++step)
    if (*step < fontScale - tolerance) return void(fontScale = *step);
}

static constexpr double zooms[] = {1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5};

bool PdfZoom::canGrow() const { return factor < std::end(zooms)[-1]; }
bool PdfZoom::canShrink() const { return factor > zooms[0]; }
// At 5, upper_bound would give the end of the table, which canGrow() keeps from being read.
void PdfZoom::grow() { factor = canGrow() ? *std::ranges::upper_bound(zooms, factor) : factor; }
void PdfZoom::shrink() { factor = canShrink() ? std::ranges::lower_bound(zooms, factor)[-1] : factor; }

static std::string zoomOf(const core::Id& book) { return "reader.zoom." + book.text(); }
static std::string percent(double factor) { return std::to_string(std::lround(factor * 100)); }

PdfZoom PdfZoom::load(const Preferences& preferences, const core::Id& book) {
  // Compares percents as text: “125” finds 1.25. Text that fits no zoom gives 1.
  const auto kept = std::ranges::find(zooms, preferences.get(zoomOf(book)), percent);
  return {kept == std::end(zooms) ? 1 : *kept};
}

void PdfZoom::save(Preferences& preferences, const core::Id& book) const {
  preferences.set(zoomOf(book), percent(factor));
}

ReaderSettings ReaderSettings::load(const Preferences& preferences) {
  ReaderSettings settings;
  const std::string theme = preferences.get("reader.theme");
  for (const auto& known : themes)
    if (known.id == theme) settings.theme = ReaderTheme(&known - themes);
  const std::string text = preferences.get("reader.fontScale");
  double scale = 0;
  // Text that is no number leaves 0, and so the default scale.
  std::from_chars(text.data(), text.data() + text.size(), scale);
  if (scale > 0 && scale < 100) settings.fontScale = scale;
  return settings;
}

void ReaderSettings::save(Preferences& preferences, const ReaderSettings& before) const {
  if (theme != before.theme) preferences.set("reader.theme", std::string(core::row_of(themes, theme).id));
  if (fontScale == before.fontScale) return;
  char text[32];  // the same in every language
  // to_chars writes no closing zero; its pointer tells where the text ends.
  preferences.set("reader.fontScale", {text, std::to_chars(text, std::end(text), fontScale).ptr});
}

}  // namespace app
