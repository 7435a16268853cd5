#pragma once
// What a drawing backend gives. Only view/qt and the tests' Probe implement these; only the layer calls them.
// Everything stands in points of the tree's own coordinates; the backend multiplies by the screen's scale and rounds
// to whole device pixels.

#include "view/paper.h"

namespace view {

struct Element;
class Tree;

// --- Text

struct StyledRun {  // nothing is inherited any more; the font has the reader's text size
  std::string text;
  Font font;
  Color color;
  Color background{};
  bool underline = false, masked = false;
  bool operator==(const StyledRun&) const = default;
};

struct TextFit {
  double width = Unbounded;   // wraps here
  double height = Unbounded;  // whole lines only, at least one
  int lines = 0;              // at most; 0: no limit
  Align align = Leading;
  double least_scale = 1;
  bool operator==(const TextFit&) const = default;
};

// Text laid out. The backend derives from it and keeps there what it needs to paint.
class TextBlock {
 public:
  virtual ~TextBlock() = default;
  Size size;                  // width rounded up: laid out in that width, it breaks alike
  double baseline = 0;        // of the first line, from the top
  std::vector<size_t> lines;  // where each line begins, in bytes of all runs together
  bool cut = false;
  virtual size_t at(Point) const = 0;  // the byte nearest to a place
  virtual std::vector<Rect> areas(size_t from, size_t to) const = 0;
};

class Typesetter {
 public:
  virtual ~Typesetter() = default;
  // Measures no more than can be seen: a word of a megabyte costs no more than a line.
  virtual std::shared_ptr<const TextBlock> set(const std::vector<StyledRun>&, const TextFit&) = 0;
};

// --- Painting

class Canvas {
 public:
  virtual ~Canvas() = default;
  virtual Rect dirty() const = 0;  // nothing outside needs painting
  virtual void save() = 0;
  virtual void restore() = 0;
  virtual void move(double x, double y) = 0;
  virtual void scale(double factor, Point about) = 0;
  virtual void rotate(double degrees, Point about) = 0;
  virtual void clip(const Shape&, const Rect&) = 0;
  virtual void ink() = 0;  // until `restore`, painting darkens what lies below
  // A layer of its own until endLayer, so that overlapping parts do not show through.
  virtual void beginLayer(const Rect&, double opacity, double blur, const Gradient* mask) = 0;
  virtual void endLayer() = 0;

  virtual void fill(const Shape&, const Rect&, const Fill&) = 0;
  virtual void stroke(const Shape&, const Rect&, const Fill&, const Stroke&) = 0;  // centred on the shape's edge
  virtual void shadow(const Shape&, const Rect&, const Shadow&) = 0;
  virtual void glass(const Shape&, const Rect&) = 0;
  virtual void text(const TextBlock&, Point) = 0;
  virtual void icon(const std::string& symbol, const Rect&, Color) = 0;
};

// --- Menus

struct MenuItem {  // made from the semantic tree of the menu's items
  std::string title, second_line, symbol, shortcut;
  std::optional<Color> tint{};  // of the symbol
  bool separator = false, checked = false, checkable = false, enabled = true, header = false, destructive = false;
  std::vector<MenuItem> items;  // of a submenu
  Action chosen;
};

// --- One window, sheet or popover

enum class SurfaceKind : uint8_t { window, sheet, popover };
inline constexpr double floating_corner = 12;  // of popovers, menus and tooltips that have a shadow

struct NativePlace {  // a text field or a NativeObject in sight, in painting order
  Element* element = nullptr;
  Rect place, visible;  // visible: cut by what clips it; empty for the field that has the keys while it is out of sight
};

class Surface {
 public:
  virtual ~Surface() = default;
  virtual Typesetter& typesetter() = 0;

  // Each is asked for at most once until the backend has answered with the call named.
  virtual void wake() = 0;                         // Tree::turn in the next turn of the loop
  virtual void nextFrame() = 0;                    // Tree::frame when the screen is ready for another picture
  virtual double now() = 0;                        // seconds, never going back
  virtual void after(double seconds, Action) = 0;  // for tooltips, repeated keys, auto-scrolling

  virtual void repaint(const Rect&) = 0;                              // then paint(tree, canvas) in painting.h
  virtual void scrolled(const Rect& area, double dx, double dy) = 0;  // pixels may be moved; the strip is repainted
  // The native widgets that should stand now. Others are taken away. For a field the backend reads FieldAttribute
  // and answers through Input::typed, submitted, fieldFocused and fieldSelected.
  virtual void placeNatives(const std::vector<NativePlace>&) = 0;
  // Null: the canvas itself takes the keys. `selects`: a field of one line selects its text, as for Tab.
  virtual void focusNative(Element*, bool selects) = 0;
  virtual bool canUndo(const Element& field, bool redo) const = 0;  // what was typed there
  virtual void setCursor(Cursor) = 0;

  // `chosen` of an item runs before `closed`.
  virtual void openMenu(Point, std::vector<MenuItem>, Action closed) = 0;
  virtual void updateMenu(std::vector<MenuItem>) = 0;   // while open; without items it closes
  virtual void tooltip(Point, const std::string&) = 0;  // empty: none
  virtual void startDrag(const Drag&, const Rect& picture_of, Point held) = 0;

  // A sheet inside the window, or a popover beside a place of this one. Its tree stands on the surface returned. When
  // the reader wants to close it, the backend calls Presenter::wantsToClose of this surface's tree; destroying the
  // surface closes it.
  virtual std::unique_ptr<Surface> open(SurfaceKind, const Rect& beside, Size) = 0;
  virtual double floatingMargin() const { return 0; }  // that a popover needs for its shadow; 0: it has none
  virtual void show(Tree&) = 0;                        // the tree that this surface draws
  virtual void follow(const Rect& beside) = 0;         // the place of a popover has moved
  // A finger pulls a sheet down that stands at the foot of its window. False: this is none.
  virtual bool lower(double /*by*/) { return false; }
  virtual void setTitle(const std::string&) = 0;
  virtual void semanticsChanged(Element*) = 0;  // name, value, selection or focus, for screen readers
  virtual void announce(const std::string&) = 0;
};

}  // namespace view
