#pragma once
// The program's own measures, colours, shapes and motion. Texts take their steps with `.font(Body)`, `.serif(Title)`.
// Included by everything that draws a screen.

#include <optional>
#include <string_view>

#include "view/view.h"

namespace app {

using namespace view;

namespace QvlSpace {
inline constexpr double xs = 8, m = 16, xl = 32, xxl = 48;
inline constexpr double pageWide = 40, pageCompact = 20;  // beside the content of a page
}  // namespace QvlSpace

namespace QvlTokens {
inline constexpr double coverAspect = 2.0 / 3;  // width by height
inline constexpr double readingWidth = 640, feedWidth = 640, pageWidth = 1120;
}  // namespace QvlTokens

namespace QvlColor {
inline constexpr Color paper = ColorRole::paper, surface = ColorRole::surface, well = ColorRole::well;
inline constexpr Color ink = ColorRole::ink, inkSecondary = ColorRole::inkSecondary;
inline constexpr Color inkTertiary = ColorRole::inkTertiary;
inline constexpr Color rule = ColorRole::rule, edge = ColorRole::edge, coverEdge = ColorRole::coverEdge;
inline constexpr Color accent = ColorRole::accent, onAccent = ColorRole::onAccent;
// The same in all palettes.
inline constexpr Color red = Color::pair(0xB3261E, 0xF2B8B5), orange = Color::pair(0x964B00, 0xFF9F0A);
inline constexpr Color green = Color::pair(0x2E7D4F, 0x7BC79A);
}  // namespace QvlColor

// Of cards: badges, bars and accents.
namespace CardTone {
inline constexpr Color green = Color::pair(0x3F7D4E, 0x8FC29A), blue = ColorRole::blue;
inline constexpr Color violet = Color::pair(0x6F55A8, 0xB9A3E3), stone = Color::pair(0x8C8479, 0xADA59B);
inline constexpr Color gold = Color::pair(0xB8862F, 0xD9A54A);
}  // namespace CardTone

namespace QvlRadius {
inline constexpr double cover = 3, coverLarge = 5;
inline constexpr double s = 8, m = 10, l = 12, xl = 16, xxl = 20, panel = 22;
}  // namespace QvlRadius

namespace QvlShape {
inline const Shape capsule{.kind = Shape::capsule};
inline const Shape chip{.kind = Shape::rounded, .radius = QvlRadius::s};
inline const Shape tile{.kind = Shape::rounded, .radius = QvlRadius::l};
inline const Shape card{.kind = Shape::rounded, .radius = QvlRadius::xl};
inline const Shape largeCard{.kind = Shape::rounded, .radius = QvlRadius::xxl};
inline const Shape panel{.kind = Shape::rounded, .radius = QvlRadius::panel};
Shape cover(double width);
}  // namespace QvlShape

namespace QvlMotion {
inline constexpr Motion quick = easeOut(0.15), standard = spring(0.35, 0.85), emphasized = spring(0.5, 0.8);
inline constexpr Motion reduced = easeInOut(0.2);
Motion pick(Motion);  // `reduced` for those who want little motion
}  // namespace QvlMotion

// --- Themes

// What the reader chooses. The dark ones differ in their colours, the light one is the same for all.
enum class QvlTheme : std::uint8_t { system, light, dark, ink, oled, library };
enum class QvlPalette : std::uint8_t { standard, ink, oled, library };  // of a dark window

// As settings keep them: "oled". Nothing for an unknown one.
std::string_view idOf(QvlTheme);
std::string_view idOf(QvlPalette);
std::optional<QvlTheme> themeOf(std::string_view id);
std::optional<QvlPalette> paletteOf(std::string_view id);

// `dark`: the palette of the theme "system" while the desktop is dark.
Theme colours(QvlTheme, QvlPalette dark, bool desktopIsDark);
// For all windows. The variable QVL_PALETTE, when it names a palette, replaces the dark colours.
void useTheme(QvlTheme, QvlPalette dark, bool desktopIsDark);

double contrast(std::uint32_t a, std::uint32_t b);  // of two 0xRRGGBB, from 1 to 21, as in WCAG 2

View QvlThemePicker(Binding<QvlTheme>);

// The reader has chosen one of the largest text sizes: what stands side by side is stacked, lines are not cut.
bool qvlLargeText();
// For letters that belong to a picture: they do not follow the reader's text size.
Font qvlFixed(Font);

// --- Handed down to all views

extern const Environment<std::optional<std::int64_t>> qvlNow;  // milliseconds since 1970; tests set it
extern const Environment<std::string> qvlDeviceZone;           // of dates shown; empty: this computer's
extern const Environment<bool> qvlGlass;                       // bars and toasts may be translucent
extern const Environment<bool> qvlStatic;                      // drawn as a still picture: nothing scrolls or is typed
extern const Environment<bool> qvlPhone;                       // the layout for phones

}  // namespace app
