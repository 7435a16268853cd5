#pragma once
// Windows are described by values. A view is a struct with `View body() const`, or a function that returns a View:
//
//   struct Counter {
//     State<int> count{0};
//     View body() const {
//       return HStack({
//         Text(std::to_string(count)).font(Title),
//         Button("Add", [this] { count = count + 1; }),
//       });
//     }
//   };
//
// This header is all that a view file needs: views and modifiers here, controls in controls.h, lists, tables and
// pages in lists.h, observation in state.h, colours, fonts and shapes in style.h. docs/view.md is the introduction.

#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "view/geometry.h"
#include "view/state.h"
#include "view/style.h"

namespace view {

struct Node;
struct KeyPress;
struct PointerEvent;
struct Views;
struct Alert;
struct Drag;
struct Drop;
struct SheetOptions;
struct ButtonLook;
enum class ControlSize : uint8_t;
using Action = std::function<void()>;

// What an element is to a screen reader and to a test. Views choose their own; `.role()` overrides it.
enum class Role : uint8_t {
  automatic,
  group,
  text,
  image,
  button,
  link,
  toggle,
  radio,
  field,
  slider,
  stepper,
  progress,
  menu,
  menuItem,
  list,
  row,
  table,
  cell,
  columnHeader,
  tab,
  window,
  dialog,
  alert,
  separator,
  native,
};

namespace detail {
struct ViewType {  // one for each struct that is a view
  View (*body)(const void*);
  bool (*equal)(const void*, const void*);  // null: always evaluated with its parent
  size_t size;
};
template <class T>
struct TypeOf;
}  // namespace detail

class View {  // one shared pointer to an immutable description
 public:
  View() = default;        // nothing: no space, no gap, no element
  View(std::string text);  // the same as Text(text)
  View(const char* text) : View(std::string(text)) {}
  template <class T>
    requires requires(const T& t) { t.body(); }
  View(T view) : View(std::make_shared<const T>(std::move(view)), detail::TypeOf<T>::table) {}
  explicit View(std::shared_ptr<const Node> node) : node_(std::move(node)) {}

  explicit operator bool() const { return bool(node_); }
  bool operator==(const View&) const = default;  // the same description, not an alike one
  const std::shared_ptr<const Node>& node() const { return node_; }

  // Modifiers apply in the order written: `.padding(8).background(ink)` colours the padding too. Of several inherited
  // values (fonts, colours, environment) the one nearest to the text holds.

  // A modifier of one's own: any function from View to View.
  template <class F>
  View with(const F& modifier) const {
    return modifier(*this);
  }

  // --- Size and place
  View padding(double) const;
  View padding(Side sides, double) const;
  View frame(double w, double h = Ideal, Align = Center) const;  // fixed sides; Ideal leaves a side alone
  View limit(Limits) const;
  View fillWidth(Align = Center) const;            // as wide as the space
  View fill(Align = Center) const;                 // as wide and as high
  View fixed(bool w = true, bool h = true) const;  // its ideal size, whatever is offered
  View aspect(double ratio) const;                 // width / height
  View overlay(View, Align = Center, bool mouse = true) const;
  View background(View, Align = Center) const;

  // --- Look. None of these changes the layout.
  View background(Fill, Shape = {}) const;
  View border(Fill, double width = 1, Shape = {}, double outset = 0,
              std::vector<double> dash = {}) const;  // inside the edge
  View clip(Shape = {}) const;                       // also cuts where the mouse hits
  View shadow(Shadow) const;
  View glass(Shape) const;
  View opacity(double) const;  // of the group as a whole
  View blur(double radius) const;
  View mask(Gradient) const;  // its alpha fades the view
  View offset(double x, double y) const;
  View scale(double factor, Align anchor = Center) const;
  View rotation(double degrees, Align anchor = Center) const;
  View redacted(bool = true) const;  // texts and pictures as grey bars

  // --- Text; inherited
  View font(Font) const;
  View font(TextStyle, Weight = Weight::automatic) const;
  View serif(TextStyle, Weight = Weight::automatic) const;
  View weight(Weight) const;
  View italic() const;
  View tracking(double) const;
  View equalDigits() const;
  View color(Color) const;                // of texts, icons and shapes that have none
  View tint(Color) const;                 // of controls
  View lines(int most) const;             // 0: no limit
  View textAlign(Align) const;            // Leading, Center or Trailing
  View shrink(double least_scale) const;  // before the text is cut
  View selectable(bool = true) const;

  // --- Mouse and keys
  View disabled(bool = true) const;
  View tooltip(std::string) const;
  View onTap(Action) const;
  View onDoubleTap(Action) const;  // the first click has already been a tap
  View onHover(Binding<bool>) const;
  View onPointer(std::function<bool(const PointerEvent&)>) const;  // true: taken
  View onWheel(std::function<bool(double dx, double dy)>) const;   // in points; true: taken
  View onKey(std::function<bool(const KeyPress&)>) const;          // true: taken
  View shortcut(std::string keys) const;          // "Ctrl+Shift+D", "Return", "J"; does what a press does
  View shortcut(std::string keys, Action) const;  // something of its own
  View contextMenu(View items) const;             // built when it opens
  View mouseThrough() const;                      // the mouse sees what lies below
  View refresh(Action) const;                     // F5
  View drag(std::function<Drag()>) const;
  View drag(std::string text) const;
  View onDrop(std::vector<std::string> types, std::function<bool(const Drop&)>, Binding<bool> hovering = {}) const;

  // --- Focus
  View focusable() const;
  View focus(Binding<bool> focused) const;
  template <class T>
  View focus(Binding<T> which, std::type_identity_t<T> mine, std::type_identity_t<T> none = {}) const {
    return focus(Binding<bool>{[=] { return which.get() == mine; },
                               [=](bool on) {
                                 if (on)
                                   which.set(mine);
                                 else if (which.get() == mine)
                                   which.set(none);
                               }});
  }
  View focusWhen(int counter) const;  // takes the focus each time the counter rises
  View defaultFocus() const;          // when its window or sheet opens

  // --- Life. These belong to the view's place in the tree, as State does.
  View onAppear(Action) const;  // once for each stay
  View onDisappear(Action) const;
  // After the tree stands; not for the first value.
  template <class T>
  View onChange(T value, Action f) const {
    return changeHook(detail::Value::of(std::move(value)), std::move(f));
  }
  // `f` asks a model to load when the view appears, and again when the key changes. It may return a function, which
  // runs when the key changes again or the view goes: the model's `cancel`.
  template <class K, class F>
  View task(K key, F f) const {
    if constexpr (requires { Action(f()); })
      return taskHook(detail::Value::of(std::move(key)), std::move(f));
    else
      return taskHook(detail::Value::of(std::move(key)), [f = std::move(f)] {
        f();
        return Action();
      });
  }
  template <class F>
  View task(F f) const {
    return task(0, std::move(f));
  }
  template <class T>
  View environment(const Environment<T>& key, std::type_identity_t<T> value) const {
    return environmentValue(&key, detail::Value::of(std::move(value)));
  }
  View id(std::string) const;  // identity among its siblings, and a place to scroll to

  // --- Motion: moves what changes together with `value`. Opacity, offset, scale, turn and fixed sizes move.
  template <class T>
  View animate(Motion motion, T value) const {
    return animateHook(motion, detail::Value::of(std::move(value)));
  }
  View transition(Transition = {}) const;
  View hero(std::string id) const;  // travels between two pages that both have it

  // --- The window around it
  View title(std::string) const;
  View toolbar(View items) const;          // at the upper right; a Group for several
  View pinned(Side edge, View bar) const;  // Top or Bottom: a bar that stays while the content scrolls
  View sheet(Binding<bool> shown, std::function<View()> content, SheetOptions) const;
  View sheet(Binding<bool> shown, std::function<View()> content) const;
  // Shown while the model is there; another object is another sheet. Closing sets it to null.
  template <class M, class F>
  View sheet(Binding<std::shared_ptr<M>> model, const F& content) const;
  template <class M, class F>
  View sheet(Binding<std::shared_ptr<M>> model, const F& content, SheetOptions) const;
  View popover(Binding<bool> shown, std::function<View()> content, Side edge = Bottom) const;
  View alert(Binding<bool> shown, std::function<Alert()>) const;  // also for confirmations
  // Within a sheet: asks "Discard your changes?" before it closes while there is input. Closing sheets is forbidden
  // altogether while `keepOpen`.
  View guardInput(bool has_input, Action discard = {}) const;
  View keepOpen(bool = true) const;

  // --- For screen readers and tests
  View label(std::string) const;
  View value(std::string) const;
  View hint(std::string) const;
  View role(Role) const;
  View heading() const;
  View selected(bool = true) const;
  View silent(bool = true) const;  // not in the semantic tree
  View combine() const;            // one element out of all below; its buttons become named actions
  View action(std::string name, Action) const;
  View adjust(Action up, Action down) const;
  View live() const;            // changes are read aloud
  View tag(std::string) const;  // a name for tests only

  // --- Styles of controls; inherited (controls.h)
  View buttonLook(ButtonLook) const;
  View controlSize(ControlSize) const;

 private:
  View(std::shared_ptr<const void> view, const detail::ViewType&);
  View changeHook(detail::Value, Action) const;
  View taskHook(detail::Value, std::function<Action()>) const;
  View environmentValue(const void* key, detail::Value) const;
  View animateHook(Motion, detail::Value) const;
  View sheetOf(std::function<const void*()> object, std::function<View()> content, Action close,
               const SheetOptions&) const;

  std::shared_ptr<const Node> node_;
};

namespace detail {
template <class T>
struct TypeOf {
  static View body(const void* view) { return static_cast<const T*>(view)->body(); }
  static constexpr auto equal() -> bool (*)(const void*, const void*) {
    if constexpr (requires(const T& t) { bool(t == t); })
      return [](const void* a, const void* b) { return *static_cast<const T*>(a) == *static_cast<const T*>(b); };
    else
      return nullptr;
  }
  static constexpr ViewType table{&body, equal(), sizeof(T)};
};
}  // namespace detail

// Several views, in braces or in a vector. Empty ones take no space and no gap.
struct Views : std::vector<View> {
  Views() = default;
  Views(std::initializer_list<View> views) : vector(views) {}
  Views(std::vector<View> views) : vector(std::move(views)) {}
};

// --- Texts and pictures

struct Run {  // a stretch of text with a look of its own; what is absent is inherited
  std::string text;
  std::optional<Font> font{};
  std::optional<Color> color{};
  Weight weight = Weight::automatic;
  bool italic = false, underline = false;
  Color background{};   // a marker's tint
  std::string link{};   // an address
  Action action{};      // runs on a click, in place of opening the address
  bool masked = false;  // covered until clicked
};
View Text(std::string);
View Text(std::vector<Run>);

enum class IconSize : uint8_t { small, medium, large };
View Icon(std::string symbol,
          IconSize = IconSize::medium);  // a name of the icon table; as large as its font, in its colour
View Image(Picture, double w = Ideal, double h = Ideal);  // covers the frame
View Label(std::string text, std::string symbol, std::string second_line = {});

// --- Shapes, space and lines
View Filled(Shape, Fill);
View Stroked(Shape, Fill, Stroke = {});
View Spacer(double least = 0);
View Divider();

// --- Arrangement
struct Stack {
  double gap = 8;
  Align align = Center;
  bool equal = false;  // all as long across as the longest
};
View HStack(Views);
View HStack(Stack, Views);
View VStack(Views);
View VStack(Stack, Views);
View ZStack(Views);
View ZStack(Align, Views);
View Flow(double gap, Views);              // left to right, then the next line
View FirstThatFits(Axis, Views);           // else the last
View Group(Views);                         // its members count as the surrounding stack's own
View Geometry(std::function<View(Size)>);  // takes all that is offered

struct ScrollPlace {
  double offset = 0, seen = 0, length = 0;
  double left() const { return length - seen - offset; }  // to the end
  bool operator==(const ScrollPlace&) const = default;
};
struct ScrollOptions {
  bool bars = true;
  bool edgeButtons = false;  // for sideways rails
  // A sideways page of columns: its bar always shows there is more, and the wheel moves it where the column under the
  // mouse shows all that it has.
  bool board = false;
  bool startAtEnd = false;                          // and stays there while it was there
  std::function<void(const ScrollPlace&)> moved{};  // after each move and layout
  Binding<std::string> to{};                        // set to an id: scrolls there, then becomes empty
  Align toward = Center;                            // where the id comes to stand; Top, Center or Bottom
};
View Scroll(View);
View Scroll(Axis, View, ScrollOptions = {});

// Something that brings its own native widget: a web page, a PDF page. The backend knows what `make` returns.
class NativeObject {
 public:
  virtual ~NativeObject() = default;
  virtual void* makeWidget(void* parent) = 0;  // null in tests
  virtual void focus() {}
  virtual bool needs(const KeyPress&) { return false; }  // a key for itself, as while typing into a page's own field
};
View Native(std::shared_ptr<NativeObject>);

// --- Choices and repetition

// If(condition, [&] { return ...; }), with an optional `otherwise`. Given an optional or a pointer, the function may
// take its value:  If(book.series, [&](const std::string& series) { return Text(series); })
template <class C, class F>
View If(const C& condition, const F& then) {
  if (!condition) return {};
  if constexpr (requires { then(); })
    return then();
  else
    return then(*condition);
}
template <class C, class F, class G>
View If(const C& condition, const F& then, const G& otherwise) {
  return condition ? If(condition, then) : View(otherwise());
}

// One view for each element. Give each an `.id()` when the order can change.
template <class R, class F>
View ForEach(const R& range, const F& make) {
  std::vector<View> views;
  for (const auto& element : range) views.push_back(make(element));
  return Group(std::move(views));
}

// --- Events

enum Modifier : uint8_t { NoModifier = 0, Ctrl = 1, Shift = 2, Alt = 4 };

struct KeyPress {
  std::string key;  // "A", "Return", "Escape", "Left", "F5", ... as in shortcuts
  unsigned modifiers = NoModifier;
  std::string text{};  // what it would type
  bool repeated = false;
};

struct PointerEvent {
  enum Kind : uint8_t { press, move, release, hover, leave } kind = press;  // hover: a move without a button
  Point at;                                                                 // within the view
  uint8_t button = 1;                                                       // 1 left, 2 right, 3 middle
  uint8_t clicks = 1;
  unsigned modifiers = NoModifier;
};

// Texts travel as "text", files as "files"; a program's own things have a type of their own.
struct Drag {
  std::string type = "text";
  std::string text{};
  std::vector<std::string> files{};
  View picture{};  // under the pointer; else the dragged view itself
};
struct Drop {
  std::string type;
  std::string text{};
  std::vector<std::string> files{};
  Point at{};
};

// --- Alerts, confirmations and sheets

enum class ButtonRole : uint8_t { normal, destructive, cancel, standard };  // standard: Return presses it

struct AlertButton {
  std::string title;
  Action action{};
  ButtonRole role = ButtonRole::normal;
};
struct Alert {
  std::string title;
  std::string message{};
  std::vector<AlertButton> buttons{};  // "Cancel" is added to a question, "OK" to an alert without buttons
  Binding<std::string> field{};        // with one line to type
  std::string field_hint{};
};

struct SheetOptions {
  double width = 540, height = Ideal;
  Action onClose{};
};

template <class M, class F>
View View::sheet(Binding<std::shared_ptr<M>> model, const F& content, SheetOptions options) const {
  return sheetOf([model]() -> const void* { return model.get().get(); },
                 [model, content]() -> View {
                   auto held = model.get();
                   return held ? View(content(held)) : View();
                 },
                 [model] { model.set(nullptr); }, options);
}
template <class M, class F>
View View::sheet(Binding<std::shared_ptr<M>> model, const F& content) const {
  return sheet(std::move(model), content, SheetOptions{});
}

}  // namespace view

#include "view/controls.h"
#include "view/lists.h"
