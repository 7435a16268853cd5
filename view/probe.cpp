/*
 * Runs a view tree without a window and drives it by name. A Desk stands in for the surface: it
 * records what the tree asks for, such as wakes, frames, timers and menus, until a Probe acts on
 * them. A call looks up a name in the semantic tree, sends input at a point or runs an action,
 * then has settle() turn the woken trees until none wakes again. Sheets are Desks linked to the
 * one they were opened from, with a Probe of their own. The clock moves in wait() alone, so frames
 * and timers run there.
 */
#include "view/probe.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/present.h"

namespace view {

Drop files(std::vector<std::string> paths) { return {.type = "files", .files = std::move(paths)}; }

// Letters of one width: half the font's size, lines 1.25 of it. Breaks at spaces, and within words that are too long.
class ProbeText final : public TextBlock {
 public:
  double advance = 0, height = 0;
  size_t letters = 0;
  size_t at(Point p) const override {
    // Negative places are raised to 0 before the cast, as a negative double has no value as
    // size_t; what lies below the text counts as the last line. Within a line the nearest gap
    // between letters is taken: with an advance of 8, x = 11 gives 1 and x = 13 gives 2.
    const size_t line = std::min(lines.size() - 1, size_t(std::max(0.0, p.y / height)));
    return std::min(letters, lines[line] + size_t(std::max(0.0, std::round(p.x / advance))));
  }
  std::vector<Rect> areas(size_t from, size_t to) const override {
    std::vector<Rect> out;
    for (size_t i = 0; i < lines.size(); ++i) {
      // A line reaches up to the start of the next one, so the space or newline it broke at
      // belongs to it. With lines starting at 0 and 6, the range 4 to 8 gives two letters at the
      // end of the first and two at the start of the second.
      const size_t end = i + 1 < lines.size() ? lines[i + 1] : letters;
      const size_t a = std::max(from, lines[i]), b = std::min(to, end);
      if (a < b) out.push_back({double(a - lines[i]) * advance, double(i) * height, double(b - a) * advance, height});
    }
    return out;
  }
};

class ProbeLetters final : public Typesetter {
 public:
  std::shared_ptr<const TextBlock> set(const std::vector<StyledRun>& runs, const TextFit& fit) override {
    auto block = std::make_shared<ProbeText>();
    std::string text;
    double size = 0;
    for (const StyledRun& run : runs) text += run.text, size = std::max(size, run.font.size);
    block->advance = size / 2, block->height = std::ceil(size * 1.25), block->letters = text.size();
    // The 1e-6 keeps a width that rounding left just below a whole number of letters from losing
    // one. Room is at least one letter, so the loop below always moves on.
    const size_t room =
        fit.width == Unbounded ? text.size() + 1 : size_t(std::max(1.0, std::floor(fit.width / block->advance + 1e-6)));
    size_t most = fit.lines ? size_t(fit.lines) : size_t(-1);
    if (fit.height != Unbounded)
      most = std::min(most, size_t(std::max(1.0, std::floor(fit.height / block->height + 1e-6))));
    size_t longest = 0;
    for (size_t at = 0;;) {
      block->lines.push_back(at);
      // "hello world foo" with room for 10: the line would end within "world", so it goes back to
      // the space at 5 and the next one starts at 6, where the nine letters left fit. The search
      // for a space includes `end` itself, so a word that just fills the line stays. Without a
      // space the word is broken at `end`.
      size_t end = std::min({text.find('\n', at), text.size(), at + room});
      size_t next = end;
      if (end < text.size() && text[end] == '\n')
        ++next;
      else if (end < text.size())
        if (const size_t space = text.rfind(' ', end); space != std::string::npos && space > at)
          end = space, next = space + 1;
      longest = std::max(longest, end - at);
      if (next >= text.size()) break;
      // Tested after the end of the text, so a text that just fits its lines is not marked as cut.
      if (block->lines.size() == most) {
        block->cut = true;
        break;
      }
      at = next;
    }
    block->size = {std::ceil(double(longest) * block->advance), block->height * double(block->lines.size())};
    block->baseline = size;
    return block;
  }
};

struct Probe::Desk final : Surface {
  ProbeLetters letters;
  double time = 0, drawn = -1;  // `drawn`: the time of the last frame
  Size wanted;
  bool woken = false, frame_due = false;
  std::vector<std::pair<double, Action>> timers;
  std::vector<NativePlace> natives;
  std::vector<MenuItem> open_menu;
  Action menu_closed;  // while one is open
  std::optional<Drag> dragged;
  std::string title, tip;
  Cursor cursor = Cursor::arrow;
  SurfaceKind kind = SurfaceKind::window;
  std::unique_ptr<Tree> tree;  // of the page under test
  Tree* shown = nullptr;       // what stands on this surface
  Desk* parent = nullptr;
  std::vector<Desk*> sheets;
  std::unique_ptr<Probe> hand;                 // on this sheet
  std::vector<std::unique_ptr<Probe>> closed;  // those of sheets that have gone: one of their calls may be running

  ~Desk() override {
    if (!parent) return;
    std::erase(parent->sheets, this);
    // With `desk_` null, later calls on that Probe throw in desk(), while settle() returns
    // quietly. Those of sheets further down move up along with it.
    if (hand) hand->desk_ = nullptr, parent->closed.push_back(std::move(hand));
    for (auto& below : closed) parent->closed.push_back(std::move(below));
  }
  Typesetter& typesetter() override { return letters; }
  void wake() override { woken = true; }
  void nextFrame() override { frame_due = true; }
  double now() override { return time; }
  void after(double seconds, Action f) override { timers.emplace_back(time + seconds, std::move(f)); }
  void repaint(const Rect&) override {}
  void scrolled(const Rect&, double, double) override {}
  void placeNatives(const std::vector<NativePlace>& places) override { natives = places; }
  void focusNative(Element*, bool) override {}
  bool canUndo(const Element& field, bool redo) const override {
    return !redo && !field.find<FieldAttribute>()->text.empty();
  }
  void setCursor(Cursor now) override { cursor = now; }
  void openMenu(Point, std::vector<MenuItem> items, Action closed) override {
    closeMenu();
    open_menu = std::move(items), menu_closed = std::move(closed);
  }
  void updateMenu(std::vector<MenuItem> items) override {
    open_menu = std::move(items);
    if (open_menu.empty()) closeMenu();
  }
  void closeMenu() {
    open_menu.clear();
    // Emptied before it is called, so a callback that leads back here does not run twice. Whether
    // it is set also tells hasMenu() that a menu is open.
    if (const Action closed = std::exchange(menu_closed, {})) closed();
  }
  void tooltip(Point, const std::string& text) override { tip = text; }
  void startDrag(const Drag& drag, const Rect&, Point) override { dragged = drag; }
  std::unique_ptr<Surface> open(SurfaceKind k, const Rect&, Size size) override {
    auto desk = std::make_unique<Desk>();
    // The new Desk starts at its parent's time, since wait() moves the clocks of all windows
    // together and compares their timers with one time.
    desk->parent = this, desk->wanted = size, desk->kind = k, desk->time = time;
    sheets.push_back(desk.get());
    return desk;
  }
  void show(Tree& t) override {
    shown = &t;
    const Desk* window = this;
    while (window->parent) window = window->parent;
    // A sheet is at most as wide as the window at the bottom: 540 wanted in a window of 400 gives
    // 400. The height has no such limit.
    const double room = kind == SurfaceKind::sheet ? window->shown->size().w : Unbounded;
    t.resize({std::min(wanted.w == Ideal ? 540 : wanted.w, room), wanted.h == Ideal ? 600 : wanted.h});
  }
  void follow(const Rect&) override {}
  void setTitle(const std::string& t) override { title = t; }
  void semanticsChanged(Element*) override {}
  void announce(const std::string&) override {}

  // All windows that are open here, the uppermost first.
  void each(const std::function<void(Desk&)>& f) {
    for (Desk* sheet : std::vector<Desk*>(sheets.rbegin(), sheets.rend())) sheet->each(f);
    f(*this);
  }
  bool behindSheet() const {
    return std::any_of(sheets.begin(), sheets.end(), [](Desk* s) { return s->kind == SurfaceKind::sheet; });
  }
};

Probe::Probe(View view, Size size) : own_(std::make_unique<Desk>()), desk_(own_.get()) {
  desk_->tree = std::make_unique<Tree>(std::move(view), *desk_);
  desk_->shown = desk_->tree.get();
  desk_->tree->resize(size);
  settle();
}

Probe::Probe(Desk& desk) : desk_(&desk) {}

Probe::~Probe() {
  // The tree goes while the Desk is still whole. A sheet's Desk that goes along with it writes to
  // `sheets` and `closed`, which are declared after `tree` and would otherwise be destroyed before
  // it.
  if (own_) own_->tree.reset();
}

Probe::Desk& Probe::desk() const {
  if (!desk_) throw std::runtime_error("This sheet has closed");
  return *desk_;
}

Tree& Probe::tree() { return *desk().shown; }

// All windows come to rest, whichever was touched.
void Probe::settle() {
  if (!desk_) return;
  Desk* first = desk_;
  while (first->parent) first = first->parent;
  const auto turn = [](const auto& self, Desk& desk) -> bool {
    // Sheets come before the window under them. A turn may open or close some, so after one turn
    // the search starts again from the bottom window instead of going on with this list.
    for (Desk* sheet : std::vector<Desk*>(desk.sheets))
      if (self(self, *sheet)) return true;
    // The mark is cleared first, so that a wake() during the turn counts for another one.
    if (!std::exchange(desk.woken, false)) return false;
    desk.shown->turn();
    return true;
  };
  for (int turns = 0; turn(turn, *first); ++turns)
    if (turns == 1000) throw std::runtime_error("The view never comes to rest");
}

Probe& Probe::sheet() {
  Desk* top = &desk();
  while (!top->sheets.empty()) top = top->sheets.back();
  if (top == &desk()) throw std::runtime_error("No sheet is open over\n" + dump());
  if (!top->hand) top->hand.reset(new Probe(*top));
  return *top->hand;
}

bool Probe::hasSheet() const { return !desk().sheets.empty(); }

Probe& Probe::close() {
  Desk* top = &desk();
  while (!top->sheets.empty()) top = top->sheets.back();
  // The question goes to the tree below, whose guard may refuse; the sheet then stays open. If no
  // sheet is open over the bottom window, this merely settles.
  if (top->parent) top->parent->shown->presenter().wantsToClose();
  settle();
  return *this;
}

std::string Probe::dump() { return describe(semantics(tree().root())); }

std::vector<Spoken> Probe::all(const std::string& name) {
  std::vector<Spoken> out;
  const auto look = [&](const auto& self, const Spoken& s) -> void {
    if (s.label == name || s.tag == name) out.push_back(s);
    for (const Spoken& child : s.children) self(self, child);
  };
  look(look, semantics(tree().root()));
  return out;
}

bool Probe::has(const std::string& name) { return !all(name).empty(); }

Spoken Probe::find(const std::string& name) {
  auto found = all(name);
  if (found.empty()) throw std::runtime_error("There is no \"" + name + "\" in\n" + dump());
  return std::move(found.front());
}

std::string Probe::text() {
  std::string out;
  const auto read = [&](const auto& self, const Spoken& s) -> void {
    if (s.run < 0 && !(s.label + s.value).empty())
      out += s.label + (s.label.empty() || s.value.empty() ? "" : ": ") + s.value + '\n';
    for (const Spoken& child : s.children) self(self, child);
  };
  read(read, semantics(tree().root()));
  return out;
}

std::string Probe::tooltip() const { return desk().tip; }
Cursor Probe::cursor() const { return desk().cursor; }

// --- The mouse

static bool any(const Spoken&) { return true; }

// The first of this name that fits, scrolled to as a reader would.
Spoken Probe::reach(const std::string& name, bool (*fits)(const Spoken&)) {
  if (desk().behindSheet()) throw std::runtime_error('"' + name + "\" lies behind a sheet:\n" + sheet().dump());
  desk().closeMenu();
  settle();
  const auto found = [&] {
    auto all = this->all(name);
    const auto at = std::find_if(all.begin(), all.end(), fits);
    // If none fits, the first of this name is returned all the same, or find() throws. Callers
    // therefore test again, and can say that a thing is disabled rather than missing.
    return at == all.end() ? find(name) : std::move(*at);
  };
  Spoken s = found();
  const Rect window{0, 0, tree().size().w, tree().size().h};
  const Rect seen = common(tree().input().seenPlace(*s.element), window);
  // A row 10 high must be seen whole, while one 200 high needs just 16 in sight to be left where
  // it is.
  if (constexpr double enough = 16; seen.w < std::min(s.place.w, enough) || seen.h < std::min(s.place.h, enough)) {
    bringIntoSight(*s.element);
    settle();
    s = found();
  }
  return s;
}

Point Probe::middle(const Spoken& s) {
  // The middle of what is seen, not of the whole: a place from y = 580 to 640 in a window 600 high
  // gives 590.
  const Rect seen =
      common(common(s.place, tree().input().seenPlace(*s.element)), {0, 0, tree().size().w, tree().size().h});
  if (seen.empty()) throw std::runtime_error('"' + s.label + "\" is out of sight in\n" + dump());
  return {seen.x + seen.w / 2, seen.y + seen.h / 2};
}

Probe& Probe::press(const std::string& name) { return click(name, 1); }
Probe& Probe::doublePress(const std::string& name) { return click(name, 2); }

Probe& Probe::click(const std::string& name, int times) {
  const Spoken s = reach(name, [](const Spoken& x) { return x.pressable && x.enabled; });
  if (!s.enabled) throw std::runtime_error('"' + name + "\" is disabled in\n" + dump());
  // It may hold other buttons, also in its middle: then somewhere beside them.
  const Point p = middle(s);
  const Element* covers = nullptr;
  // Tries the middle, then points 35 and 48 percent of the width or height away from it. On a
  // button from x = 0 to 100 these are 15, 85, 2 and 98, and likewise up and down.
  for (const double part : {0.0, -0.35, 0.35, -0.48, 0.48})
    for (const bool up : {false, true}) {
      const Point at{p.x + (up ? 0 : part * s.place.w), p.y + (up ? part * s.place.h : 0)};
      const Element* hit = tree().input().hit(at);
      const Element* x = s.element;  // a text in a card that can be tapped
      while (x && x != hit) x = s.pressable ? nullptr : x->above();
      if (hit && hit != s.element && !x) covers = hit;
      if (!x) continue;
      for (int i = 1; i <= times; ++i)
        for (const auto kind : {PointerEvent::press, PointerEvent::release}) {
          // The event before may have closed this sheet, and tree() would throw.
          if (!desk_) return *this;
          tree().input().pointer({.kind = kind, .at = at, .clicks = uint8_t(i)});
          settle();
        }
      return *this;
    }
  throw std::runtime_error('"' + name + (s.pressable || covers ? "\" is covered in\n" : "\" cannot be pressed in\n") +
                           dump());
}

Probe& Probe::click(Point at, unsigned modifiers) {
  desk().closeMenu();
  for (const auto kind : {PointerEvent::press, PointerEvent::release}) {
    tree().input().pointer({.kind = kind, .at = at, .modifiers = modifiers});
    settle();
  }
  return *this;
}

Probe& Probe::hover(const std::string& name) {
  const Spoken s = reach(name, any);
  tree().input().pointer({.kind = PointerEvent::hover, .at = middle(s)});
  settle();
  return *this;
}

Probe& Probe::scroll(const std::string& name, double dy) {
  const Spoken s = reach(name, any);
  tree().input().wheel(middle(s), 0, dy);
  settle();
  return *this;
}

Probe& Probe::drop(const std::string& name, Drop what) {
  what.at = middle(reach(name, any));
  // The call with false asks whether the drop would be taken, and the view settles as under a
  // hovering drag. The one with true drops, and is not made after a refusal.
  const bool taken = tree().input().drop(what, false);
  settle();
  if (!taken || !tree().input().drop(what, true))
    throw std::runtime_error('"' + name + "\" takes no " + what.type + " in\n" + dump());
  settle();
  return *this;
}

// Also moves what follows the mouse by itself, such as the edge of a pane.
Probe& Probe::drag(const std::string& from, const std::string& to) {
  const Point a = middle(reach(from, any));
  const auto send = [&](PointerEvent::Kind kind, Point at) {
    tree().input().pointer({.kind = kind, .at = at});
    settle();
  };
  desk().dragged.reset();
  send(PointerEvent::press, a);
  send(PointerEvent::move, {a.x + 8, a.y + 8});
  // If the tree began a drag of its own, the surface has recorded it and it ends as a drop.
  // Otherwise the pointer goes on with the button held.
  if (const auto dragged = std::exchange(desk().dragged, {}))
    return drop(to, {.type = dragged->type, .text = dragged->text, .files = dragged->files});
  // find() and not reach(), which could scroll or close a menu between press and release.
  const Point b = middle(find(to));
  send(PointerEvent::move, b);
  send(PointerEvent::release, b);
  return *this;
}

// --- The finger

Probe& Probe::swipe(const std::string& name, double dx, double dy) {
  const Point from = middle(reach(name, any));
  return swipe(from, {from.x + dx, from.y + dy});
}

Probe& Probe::swipe(Point from, Point to) {
  constexpr int steps = 8;
  desk().closeMenu();
  for (int i = 0; i <= steps + 1 && desk_; ++i) {
    // The press is at 0, eight moves follow, and the release comes where the last move ended,
    // since `part` stops at 1. A swipe by 80 thus moves 10 at a time. The loop ends early if a
    // step closes this sheet.
    const double part = std::min(1.0, double(i) / steps);
    const auto kind = i == 0 ? PointerEvent::press : i <= steps ? PointerEvent::move : PointerEvent::release;
    tree().input().touch({.kind = kind, .at = {from.x + part * (to.x - from.x), from.y + part * (to.y - from.y)}});
    settle();
  }
  return *this;
}

Probe& Probe::longPress(const std::string& name) {
  const Point at = middle(reach(name, any));
  tree().input().touch({.kind = PointerEvent::press, .at = at});
  wait(std::chrono::duration<double>(Finger::long_press + 0.05));
  tree().input().touch({.kind = PointerEvent::release, .at = at});
  settle();
  return *this;
}

// --- Keys and actions

Probe& Probe::act(const std::string& name, const std::string& action) {
  for (const Spoken& s : all(name)) {
    Action f = action == "raise" ? s.raise : action == "lower" ? s.lower : nullptr;
    // A named action called "raise" or "lower" wins over the plain one, as it is set later.
    // Elements without the action are passed over, so a later one of the same name may supply it.
    for (const SpokenAction& named : s.actions)
      if (named.name == action) f = named.run;
    if (!f) continue;
    if (!s.enabled) throw std::runtime_error('"' + name + "\" is disabled in\n" + dump());
    f();
    settle();
    return *this;
  }
  throw std::runtime_error('"' + name + "\" has no action \"" + action + "\" in\n" + dump());
}

static bool isField(const Spoken& s) { return s.role == Role::field && s.enabled; }

Probe& Probe::type(const std::string& field, const std::string& text) {
  const Spoken s = reach(field, isField);
  if (!isField(s)) throw std::runtime_error("There is no open field \"" + field + "\" in\n" + dump());
  tree().input().focus(s.element);
  settle();
  tree().input().typed(*s.element, text);
  settle();
  return *this;
}

Probe& Probe::submit(const std::string& field) {
  const Spoken s = reach(field, isField);
  if (!isField(s)) throw std::runtime_error("There is no open field \"" + field + "\" in\n" + dump());
  tree().input().focus(s.element);
  settle();
  tree().input().submitted(*s.element);
  settle();
  return *this;
}

// What the tree leaves to a native field is typed at its end.
Probe& Probe::key(const std::string& keys) {
  if (desk().menu_closed && keys == "Escape") {
    desk().closeMenu();
    settle();
    return *this;
  }
  const KeyPress key = keyPress(keys);
  Input& input = tree().input();
  // The row of an open menu is asked first; the input gets the key if that does not take it.
  const bool taken = (hasMenu() && tree().presenter().menuKey(key)) || input.key(key);
  Element* const field = input.focused() && input.focused()->kind() == Kind::field ? input.focused() : nullptr;
  if (!taken && field && keys != "Escape") {
    std::string text = field->find<FieldAttribute>()->text;
    // Return submits a field of one line. In one of several it adds a line, and Ctrl+Return
    // submits. typed() replaces the whole text, so the old one is put in front of what is new.
    const bool many = field->find<FieldAttribute>()->options.to > 1;
    if (key.key == "Return" && (!many || key.modifiers == Ctrl))
      input.submitted(*field);
    else if (key.key == "Return" || !key.text.empty())
      input.typed(*field, text + (key.key == "Return" ? "\n" : key.text));
    else if (key.key == "Backspace" && !text.empty())
      text.pop_back(), input.typed(*field, text);
  } else if (!taken && keys == "Escape" && desk().parent) {
    // An Escape that nothing took closes the sheet. On the bottom window there is nothing to
    // close, and it just settles.
    return close();
  }
  settle();
  return *this;
}

// --- Time

Probe& Probe::wait(std::chrono::duration<double> duration) {
  Desk* first = &desk();
  while (first->parent) first = first->parent;
  const double end = first->time + duration.count();
  // Up to ten seconds the step is 1/60; beyond that the wait is split into 600, so a minute goes
  // by in steps of 0.1.
  const double step = std::max(1.0 / 60, duration.count() / 600);  // between frames
  for (;;) {
    double next = end;
    first->each([&](Desk& desk) {
      if (desk.frame_due) next = std::min(next, first->time + step);
      // An overdue timer counts as due now, so the clock never runs backwards.
      for (const auto& [at, f] : desk.timers) next = std::min(next, std::max(at, first->time));
    });
    first->each([&](Desk& desk) { desk.time = next; });
    bool ran = false;
    first->each([&](Desk& desk) {
      if (ran) return;  // it may have closed others
      const auto due = std::min_element(desk.timers.begin(), desk.timers.end(),
                                        [](const auto& a, const auto& b) { return a.first < b.first; });
      if (due != desk.timers.end() && due->first <= next) {
        // Taken out of the list before it runs, as it may add timers and so move the entries.
        const Action f = std::move(due->second);
        desk.timers.erase(due);
        f();
        ran = true;
      } else if (desk.frame_due && next < end && next > desk.drawn) {  // once, so that the timers of others run too
        desk.frame_due = false;
        desk.drawn = next;
        desk.shown->frame();
        ran = true;
      }
    });
    settle();
    // Reaching the end is not enough: a timer run there may have set another that is due at once,
    // so the loop goes on until a pass runs nothing. A frame that would fall on the end itself
    // stays due for the next wait.
    if (!ran && next >= end) return *this;
  }
}

// --- Menus

bool Probe::hasMenu() const { return bool(desk().menu_closed); }

Probe::Menu Probe::menu() {
  if (!hasMenu()) throw std::runtime_error("No menu is open over\n" + dump());
  return Menu(*this, desk().open_menu);
}

Probe::Menu Probe::menu(const std::string& name) {
  press(name);
  return menu();
}

Probe::Menu Probe::contextMenu(const std::string& name) {
  const Point at = middle(reach(name, any));
  tree().input().contextMenu(at);
  settle();
  return menu();
}

// The reference points into this Menu's own copy of the items and ends with it.
const MenuItem& Probe::Menu::item(const std::string& title) const {
  for (const MenuItem& item : items_)
    if (item.title == title) return item;
  std::string all;
  for (const std::string& t : titles()) all += "\n  " + t;
  throw std::runtime_error("There is no \"" + title + "\" in the menu" + all);
}

std::vector<std::string> Probe::Menu::titles() const {
  std::vector<std::string> out;
  for (const MenuItem& item : items_) out.push_back(item.separator ? "-" : item.title);
  return out;
}

bool Probe::Menu::has(const std::string& title) const {
  for (const MenuItem& item : items_)
    if (item.title == title) return true;
  return false;
}

Probe::Menu Probe::Menu::menu(const std::string& title) const { return Menu(probe_, item(title).items); }

void Probe::Menu::press(const std::string& title) const {
  const MenuItem& chosen = item(title);
  if (!chosen.enabled) throw std::runtime_error('"' + title + "\" is disabled");
  // The action runs while the menu still counts as open, and the closing call follows. An item
  // without an action merely closes the menu.
  const Action f = chosen.chosen;
  if (f) f();
  probe_.desk().closeMenu();
  probe_.settle();
}

Probe& Probe::resize(double w, double h) {
  tree().resize({w, h});
  settle();
  return *this;
}

}  // namespace view
