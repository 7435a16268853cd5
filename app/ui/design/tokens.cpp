/*
 * Turns the chosen theme into colours, and holds the shared choices on text size, covers and
 * motion. The table of roles has one light column and four dark ones; colours picks the column for
 * a theme and fills a Theme with it, and useTheme lets an environment variable replace the palette
 * before it sets the result for all windows. Two more tables link the enums with their ids and
 * names. Tables are read by position, so their rows must stay in the order of the enums.
 */
#include "app/ui/design/tokens.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "core/base/enumeration.h"
#include "core/base/text.h"
#include "view/theme.h"

namespace app {

const Environment<std::optional<std::int64_t>> qvlNow{std::nullopt};
const Environment<std::string> qvlDeviceZone{std::string()};
const Environment<bool> qvlGlass{true}, qvlStatic{false}, qvlPhone{false};

bool qvlLargeText() { return textScale > 1.6; }  // 28/17 and more

Font qvlFixed(Font font) {
  // Takes the reader's scale out beforehand, for the spacing of letters as well as for their size:
  // at a scale of 2, a tracking of 1 becomes 0.5.
  font.size = lettersGrownTo(font.size), font.tracking /= textScale;
  return font;
}

// A cover 90 wide gets a radius of 5, one of 89 gets 3.
Shape QvlShape::cover(double width) { return rounded(width >= 90 ? QvlRadius::coverLarge : QvlRadius::cover); }

Motion QvlMotion::pick(Motion motion) { return reducedMotion ? reduced : motion; }

// --- Colours

struct RoleRow {
  std::uint32_t rgb[5];  // light, then the palettes of dark windows
  double alpha[5] = {1, 1, 1, 1, 1};
};
// A row's index is its index in Theme::roles, so a new role needs its row at the same place. A row
// missing at the end would still compile and give opaque black.
static constexpr RoleRow roles[color_roles] = {
    {},                                                                                  // fixed colours
    {{0xF7F4EE, 0x161513, 0x0F1216, 0x000000, 0x1C1510}},                                // paper
    {{0xFFFDF9, 0x201E1B, 0x171B21, 0x000000, 0x261D16}},                                // surface
    {{0xEFEAE1, 0x2A2724, 0x1F242B, 0x0E0E0E, 0x30251C}},                                // well
    {{0x1F1C18, 0xF2EEE7, 0xE5E8EC, 0xF5F5F5, 0xF0E4D0}},                                // ink
    {{0x645D54, 0xADA59B, 0x9AA3AE, 0xA8A8A8, 0xB9A68C}},                                // inkSecondary
    {{0x8C8479, 0x7F786F, 0x6F7782, 0x7A7A7A, 0x8A7965}},                                // inkTertiary
    {{0x1F1C18, 0xF2EEE7, 0xE5E8EC, 0xFFFFFF, 0xF0E4D0}, {0.1, 0.1, 0.1, 0.16, 0.12}},   // rule
    {{0x000000, 0x000000, 0x000000, 0xFFFFFF, 0x000000}, {0, 0, 0, 0.2, 0}},             // edge
    {{0x000000, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xF0E4D0}, {0.1, 0.14, 0.14, 0.2, 0.16}},  // coverEdge
    {{0xA6492A, 0xE79A72, 0x8FB3D9, 0xE79A72, 0xE79A72}},                                // accent
    {{0xFFFFFF, 0x1F1C18, 0x0F1216, 0x000000, 0x1C1510}},                                // onAccent
    {{0x3D6A99, 0x8FB3D9, 0x7CC4BD, 0x8FB3D9, 0x8FB3D9}},                                // blue
    {{0xFFFFFF, 0x57534E, 0x46505C, 0x4A4A4A, 0x5E4B3A}},                                // raised
};

// --- Themes

static constexpr std::string_view palettes[] = {"standard", "ink", "oled", "library"};
struct ThemeRow {
  std::string_view id;
  const char* name;
  std::optional<QvlPalette> palette;  // nothing: the stored one
};
// themeOf and the picker take a row's position for the value of QvlTheme, so the order here must
// match the enum.
static constexpr ThemeRow themes[] = {{"system", "System", {}},
                                      {"light", "Light", QvlPalette::standard},
                                      {"dark", "Dark", QvlPalette::standard},
                                      {"ink", "Ink", QvlPalette::ink},
                                      {"oled", "Black (OLED)", QvlPalette::oled},
                                      {"library", "Library", QvlPalette::library}};

std::string_view idOf(QvlTheme theme) { return core::row_of(themes, theme).id; }
std::string_view idOf(QvlPalette palette) { return core::row_of(palettes, palette); }

std::optional<QvlTheme> themeOf(std::string_view id) {
  const auto found = std::ranges::find(themes, id, &ThemeRow::id);
  if (found == std::end(themes)) return {};
  // The distance from the start of the table is the enum value: "oled" is found at 4, and
  // QvlTheme(4) is oled. paletteOf does the same with its own table, where "oled" is 2.
  return QvlTheme(found - themes);
}
std::optional<QvlPalette> paletteOf(std::string_view id) {
  const auto found = std::ranges::find(palettes, id);
  if (found == std::end(palettes)) return {};
  return QvlPalette(found - palettes);
}

static void fill(Theme& theme, QvlPalette palette) {
  // theme.dark must be set before this. A dark window with the palette oled reads column 1 + 2 =
  // 3; a light one reads column 0, whatever the palette.
  const int column = theme.dark ? 1 + int(palette) : 0;
  for (int i = 0; i < color_roles; ++i) theme.roles[i] = {roles[i].rgb[column], roles[i].alpha[column]};
}
Theme colours(QvlTheme theme, QvlPalette dark, bool desktopIsDark) {
  Theme all;
  all.dark = theme == QvlTheme::system ? desktopIsDark : theme != QvlTheme::light;
  // Only "system" has no palette of its own and takes the stored one. The theme "dark" stays with
  // the standard palette even if another is stored.
  fill(all, core::row_of(themes, theme).palette.value_or(dark));
  return all;
}

void useTheme(QvlTheme theme, QvlPalette dark, bool desktopIsDark) {
  Theme all = colours(theme, dark, desktopIsDark);
  const char* named = std::getenv("QVL_PALETTE");
  // Fills the colours a second time and leaves all.dark alone, so a light window looks the same
  // with or without the variable. Capitals do not matter, and an unknown name changes nothing.
  if (const auto palette = paletteOf(core::lower(named ? named : ""))) fill(all, *palette);
  setTheme(all);
}

// Relative luminance of an sRGB colour, from 0 for black to 1 for white. Each channel is made
// linear first, with a straight line for the darkest values and a power curve above, and then
// weighted.
static double luminance(std::uint32_t rgb) {
  const auto part = [rgb](int shift) {
    const double c = double(rgb >> shift & 255) / 255;
    return c <= 0.04045 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4);
  };
  return 0.2126 * part(16) + 0.7152 * part(8) + 0.0722 * part(0);
}
double contrast(std::uint32_t a, std::uint32_t b) {
  // The braces matter: given a list, minmax returns copies, while with two plain arguments it
  // would return references to temporaries that are gone by the next line. Sorting makes the order
  // of a and b irrelevant; black and white give 1.05 / 0.05 = 21.
  const auto [less, more] = std::minmax({luminance(a), luminance(b)});
  return (more + 0.05) / (less + 0.05);
}

View QvlThemePicker(Binding<QvlTheme> theme) {
  std::vector<Choice<QvlTheme>> choices;
  // `row` has to be a reference, since its address within the table yields the enum value.
  for (const ThemeRow& row : themes) choices.push_back({QvlTheme(&row - themes), row.name});
  return Picker<QvlTheme>(Label("Theme", "circle.lefthalf.filled"), std::move(theme), std::move(choices))
      .tag("settings-theme");
}

}  // namespace app
