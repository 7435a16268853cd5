#pragma once
// How things look: colours, fills, shapes, fonts, motion. Plain values, resolved when painted.

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "view/geometry.h"

namespace view {

// Colours with a part to play. The theme gives each its value at the moment of painting, so a change of theme
// evaluates and lays out nothing.
enum class ColorRole : uint8_t {
  fixed,
  paper,
  surface,
  well,
  ink,
  inkSecondary,
  inkTertiary,
  rule,
  edge,
  coverEdge,
  accent,
  onAccent,
  blue,    // beside the accent: progress, notes
  raised,  // above a shade: the chosen segment
};
inline constexpr int color_roles = 14;

struct Color {
  ColorRole role = ColorRole::fixed;
  uint32_t light = 0, dark = 0;  // 0xRRGGBB, for fixed colours
  float alpha = 0;               // multiplies the role's own

  constexpr Color() = default;  // clear
  constexpr Color(ColorRole r) : role(r), alpha(1) {}
  static constexpr Color hex(uint32_t rgb, double alpha = 1) { return pair(rgb, rgb, alpha); }
  static constexpr Color pair(uint32_t light, uint32_t dark, double alpha = 1) {
    Color c;
    c.light = light, c.dark = dark, c.alpha = float(alpha);
    return c;
  }
  constexpr Color opacity(double factor) const {
    Color c = *this;
    c.alpha *= float(factor);
    return c;
  }
  bool operator==(const Color&) const = default;
};
inline constexpr Color Black = Color::hex(0x000000);
inline constexpr Color White = Color::hex(0xFFFFFF);
inline constexpr Color Clear;

struct Rgba {
  uint32_t rgb = 0;
  double alpha = 1;
  bool operator==(const Rgba&) const = default;
};

// One theme for all windows. Setting it repaints them and does nothing else.
struct Theme {
  bool dark = false;
  Rgba roles[color_roles];
  Rgba resolve(Color) const;
  bool operator==(const Theme&) const = default;
};
const Theme& theme();
void setTheme(const Theme&);

// A decoded picture; null is "no picture". Its pixels belong to the drawing backend.
struct Bitmap;
using Picture = std::shared_ptr<const Bitmap>;

struct GradientStop {
  Color color;
  double at = 0;
  bool operator==(const GradientStop&) const = default;
};
// From one point to another, both in parts of the filled area (0,0 to 1,1). Radial: from is the middle.
struct Gradient {
  std::vector<GradientStop> stops;
  Point from{0, 0}, to{0, 1};
  bool radial = false;
  bool operator==(const Gradient&) const = default;
};

struct Fill {
  Color color;
  std::shared_ptr<const Gradient> gradient;
  Picture picture;  // covers the area, keeping its proportions

  Fill() = default;
  Fill(Color c) : color(c) {}
  Fill(ColorRole r) : color(r) {}
  Fill(Gradient g) : gradient(std::make_shared<const Gradient>(std::move(g))) {}
  Fill(Picture p) : picture(std::move(p)) {}
  bool operator==(const Fill&) const;
};

struct PathStep {
  enum Kind : uint8_t { move, line, curve, close } kind = move;
  Point a, b, c;  // curve: two handles, then the end; else only a
  bool operator==(const PathStep&) const = default;
};
using Path = std::vector<PathStep>;

struct Shape {
  enum Kind : uint8_t { rectangle, rounded, capsule, circle, arc, path } kind = rectangle;
  double radius = 0;                  // rounded
  double from = 0, to = 1;            // arc: parts of a turn, clockwise from the top
  unsigned corners = AllSides;        // rounded: which sides have round corners (Top: the two upper ones)
  std::shared_ptr<const Path> steps;  // path: in points, from the view's upper left corner
  bool operator==(const Shape&) const;
};
inline Shape rectangle() { return {}; }
Shape rounded(double radius, Side sides = AllSides);
Shape capsule();
Shape circle();
Shape arc(double from, double to);
Shape path(Path);

struct Stroke {
  double width = 1;
  std::vector<double> dash;
  bool round = false;  // ends
  bool operator==(const Stroke&) const = default;
};

struct Shadow {
  Color color = Black.opacity(0.12);
  double radius = 10, x = 0, y = 4;
  bool operator==(const Shadow&) const = default;
};

enum class Weight : uint8_t { automatic, regular, medium, semibold, bold };
enum class Family : uint8_t { sans, serif, mono };

// The steps of both scales. `.font(Body)` is sans, `.serif(Body)` serif; a step that one scale lacks
// takes the other's size.
enum TextStyle : uint8_t {
  LargeTitle,
  Title,
  Title2,
  Title3,
  Headline,
  Subheadline,
  Body,
  Callout,
  Footnote,
  Caption,
  Caption2,
  Display,
  Heading,
  Quote,
};

struct Font {
  double size = 13;  // before the reader's text size is applied
  Weight weight = Weight::regular;
  Family family = Family::sans;
  double lineSpacing = 0;  // added between lines
  double tracking = 0;     // added between letters
  bool italic = false;
  bool equalDigits = false;
  bool operator==(const Font&) const = default;
};
Font sansFont(TextStyle, Weight = Weight::automatic);
Font serifFont(TextStyle, Weight = Weight::automatic);

struct Motion {
  enum Kind : uint8_t { none, easeOut, easeInOut, spring } kind = none;
  double seconds = 0;  // of a spring: its response
  double damping = 1;
  double delay = 0;
  bool repeats = false;  // there and back for as long as the view stands
  bool operator==(const Motion&) const = default;
};
constexpr Motion easeOut(double seconds) { return {.kind = Motion::easeOut, .seconds = seconds}; }
constexpr Motion easeInOut(double seconds) { return {.kind = Motion::easeInOut, .seconds = seconds}; }
constexpr Motion spring(double response, double damping) {
  return {.kind = Motion::spring, .seconds = response, .damping = damping};
}

// How a view comes and goes; only seen where `.animate` covers the change.
struct Transition {
  bool fade = true;
  Side from = Center;  // moves in from this edge
  double scale = 1;    // starts and ends at this size
  bool operator==(const Transition&) const = default;
};

}  // namespace view
