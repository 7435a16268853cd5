#pragma once
// Inside the layer: what a View points to, and the retained tree that is made from it. View files never include this.
//
// A description (Node) is immutable: a kind, an ordered list of attributes, children. Modifiers that change the place
// of things, or bring a view of their own, wrap their host in another node; all others add an attribute to a copy of
// it, so that adding or leaving one out never changes what a view is compared with.
//
// The tree (Element) lives on. Tree::update compares a new description with it by kind and place, or kind and id.

#include <algorithm>
#include <cstddef>
#include <map>
#include <type_traits>

#include "view/paper.h"

namespace view {

class Tree;
struct Element;

enum class Kind : uint8_t {
  composed,  // a struct with body(); one child
  group,     // members count as the surrounding stack's own
  text,
  icon,
  image,
  shape,
  spacer,
  divider,
  field,
  native,  // leaves
  hstack,
  vstack,
  zstack,
  flow,
  firstThatFits,
  grid,  // arrangements
  padding,
  frame,
  limit,
  fixed,
  aspect,
  overlay,
  background,  // one host; the last two also have a second child
  scroll,
  geometry,
  lazyList,
  lazyGrid,  // children made by layout
};

// --- Attributes

// What has to be done when an attribute changes.
enum Effect : uint8_t { NoEffect = 0, Paints = 1, LaysOut = 2 | Paints, Speaks = 4, Inherits = 8 | LaysOut };

struct AttributeType {
  unsigned effect;
  bool (*equal)(const void*, const void*);  // null: only handlers, which show nowhere
};
template <class T>
inline constexpr AttributeType attributeType{T::effect, [] {
                                               if constexpr (requires(const T& t) { bool(t == t); })
                                                 return +[](const void* a, const void* b) {
                                                   return *static_cast<const T*>(a) == *static_cast<const T*>(b);
                                                 };
                                               else
                                                 return static_cast<bool (*)(const void*, const void*)>(nullptr);
                                             }()};

struct Attribute {
  const AttributeType* type = nullptr;
  std::shared_ptr<const void> value;
};

struct Node {
  Kind kind = Kind::group;
  std::string id{};
  std::vector<Attribute> attributes{};  // in the order written: the first is the innermost
  std::vector<View> children{};
  std::shared_ptr<const void> view{};  // composed: the struct, and what can be done with it
  const detail::ViewType* type = nullptr;

  template <class T>
  const T* find() const {  // the innermost
    for (const Attribute& a : attributes)
      if (a.type == &attributeType<T>) return static_cast<const T*>(a.value.get());
    return nullptr;
  }
  template <class T, class F>
  void each(const F& f) const {
    for (const Attribute& a : attributes)
      if (a.type == &attributeType<T>) f(*static_cast<const T*>(a.value.get()));
  }
};

template <class T>
Attribute attribute(T value) {
  return {&attributeType<T>, std::make_shared<const T>(std::move(value))};
}
// How controls and modifiers are made.
View make(Kind, std::vector<Attribute>, std::vector<View> children = {});
View add(const View&, Attribute);
template <class T>
  requires requires { T::effect; }
View add(const View& view, T value) {
  return add(view, attribute(std::move(value)));
}

// Contents of leaves and arrangements.
struct TextAttribute {
  static constexpr unsigned effect = LaysOut | Speaks;
  std::vector<Run> runs;
  bool operator==(const TextAttribute&) const;
};
struct IconAttribute {
  static constexpr unsigned effect = LaysOut;
  std::string symbol;
  IconSize size;
  bool operator==(const IconAttribute&) const = default;
};
struct ImageAttribute {
  static constexpr unsigned effect = LaysOut;
  Picture picture;
  Size size;
  bool operator==(const ImageAttribute&) const = default;
};
struct ShapeAttribute {
  static constexpr unsigned effect = Paints;
  Shape shape;
  Fill fill;
  std::optional<Stroke> stroke;
  bool operator==(const ShapeAttribute&) const = default;
};
struct StackAttribute {
  static constexpr unsigned effect = LaysOut;
  Stack stack;
  Axis axis = Axis::horizontal;
  double row_gap = 0;
  bool operator==(const StackAttribute& o) const {
    return stack.gap == o.stack.gap && stack.align == o.stack.align && stack.equal == o.stack.equal && axis == o.axis &&
           row_gap == o.row_gap;
  }
};  // also flow, grid, firstThatFits; Spacer: gap is its least length
struct PaddingAttribute {
  static constexpr unsigned effect = LaysOut;
  double left = 0, top = 0, right = 0, bottom = 0;
  bool operator==(const PaddingAttribute&) const = default;
};
struct FrameAttribute {
  static constexpr unsigned effect = LaysOut;
  Size size;
  Align align;
  bool operator==(const FrameAttribute&) const = default;
};
struct LimitAttribute {
  static constexpr unsigned effect = LaysOut;
  Limits limits;
  bool operator==(const LimitAttribute&) const = default;
};
struct FixedAttribute {
  static constexpr unsigned effect = LaysOut;
  bool w, h;
  bool operator==(const FixedAttribute&) const = default;
};
struct AspectAttribute {
  static constexpr unsigned effect = LaysOut;
  double ratio;
  bool operator==(const AspectAttribute&) const = default;
};
struct LayerAttribute {
  static constexpr unsigned effect = LaysOut;
  Align align;
  bool mouse;
  bool operator==(const LayerAttribute&) const = default;
};  // overlay and background: child 0 is the host
struct ScrollAttribute {
  static constexpr unsigned effect = LaysOut;
  Axis axis;
  ScrollOptions options;
};
struct GeometryAttribute {
  static constexpr unsigned effect = LaysOut;
  std::function<View(Size)> make;
};
struct LazyAttribute {
  static constexpr unsigned effect = LaysOut;
  Items items;
  LazyGridOptions options;
};  // lazyList: row_gap
struct NativeAttribute {
  static constexpr unsigned effect = Paints;
  std::shared_ptr<NativeObject> object;
  bool operator==(const NativeAttribute&) const = default;
};
// The bare editor of a Field; its frame, hint and buttons are composed around it. `text` is what it shows now.
struct FieldAttribute {
  static constexpr unsigned effect = LaysOut | Speaks;
  std::string text;
  FieldOptions options;
  std::function<void(std::string)> typed;
  bool operator==(const FieldAttribute&) const;
};

// Look: painted from the last attribute to the first, then the contents. Inputs walk them the same way.
struct BackgroundAttribute {
  static constexpr unsigned effect = Paints;
  Fill fill;
  Shape shape;
  bool operator==(const BackgroundAttribute&) const = default;
};
struct BorderAttribute {
  static constexpr unsigned effect = Paints;
  Fill fill;
  Stroke stroke;
  Shape shape;
  double outset;
  bool operator==(const BorderAttribute&) const = default;
};
struct ClipAttribute {
  static constexpr unsigned effect = Paints;
  Shape shape;
  bool operator==(const ClipAttribute&) const = default;
};
struct ShadowAttribute {
  static constexpr unsigned effect = Paints;
  Shadow shadow;
  bool operator==(const ShadowAttribute&) const = default;
};
struct GlassAttribute {
  static constexpr unsigned effect = Paints;
  Shape shape;
  bool operator==(const GlassAttribute&) const = default;
};
struct OpacityAttribute {
  static constexpr unsigned effect = Paints;
  double opacity;
  bool operator==(const OpacityAttribute&) const = default;
};
struct BlurAttribute {
  static constexpr unsigned effect = Paints;
  double radius;
  bool operator==(const BlurAttribute&) const = default;
};
struct MaskAttribute {
  static constexpr unsigned effect = Paints;
  Gradient gradient;
  bool operator==(const MaskAttribute&) const = default;
};
struct InkAttribute {
  static constexpr unsigned effect = Paints;
  bool operator==(const InkAttribute&) const = default;
};
struct OffsetAttribute {
  static constexpr unsigned effect = Paints;
  double x, y;
  bool operator==(const OffsetAttribute&) const = default;
};
struct ScaleAttribute {
  static constexpr unsigned effect = Paints;
  double factor;
  Align anchor;
  bool operator==(const ScaleAttribute&) const = default;
};
struct RotationAttribute {
  static constexpr unsigned effect = Paints;
  double degrees;
  Align anchor;
  bool operator==(const RotationAttribute&) const = default;
};

// Inherited style. An element's own is its parent's, changed by its attributes from the last to the first.
struct Style {
  Font font;
  Color color = ColorRole::ink;
  Color tint = ColorRole::accent;
  int lines = 0;
  Align align = Leading;
  double least_scale = 1;
  bool selectable = false, redacted = false;
  bool operator==(const Style&) const = default;
};
struct StyleAttribute {  // what is absent stays
  static constexpr unsigned effect = Inherits;
  std::optional<Font> font{};
  Weight weight = Weight::automatic;
  std::optional<bool> italic{}, equal_digits{}, selectable{}, redacted{};
  std::optional<double> tracking{}, least_scale{};
  std::optional<Color> color{}, tint{};
  std::optional<int> lines{};
  std::optional<Align> align{};
  void apply(Style&) const;
  bool operator==(const StyleAttribute&) const = default;
};
struct EnvironmentAttribute {
  static constexpr unsigned effect = NoEffect;
  const void* key;
  detail::Value value;
};

extern const Environment<ButtonLook> nearestButtonLook;
extern const Environment<ControlSize> nearestControlSize;
extern const Environment<Color> nearestTint;  // the same as Style::tint, for controls made of views

// A Label: menus and toolbars take it apart.
struct LabelAttribute {
  static constexpr unsigned effect = Speaks;
  std::string text, symbol, second_line;
  bool operator==(const LabelAttribute&) const = default;
};

// Input
struct PressAttribute {
  static constexpr unsigned effect = Speaks;
  Action press;
  ButtonRole role = ButtonRole::normal;
  Binding<bool> pressed{};
  bool operator==(const PressAttribute& o) const { return role == o.role; }
};  // click, Space, Return, screen reader; takes the focus
struct TapAttribute {
  static constexpr unsigned effect = NoEffect;
  int clicks;
  Action tap;
};  // mouse only
struct HoverAttribute {
  static constexpr unsigned effect = NoEffect;
  Binding<bool> hovering;
};
struct PointerAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<bool(const PointerEvent&)> f;
};
struct CursorAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<Cursor(Point)> f;
};
struct WheelAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<bool(double, double)> f;
};
struct KeyAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<bool(const KeyPress&)> f;
};
struct ShortcutAttribute {
  static constexpr unsigned effect = Speaks;
  std::string keys;
  Action f;
  bool operator==(const ShortcutAttribute& o) const { return keys == o.keys; }
};  // without f: presses its element
struct RefreshAttribute {
  static constexpr unsigned effect = NoEffect;
  Action f;
};
struct TooltipAttribute {
  static constexpr unsigned effect = Speaks;
  std::string text;
  bool operator==(const TooltipAttribute&) const = default;
};
struct MenuAttribute {
  static constexpr unsigned effect = Speaks;
  View items;
  bool context;
  bool operator==(const MenuAttribute& o) const { return context == o.context; }
};  // mounted with Tree::mountLoose when it opens
struct DragAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<Drag()> f;
};
struct DropAttribute {
  static constexpr unsigned effect = NoEffect;
  std::vector<std::string> types;
  std::function<bool(const Drop&)> f;
  Binding<bool> hovering;
};
struct MouseThroughAttribute {
  static constexpr unsigned effect = NoEffect;
};
struct FocusAttribute {
  static constexpr unsigned effect = NoEffect;
  std::optional<bool> focusable{};  // false: Tab passes it by, as rows of a list that has the focus as a whole
  bool first = false;
  int counter = -1;
  Binding<bool> focused{};  // also while something within has the focus,
  bool alone = false;       // unless it is told of its own alone
};

// Life
struct AppearAttribute {
  static constexpr unsigned effect = NoEffect;
  Action appear, disappear;
};
struct ChangeAttribute {
  static constexpr unsigned effect = NoEffect;
  detail::Value value;
  Action f;
};
struct TaskAttribute {
  static constexpr unsigned effect = NoEffect;
  detail::Value key;
  std::function<Action()> f;
};
struct AnimateAttribute {
  static constexpr unsigned effect = NoEffect;
  Motion motion;
  detail::Value value;
};
struct TransitionAttribute {
  static constexpr unsigned effect = Paints;
  Transition transition;
  bool operator==(const TransitionAttribute&) const = default;
};
struct HeroAttribute {
  static constexpr unsigned effect = Paints;
  std::string id;
  bool operator==(const HeroAttribute&) const = default;
};

// Presented while `object` gives something. Read under Tree::watch, so a change of the binding is observed.
struct SheetAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<const void*()> object;
  std::function<View()> content;
  Action close;
  SheetOptions options;
};
struct PopoverAttribute {
  static constexpr unsigned effect = NoEffect;
  Binding<bool> shown;
  std::function<View()> content;
  Side edge;
};
struct AlertAttribute {
  static constexpr unsigned effect = NoEffect;
  Binding<bool> shown;
  std::function<Alert()> content;
};
struct GuardAttribute {
  static constexpr unsigned effect = NoEffect;
  bool has_input = false;
  Action discard{};
  bool keep_open = false;
};

// Semantics
struct SpeakAttribute {  // what is absent stays as the view says it
  static constexpr unsigned effect = Speaks;
  std::optional<std::string> label{}, value{}, hint{};
  Role role = Role::automatic;
  std::optional<bool> heading{}, selected{}, checked{}, expanded{};
  bool silent = false, combine = false, live = false;
  std::string tag{};
  bool operator==(const SpeakAttribute&) const = default;
};
struct ActionAttribute {
  static constexpr unsigned effect = Speaks;
  std::string name;
  Action f;
  bool operator==(const ActionAttribute& o) const { return name == o.name; }
};
struct AdjustAttribute {
  static constexpr unsigned effect = NoEffect;
  Action up, down;
};

// --- The retained tree

struct Offer {  // a number, Ideal or Unbounded on each side
  double w = Ideal, h = Ideal;
  bool operator==(const Offer&) const = default;
};

// A pointer that is empty as soon as its element has gone.
class Handle {
 public:
  Handle(Element* = nullptr);
  operator Element*() const { return to_ ? *to_ : nullptr; }
  Element* operator->() const { return *to_; }

 private:
  std::shared_ptr<Element*> to_;
};

struct Element : private detail::Reader {
  Element(Tree& tree, Element* parent, size_t index, std::shared_ptr<const Node> node);

  ~Element() override;

  Tree& tree;
  Element* parent;  // of a sheet's root: the element that shows it, in another tree
  size_t index;     // among its siblings, empty ones counted
  int depth;

 private:                  // beside each other, what each evaluation touches
  bool waiting_ = false;   // its body or a watch has to run
  bool stale_ = false;     // its body has
  bool appeared_ = false;  // its hooks have run
  bool loose_ = false;     // made by Tree::mountLoose: no part of the layout
  bool gone_ = false;      // left the tree, lives until the end of the turn
  std::shared_ptr<const void> view_,
      old_view_;  // the struct that the children were made from, and while they change the last one
  struct Watch;
  std::vector<std::unique_ptr<Watch>> watches_;

 public:
  std::shared_ptr<const Node> node;
  std::vector<std::unique_ptr<Element>> children;
  std::shared_ptr<const Style> style;

  // Written by layout alone.
  Rect place;            // within the parent, before the parent's `scrolled` is taken off
  Point scrolled;        // how far the children are moved
  bool skipped = false;  // exists for nobody: not taken by FirstThatFits, or a page below another
  struct Answer {
    Offer offer;
    Size size;
  };
  struct Answers {  // for the last four offers; emptied when anything below changes
    Answer held[4];
    size_t n = 0, next = 0;
    const Answer* begin() const { return held; }
    const Answer* end() const { return held + n; }
    bool empty() const { return n == 0; }
    void clear() { n = next = 0; }
    void add(const Answer& a) {
      held[next] = a;
      next = (next + 1) % 4, n = std::max(n, next ? next : 4);
    }
  } answers;
  Offer offered;                     // the one that `place` answers
  std::optional<int> focus_counter;  // of `.focusWhen`, as input has seen it last
  bool to_arrange = true;

  // Whatever a kind keeps between evaluations: scroll place, laid out text, heights of rows. One type an element.
  template <class T>
  T& kept() {
    if (!kept_) kept_ = std::make_shared<T>();
    return *static_cast<T*>(kept_.get());
  }

  template <class T>
  const T* find() const {
    return node->find<T>();
  }
  Kind kind() const { return node->kind; }
  inline Element* above() const;  // the parent, in the same tree
  bool hasGone() const { return gone_; }

 private:
  friend class Tree;
  friend std::shared_ptr<void> detail::state(const void*, std::shared_ptr<void> (*)(const void*));
  friend const void* detail::environment(const void*);
  void changed() override;
  void wait();
  bool holds(const void* member, ptrdiff_t& offset) const;

  friend class Handle;
  std::shared_ptr<Element*> handle_;  // once somebody holds one
  std::shared_ptr<void> kept_;
  std::map<ptrdiff_t, std::shared_ptr<void>> states_;  // by the member's place in the struct
  std::vector<const void*> environment_read_;
  struct Task {
    unsigned begun = 0;
    Action cancel;
  };
  std::vector<Task> tasks_;  // one for each TaskAttribute
};

inline Handle::Handle(Element* e) {
  if (!e || e->gone_) return;
  if (!e->handle_) e->handle_ = std::make_shared<Element*>(e);
  to_ = e->handle_;
}

Element* Element::above() const { return parent && &parent->tree == &tree ? parent : nullptr; }

}  // namespace view
