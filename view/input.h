#pragma once
// Mouse, keys, focus, drag and drop. A backend hands its events in here, in canvas coordinates.

#include "view/selection.h"

namespace view {

class Finger;  // finger.h

// Is told the place of its element on the canvas.
struct PlaceAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<void(const Rect&)> f;
};

// On a button: it is pressed again and again while it is held.
struct RepeatAttribute {
  static constexpr unsigned effect = NoEffect;
};

class Input {
 public:
  explicit Input(Tree&);
  ~Input();

  // From the backend. True: something took it.
  bool pointer(const PointerEvent&);
  bool touch(const PointerEvent&);  // a finger; `leave` takes it away without an effect
  bool wheel(Point, double dx, double dy);
  bool key(const KeyPress&);              // also offered for keys inside native widgets, before the widget
  bool drop(const Drop&, bool released);  // while it moves, and at the end; at = canvas place
  void dropLeft();
  bool contextMenu(std::optional<Point> = {});  // without a place: the focused element's, as from the menu key

  // From native widgets: fields and NativeObjects.
  void enteredNative(Point);  // by the mouse, which they hear alone from here on
  void typed(Element& field, std::string text);
  void submitted(Element& field);
  void fieldFocused(Element& field, bool);
  void fieldSelected(Element& field, TextRange);
  void keepInSight(Element& field);  // while it has the focus

  // For screen readers and Probe: exactly what a click or Return does. A link is one of the runs of a text.
  bool press(Element&, int run = -1);
  Element* focused() const { return focused_; }
  int focusedRun() const { return focused_run_; }
  void focus(Element*, int run = -1, bool selects = false);  // or what is inside of it and takes keys
  // `searched`: lazy lists in which no row takes keys.
  bool focusNext(bool backwards, std::vector<const Element*> searched = {});
  void goOnAt(Element& part);  // of a page, which the reader has asked to see
  bool showsFocus() const { return keys_used_; }
  Element* hit(Point);  // the uppermost element at a place that a click would reach; null: none
  bool isEnabled(const Element&) const;

  // For painting and layout.
  const Finger& finger() const { return *finger_; }
  void tellPlaces();
  std::optional<std::pair<size_t, size_t>> selection(const Element& text) const;  // in bytes
  const TextSelection& runs() const { return selection_; }
  bool showsBars(const Element& scroll) const;  // the mouse is over it

  // From the tree.
  void described(Element&);
  void gone(Element&);
  void coveredAnew(Element& stack);        // another of its layers lies on top
  void turned();                           // after a layout: another element may have come under the mouse
  Rect canvasPlace(const Element&) const;  // also where it is out of sight
  Rect seenPlace(const Element&) const;    // cut by what clips it

 private:
  friend class Finger;
  struct Stop {  // what can be pressed: an element, or a run of a text
    Handle element;
    int run = -1;
    std::string row{};  // where Tab goes on in a lazy list, but the row does not exist yet
    bool operator==(const Stop&) const = default;
  };
  struct Held {  // the mouse, from press to release
    Point from;
    Stop target;      // shown as pressed
    Handle captured;  // its onPointer took the press
    Handle source;    // can be dragged away
    Handle text;      // can be selected
    bool selecting = false;
    Handle scroll;          // whose bar is held
    bool sideways = false;  // the bar below
    double grip = 0;
    std::shared_ptr<bool> repeated{};  // of a target that repeats: whether it has been pressed so
  };
  Stop target(Point) const;
  Point besideTarget(Point) const;  // where a tap counts: within a small control that the fingertip has touched
  Element* under(Point, bool (*serves)(const Element&)) const;  // or what hides all behind it
  Element* capture(const PointerEvent& press);                  // whose onPointer takes it
  Element* menuHost(Point) const;
  void letGo();  // what is held is neither pressed nor dragged any more
  bool pressed(const PointerEvent&);
  bool moved(const PointerEvent&);
  bool released(const PointerEvent&);
  void click(Stop, int clicks);
  void showPressed(bool);
  void repeat(double after);
  bool grabBar(Element& scroll, Point, Held&);
  void dragBar(const Held&, Point);
  void hover(std::optional<Point>);
  void showBars(std::optional<Point>);
  void rest(Element* tip);
  void rollAtEdges();

  void stopsBelow(Element&, bool backwards, std::vector<Stop>&) const;
  void give(Element*, int run);
  void enter(Element&, bool is_found);
  bool enterFound();
  void showFocus(bool);
  bool offerKey(const KeyPress&);
  bool shortcut(const KeyPress&);
  bool shortcutBelow(Element&, const KeyPress&, const Element* done, bool in_menus);
  bool refreshBelow(Element&, const Element* done);
  bool pressDefault(Element&);
  bool adjust(const KeyPress&);
  bool roll(const KeyPress&);

  Tree& tree_;
  TextSelection selection_{tree_};
  std::unique_ptr<Finger> finger_;
  std::optional<Held> held_;
  std::optional<Point> mouse_;  // while it is over the window
  int follows_ = 0;             // how often hovering may still change without the mouse having moved
  std::vector<Element*> hovered_;
  std::vector<Handle> barred_;  // show their bars
  Handle pointed_;              // gets hovering PointerEvents
  Element* tip_ = nullptr;      // has a tooltip
  unsigned rests_ = 0;
  bool tooltip_ = false;
  Cursor cursor_ = Cursor::arrow;
  Element* drop_target_ = nullptr;
  std::optional<Point> drop_at_;
  bool rolling_ = false;

  Element* focused_ = nullptr;
  int focused_run_ = -1;
  std::optional<Rect> lost_;          // where the focus was when its element went
  const Element* entered_ = nullptr;  // a page that has come up: while nothing has the focus, Tab begins there
  std::vector<std::pair<Handle, Stop>> covered_;  // layers that others cover, and what had the focus there
  bool keys_used_ = false;
  std::vector<std::pair<Handle, std::optional<Rect>>> places_;  // of those with a PlaceAttribute, as last told

  std::string first_clicked_;  // the identity of what was under the first click of a double one

  std::shared_ptr<Input*> alive_ = std::make_shared<Input*>(this);  // for timers
};

bool hasLiveRuns(const Element&);            // a text with links or other parts that can be pressed
KeyPress keyPress(const std::string& keys);  // "Ctrl+Shift+D", "Return", "J"

}  // namespace view
