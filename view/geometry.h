#pragma once
// Places, sizes and sides. All lengths are points; y grows downwards.

namespace view {

struct Point {
  double x = 0, y = 0;
  bool operator==(const Point&) const = default;
};

struct Size {
  double w = 0, h = 0;
  bool operator==(const Size&) const = default;
};

struct Rect {
  double x = 0, y = 0, w = 0, h = 0;
  double right() const { return x + w; }
  double bottom() const { return y + h; }
  bool empty() const { return w <= 0 || h <= 0; }
  bool contains(Point p) const { return p.x >= x && p.y >= y && p.x < right() && p.y < bottom(); }
  bool touches(const Rect& o) const { return x < o.right() && o.x < right() && y < o.bottom() && o.y < bottom(); }
  bool operator==(const Rect&) const = default;
};

// Sides for padding, edges and moves; a corner, a side or Center for alignment.
enum Side : unsigned {
  Center = 0,
  Leading = 1,
  Trailing = 2,
  Top = 4,
  Bottom = 8,
  Baseline = 16,  // rows only: first baselines meet
  Horizontal = Leading | Trailing,
  Vertical = Top | Bottom,
  AllSides = Horizontal | Vertical,
  TopLeading = Top | Leading,
  TopTrailing = Top | Trailing,
  BottomLeading = Bottom | Leading,
  BottomTrailing = Bottom | Trailing,
};
using Align = Side;
constexpr Side operator|(Side a, Side b) { return Side(unsigned(a) | unsigned(b)); }

enum class Axis : unsigned char { horizontal, vertical, both };

// In an offer or a frame: the view's own choice, and as much as there is.
inline constexpr double Ideal = -1;
inline constexpr double Unbounded = __builtin_inf();

// What a view may be limited to on each side; Ideal means "no such limit".
struct Limits {
  double min_w = Ideal, ideal_w = Ideal, max_w = Ideal;
  double min_h = Ideal, ideal_h = Ideal, max_h = Ideal;
  Align align = Center;
  bool operator==(const Limits&) const = default;
};

}  // namespace view
