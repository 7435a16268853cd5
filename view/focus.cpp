// The keyboard: who has the focus, where Tab goes, shortcuts, and what keys do by themselves.
#include <algorithm>
#include <set>

#include "view/controls/rows.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/present.h"

namespace view {

// Reads "Ctrl+Shift+z" as key "Z" with both modifiers and no text. Without Ctrl or Alt there is
// text as well: "a" gives key "A" and text 'a', "Shift+a" gives 'A'.
KeyPress keyPress(const std::string& keys) {
  KeyPress press;
  std::string_view rest = keys;
  for (const auto& [name, modifier] : {std::pair{std::string_view("Ctrl+"), Ctrl}, {"Shift+", Shift}, {"Alt+", Alt}})
    if (const size_t at = rest.find(name); at != rest.npos && at + name.size() < rest.size())
      press.modifiers |= modifier;
  // The last character is left out of the search, so that "Ctrl++" yields the key "+" and not an
  // empty one.
  if (const size_t plus = rest.substr(0, rest.size() - 1).rfind('+'); plus != rest.npos) rest.remove_prefix(plus + 1);
  press.key = rest;
  if (press.key.size() == 1) press.key[0] = char(std::toupper(press.key[0]));
  if (press.modifiers & (Ctrl | Alt)) return press;
  if (press.key == "Space") press.text = ' ';
  if (press.key.size() == 1) press.text = char(press.modifiers & Shift ? press.key[0] : std::tolower(press.key[0]));
  return press;
}

static bool matches(const std::string& keys, const KeyPress& press) {
  const KeyPress wanted = keyPress(keys);
  // "?" and "1" need Shift on one keyboard and not on another.
  const unsigned free = press.key.size() == 1 && !std::isalpha(static_cast<unsigned char>(press.key[0])) ? Shift : 0;
  // So "Ctrl+1" also matches when Shift is down, while for letters Shift still counts: "Ctrl+Z" is
  // not Ctrl+Shift+Z.
  return wanted.key == press.key && (wanted.modifiers | free) == (press.modifiers | free);
}

// --- Who can have the focus

// Said of an element, or of the views that were wrapped around it alone.
static std::optional<bool> mayFocus(const Element& e) {
  for (const Element* x = &e; x; x = x->above()) {
    std::optional<bool> said;
    x->node->each<FocusAttribute>([&](const FocusAttribute& a) {
      if (a.focusable && !said) said = a.focusable;
    });
    // The element's own word counts either way, but from a wrapper only a no is heard: a yes there
    // may be meant for the wrapper itself. An empty result leaves the decision to the caller.
    if (said && (x == &e || !*said)) return said;
    if (!x->above() || x->above()->children.size() > 1) break;
  }
  return {};
}

static bool takesKeys(const Element& e) {
  const bool own =
      e.find<PressAttribute>() || e.find<AdjustAttribute>() || e.kind() == Kind::field || e.kind() == Kind::native;
  // Buttons, adjustable views, fields and native views take keys unless told not to. Another view
  // needs a FocusAttribute that says yes; one that merely watches the focus does not make it a
  // stop.
  return (own || e.find<FocusAttribute>()) && mayFocus(e).value_or(own);
}

static bool isSilent(const Element& e) {
  bool silent = false;
  e.node->each<SpeakAttribute>([&](const SpeakAttribute& a) { silent |= a.silent; });
  return silent;
}

// The arrow keys go through its rows.
static bool isList(const Element& e) {
  bool is_list = false;
  e.node->each<FocusAttribute>([&](const FocusAttribute& a) { is_list |= a.alone; });
  return is_list;
}

static Element* scrollOfRows(const Element& lazy) {
  // Within a list the arrow keys travel through the rows, so Tab needs no stops for rows that are
  // not made yet. Null also results where no scroll view is around.
  for (const Element* x = &lazy; x; x = x->above())
    if (isList(*x)) return nullptr;
  Element* x = lazy.parent;
  while (x && x->kind() != Kind::scroll) x = x->parent;
  return x;
}

static const Element* firstGrid(const Element& e) {
  if (e.skipped || e.kind() == Kind::lazyGrid) return e.skipped ? nullptr : &e;
  for (const auto& child : e.children)
    if (const Element* found = firstGrid(*child)) return found;
  return nullptr;
}

// Appends the Tab stops of a subtree in tree order. A stop is a view (run -1), a live run of a
// text (its index), or a row that does not exist yet, given by its lazy container and the row's
// name. The last kind cannot take the focus; focusNext() scrolls to it and looks again.
void Input::stopsBelow(Element& e, bool backwards, std::vector<Stop>& out) const {
  if (e.skipped || isSilent(e)) return;
  const size_t first = out.size();
  if (takesKeys(e) && isEnabled(e)) out.push_back({&e, -1});
  if (e.kind() == Kind::text)
    for (size_t i = 0; i < e.find<TextAttribute>()->runs.size(); ++i)
      if (selection_.isLive(e, i)) out.push_back({&e, int(i)});
  if (e.find<AdjustAttribute>()) return;  // the arrow keys do what its buttons do
  const bool lazy = (e.kind() == Kind::lazyList || e.kind() == Kind::lazyGrid) && scrollOfRows(e);
  // One round more than there are children, because rows may be missing before each child and
  // after the last: three children have four gaps.
  for (size_t i = 0; i <= e.children.size(); ++i) {
    if (lazy)
      if (std::string row = missingRow(e, i, backwards); !row.empty()) out.push_back({&e, -1, std::move(row)});
    if (i < e.children.size()) stopsBelow(*e.children[i], backwards, out);
  }
  // The keys of a grid come where its cells begin, after what stands above them on its page.
  if (out.size() <= first || out[first].element != &e || !isList(e)) return;
  const Element* const cells = firstGrid(e);
  if (!cells) return;
  const double top = canvasPlace(*cells).y;
  const auto begin = out.begin() + long(first);
  const auto is_below = [this, top](const Stop& s) { return canvasPlace(*s.element).y >= top; };
  // Moves the list's own stop behind those above the grid: list, search, button, cell becomes
  // search, button, list, cell. If nothing lies at or below the grid's top, the list comes last.
  std::rotate(begin, begin + 1, std::find_if(begin + 1, out.end(), is_below));
}

static Element* receiver(Element& e) {
  if (e.skipped) return nullptr;
  // The view itself is preferred to what is in it. Whether it is enabled is not asked here;
  // focus() does that for the one found.
  if (takesKeys(e)) return &e;
  for (auto& child : e.children)
    if (Element* found = receiver(*child)) return found;
  return nullptr;
}

static Element* firstList(Element& e) {
  if (e.skipped) return nullptr;
  if (isList(e) && takesKeys(e)) return &e;
  for (auto& child : e.children)
    if (Element* found = firstList(*child)) return found;
  return nullptr;
}

static bool holds(const Element& e, const Element* x) {
  while (x && x != &e) x = x->above();
  return x;
}
static bool hasFocus(const Element& e, const FocusAttribute& a, const Element* focused) {
  // A list has the focus only when it is focused itself; any other view also has it through what
  // it contains.
  return a.alone ? &e == focused : holds(e, focused);
}

// Not one of two arrangements that was not taken, or on a page below another.
static bool isThere(const Element& e) {
  const Element* x = &e;
  while (x && !x->skipped) x = x->above();
  return !x;
}

// --- Moving the focus

// Where the reader has led the keys. What only gets them back, as a page that was covered, stays as it was scrolled.
static void showWhereKeysStand(Element& e) {
  bringIntoSight(e);
  if (isList(e)) showLead(e);
}

void Input::give(Element* e, int run) {
  // Stops the circle in which a binding sets the focus and the focus sets the binding.
  if (e == focused_ && run == focused_run_) return;
  Element* const before = std::exchange(focused_, e);
  focused_run_ = run;
  // Both are substitutes for a focus as the place where Tab goes on, and are out of date after any
  // change. Who needs them with no focus must set them after this call, as coveredAnew() does with
  // entered_.
  lost_.reset();
  entered_ = nullptr;
  const auto tell = [](Element* from, const Element* other, bool on) {
    for (Element* x = from; x; x = x->above()) {
      const auto node = x->node;
      node->each<FocusAttribute>([&](const FocusAttribute& a) {
        // Views that contain both the old and the new focus are left out, so a form hears nothing
        // when the focus goes from one of its fields to another. The value is read first, and set
        // only if it differs.
        if (!a.focused.bound() || !hasFocus(*x, a, from) || hasFocus(*x, a, other)) return;
        if (Tree::run(*x, a.focused.get) != on) Tree::run(*x, a.focused.set, on);
      });
    }
  };
  // The loss is told before the gain. Where both views write to one shared state, the new focus
  // therefore has the last word.
  tell(before, e, false);
  tell(e, before, true);
  for (Element* x : {before, e})
    if (x) tree_.paintChanged(*x), tree_.semanticsChanged(*x);
}

void Input::focus(Element* e, int run, bool selects) {
  // A container hands the focus to the first view in it that takes keys. A given run means exactly
  // this text, so nothing is looked for inside.
  if (e && run < 0)
    if (Element* inner = receiver(*e)) e = inner;
  // A disabled target leaves the focus where it was; null, in contrast, takes it away.
  if (e && !isEnabled(*e)) return;
  give(e, run);
  // Anything but a field or native view passes null, so that a field that had the platform's focus
  // does not go on receiving what is typed.
  tree_.surface.focusNative(e && (e->kind() == Kind::field || e->kind() == Kind::native) ? e : nullptr, selects);
}

// What is covered keeps no focus, but gets it back. Not a field, since a phone would show its keyboard.
void Input::coveredAnew(Element& stack) {
  // The stack must have at least one child; the last one is taken as the page on top.
  Element* const top = stack.children.back().get();
  for (Element* x = focused_; x; x = x->above()) {
    if (!x->skipped) continue;
    // Kept under the covered layer x, not under the focused view, because the layer is what is
    // compared with the top when it comes back.
    if (focused_->kind() != Kind::field && focused_->kind() != Kind::native)
      covered_.push_back({x, {focused_, focused_run_}});
    focus(nullptr);
    break;
  }
  // A focus that is still in sight stays, and nothing is restored over it.
  if (focused_) return;
  entered_ = top;
  const auto before = std::ranges::find_if(covered_, [top](const auto& layer) { return layer.first == top; });
  const Stop back = before == covered_.end() ? Stop() : before->second;
  // The record for this page is used up, and those whose layer has gone go with it. It has been
  // copied to `back` before, as erasing would invalidate it.
  std::erase_if(covered_, [top](const auto& layer) { return !layer.first || layer.first == top; });
  if (back.element) focus(back.element, back.run);
}

void Input::fieldFocused(Element& field, bool on) {
  // Uses give() and not focus(), since the platform has already moved its own focus. A loss
  // reported late, when another view has the focus, changes nothing.
  if (on)
    give(&field, -1);
  else if (focused_ == &field)
    give(nullptr, -1);
}

// Moves the focus one stop on, or back, and wraps at the ends. Without a focus it starts from the
// page just entered, else from where the focused view was lost, else from the first or last stop.
// `searched` holds the lazy containers already scrolled for this one key press.
bool Input::focusNext(bool backwards, std::vector<const Element*> searched) {
  std::vector<Stop> all;
  stopsBelow(tree_.root(), backwards, all);
  // Without this, a row that still is not made after scrolling to it would be tried again and
  // again.
  std::erase_if(all, [&](const Stop& s) { return !s.row.empty() && std::ranges::count(searched, s.element); });
  if (all.empty()) return false;
  auto at = std::find(all.begin(), all.end(), Stop{focused_, focused_run_});
  if (at != all.end()) {
    if (backwards)
      at = at == all.begin() ? all.end() - 1 : at - 1;
    else
      at = at + 1 == all.end() ? all.begin() : at + 1;
  } else if (entered_) {
    const auto inside = [this](const Stop& s) { return holds(*entered_, s.element); };
    // Forwards this is the first stop of the page, backwards the last one: the loop goes on while
    // the next stop is also inside.
    at = std::ranges::find_if(all, inside);
    while (backwards && at != all.end() && at + 1 != all.end() && inside(*(at + 1))) ++at;
    if (at == all.end()) at = all.begin();
  } else if (lost_) {  // the next one to what has gone: below it, or else after what is above it
    const auto in_column = [&](const Stop& s) {
      const Rect r = canvasPlace(*s.element);
      return s.row.empty() && r.x < lost_->right() && r.right() > lost_->x;
    };
    const auto is_later = [&](const Stop& s) {
      const Rect r = canvasPlace(*s.element);
      return s.row.empty() && (r.y > lost_->y + 1 || (r.y > lost_->y - 1 && r.x >= lost_->x));
    };
    at = std::ranges::find_if(all, [&](const Stop& s) { return in_column(s) && is_later(s); });
    if (at == all.end()) {
      // With nothing later in the same column, the search starts behind the last stop that is in
      // it. If the column has no stops at all, base() is the beginning, and the whole order is
      // searched.
      const auto after = std::find_if(all.rbegin(), all.rend(), in_column).base();
      at = std::find_if(after, all.end(), is_later);
      if (at == all.end()) at = after;
    }
    // The position found is the one after the gap, so going backwards means the one before it.
    // Past the end, the last stop is taken in either direction.
    if (at == all.end() || (backwards && at != all.begin())) --at;
  } else {
    at = backwards ? all.end() - 1 : all.begin();
  }
  const Stop next = *at;
  Element& e = *next.element;
  showFocus(true);
  if (!next.row.empty()) {
    // The focus stays where it is for now, so the repeated call starts from the same place and
    // finds the new row as an ordinary stop.
    scrollTo(*scrollOfRows(e), next.row, AllSides);
    searched.push_back(&e);
    tree_.afterwards(e, [this, backwards, searched] { focusNext(backwards, searched); });
    return true;
  }
  focus(&e, next.run, true);
  showWhereKeysStand(e);
  tree_.afterwards(e, [this, &e] {  // rows that were made above it may have moved it away
    if (focused_ == &e) showWhereKeysStand(e);
  });
  return true;
}

// Mouse and keys share one focus; this only decides whether it is shown, and repaints when that
// changes.
void Input::showFocus(bool on) {
  if (std::exchange(keys_used_, on) != on && focused_) tree_.paintChanged(*focused_);
}

void Input::described(Element& e) {
  // A view may be described many times, but is entered once.
  if (e.find<PlaceAttribute>() && std::ranges::none_of(places_, [&e](const auto& known) { return known.first == &e; }))
    places_.push_back({&e, {}});
  if (e.kind() == Kind::text) selection_.described(e);
  if (e.find<CursorAttribute>())  // something else may lie under the mouse now
    tree_.afterwards(e, [this] {
      if (mouse_ && !held_) hover(mouse_);
    });
  int counter = -1;
  bool first = false;
  e.node->each<FocusAttribute>([&](const FocusAttribute& a) {
    counter = std::max(counter, a.counter), first |= a.first;
    if (!a.focused.bound()) return;
    tree_.watch(e, [this, &e, a] {
      // Compared here and once more when the turn is over, since the focus or the binding may have
      // changed in between. Setting the binding from give() ends here, as both then agree.
      if (a.focused.get() == hasFocus(e, a, focused_)) return;
      tree_.afterwards(e, [this, &e, a] {
        const bool on = a.focused.get();
        if (on == hasFocus(e, a, focused_) || !isThere(e)) return;
        focus(on ? &e : nullptr);
        if (on) bringIntoSight(e);
      });
    });
  });
  if (counter < 0 && !first) return;
  const bool fresh = !e.focus_counter;
  // On first sight `seen` equals the counter, so a counter alone does not take the focus when a
  // view appears. Later a rise does: from 0 to 1 focuses, an unchanged 1 does not.
  const int seen = std::exchange(e.focus_counter, counter).value_or(counter);
  // Who clicks "Explore" in the sidebar goes on by typing; who came there by its arrow keys goes on by these.
  const bool clicked = fresh && focused_ && isList(*focused_) && !keys_used_;
  if (fresh ? first && (!focused_ || clicked) : counter > seen)
    tree_.afterwards(e, [this, &e, fresh, clicked] {
      if (!isThere(e)) return;
      // After a click in a list the focus is moved only for a field to type in. Otherwise it stays
      // in the list.
      if (const Element* const inner = receiver(e); clicked && (!inner || inner->kind() != Kind::field)) return;
      enter(e, !fresh);
    });
}

void Input::enter(Element& e, bool is_found) {
  Element* const list = is_found ? firstList(e) : nullptr;  // rather than a button above it
  focus(list ? list : &e, -1, true);
  bringIntoSight(e);
  if (list) showLead(*list);
  // Who goes from a search to what it has found means the first of it.
  const auto rests = [] {
    // Read within the list through Tree::run, as nearestList depends on the view that is running.
    // If the lead row is not selected, Down is sent as if typed, so the list's own handler does
    // the selecting.
    const ListOf rows = nearestList;
    return rows && !rows->selection.get().contains(rows->lead.get());
  };
  if (list && Tree::run(*list, rests)) key({.key = "Down"});
}

// From a search to what Tab reaches first below it. The next field is nothing that it has found.
bool Input::enterFound() {
  // Needs a focused view, which key() ensures. Stops are searched from the field onwards in Tab
  // order, and the first whose top is at or below the field's bottom is taken; rows not made yet
  // are passed over.
  std::vector<Stop> stops;
  stopsBelow(tree_.root(), false, stops);
  const double end = canvasPlace(*focused_).bottom();
  const auto is_below = [&](const Stop& s) { return s.row.empty() && canvasPlace(*s.element).y >= end; };
  const auto found = std::find_if(std::ranges::find(stops, Stop{focused_, focused_run_}), stops.end(), is_below);
  if (found == stops.end() || found->element->kind() == Kind::field) return false;
  enter(*found->element, true);
  return true;
}

// --- Keys

static bool plain(const KeyPress& key) { return !(key.modifiers & (Ctrl | Alt)); }

// What a text field does by itself. Its Return submits, or ends a line where it has several; where nothing was typed,
// there is nothing of its own to take back.
static bool isForField(const Element& field, const KeyPress& key) {
  // F1 and the like are longer than one character, so the letter F itself still counts as typing.
  const bool function = key.key.size() > 1 && key.key[0] == 'F' && std::isdigit(static_cast<unsigned char>(key.key[1]));
  if (function || key.key == "Escape" || key.key == "Tab" || key.modifiers & Alt) return false;
  const auto& options = field.find<FieldAttribute>()->options;
  // A single line without a submit action does not claim Return, which lets key() go on to the
  // default button.
  if (key.key == "Return") return options.to > 1 && plain(key) ? true : bool(options.submit);
  // Ctrl+Y and Ctrl+Shift+Z ask for redo, Ctrl+Z for undo. If the field has neither, the key is
  // free for a shortcut of the app.
  if (key.modifiers & Ctrl && (key.key == "Z" || key.key == "Y"))
    return field.tree.surface.canUndo(field, key.key == "Y" || key.modifiers & Shift);
  static const std::set<std::string> with_ctrl{"A",  "C",    "V",    "X",   "Left",      "Right",
                                               "Up", "Down", "Home", "End", "Backspace", "Delete"};
  return plain(key) || with_ctrl.contains(key.key);
}

// Returns whether the key was used; false leaves it to the platform. The order is the rule of
// precedence: handlers around the focus, the field's own editing, shortcuts, and last what keys do
// by themselves. Moving a step changes who wins.
bool Input::key(const KeyPress& key) {
  static const std::set<std::string> moves{"Tab",  "Up",  "Down",  "Left",   "Right",
                                           "Home", "End", "Space", "Return", "Menu"};
  // Keys that move or press show where the focus is; ordinary typing does not.
  if ((plain(key) && moves.contains(key.key)) || key.key == "F10" || (key.modifiers == Alt && key.key.size() == 1))
    showFocus(true);
  rest(tip_);
  if (focused_ && focused_->kind() == Kind::native) {
    const auto& object = focused_->find<NativeAttribute>()->object;
    // A native view keeps Ctrl+C and whatever it says it needs, before any handler or shortcut
    // sees it.
    if ((key.key == "C" && key.modifiers == Ctrl) || (object && object->needs(key))) return false;
    return offerKey(key) || shortcut(key) || (key.key == "Tab" && plain(key) && focusNext(key.modifiers & Shift));
  }
  if (offerKey(key)) return true;
  if (focused_ && focused_->kind() == Kind::field && isForField(*focused_, key)) {
    const auto& field = *focused_->find<FieldAttribute>();
    // False lets the field do its own editing. A search field has two exceptions: Down leads to
    // the results, and Ctrl+Z may go to a shortcut while first_clicked_ is set, which typed()
    // clears.
    if (!field.options.search) return false;
    if (key.key == "Down" && !key.modifiers) return !field.text.empty() && enterFound();
    // What was done to a find is taken back before the words that found it.
    return !first_clicked_.empty() && key.key == "Z" && key.modifiers == Ctrl && shortcut(key);
  }
  if (shortcut(key)) return true;
  if (key.key == "Tab" && plain(key)) return focusNext(key.modifiers & Shift);
  if (key.key == "Menu" || (key.key == "F10" && key.modifiers == Shift)) return contextMenu();
  if (selection_.selects() && key.modifiers == Ctrl) {
    if (key.key == "A") {
      selection_.all();
      return true;
    }
    if (key.key == "C") return selection_.copy();
  }
  const bool button = focused_ && (focused_run_ >= 0 || focused_->find<PressAttribute>());
  // A held key is used up without pressing again, so that holding Return does not press a button
  // many times.
  if (button && plain(key) && (key.key == "Return" || key.key == "Space"))
    return key.repeated || press(*focused_, focused_run_);
  if (key.key == "Return") return key.repeated || pressDefault(tree_.root());
  // With Ctrl or Alt, arrows and Space neither adjust nor scroll.
  if (!plain(key)) return false;
  return adjust(key) || roll(key);
}

// To `.onKey` of the focused view and those around it. What is for a field itself is only offered to handlers of that
// field, as a list of names that is open below it: a page that turns by arrow keys must not disturb it.
bool Input::offerKey(const KeyPress& key) {
  const bool for_field = focused_ && focused_->kind() == Kind::field && isForField(*focused_, key);
  bool own = true;  // still within the struct that shows the field
  std::vector<Element*> handlers;
  for (Element* x = focused_; x; x = x->above()) {
    if (x->find<KeyAttribute>()) handlers.push_back(x);
    if (x->kind() == Kind::composed) own = false;
    // Once outside the struct that shows the field, the walk stops at the first parent with
    // several children. Handlers collected so far are still asked.
    if (for_field && !own && x->above() && x->above()->children.size() > 1) break;
  }
  if (!focused_) {  // those that do not wait for a focus, the uppermost first
    const auto look = [&](const auto& self, Element& e) -> void {
      // A subtree whose view may have the focus is left out whole: its handlers wait until it is
      // focused.
      if (e.skipped || mayFocus(e).value_or(false)) return;
      for (auto child = e.children.rbegin(); child != e.children.rend(); ++child) self(self, **child);
      if (e.find<KeyAttribute>()) handlers.push_back(&e);
    };
    look(look, tree_.root());
  }
  for (Element* x : handlers) {
    if (!isEnabled(*x)) continue;
    const auto node = x->node;
    bool taken = false;
    // Handlers on one view are asked in turn until one takes the key; the rest are not run.
    node->each<KeyAttribute>([&](const KeyAttribute& a) { taken = taken || Tree::run(*x, a.f, key); });
    if (taken) return true;
  }
  return false;
}

// --- Shortcuts

static Element* pressable(Element& e) {
  if (e.skipped) return nullptr;
  if (e.find<PressAttribute>()) return &e;
  for (auto& child : e.children)
    if (Element* found = pressable(*child)) return found;
  return nullptr;
}

// The uppermost child first, where they lie on each other.
template <class F>
static bool anyChild(Element& e, const F& f) {
  const auto look = [&](auto& child) { return f(*child); };
  // In a stack the last child lies on top, so a dialog's shortcut wins over the same one on the
  // page beneath it.
  if (e.kind() == Kind::zstack || e.kind() == Kind::overlay)
    return std::any_of(e.children.rbegin(), e.children.rend(), look);
  return std::any_of(e.children.begin(), e.children.end(), look);
}

// The innermost first; `done` has been looked through before. Menus are opened in passing, but not those of rows that
// the focus is not in: each would have the same keys.
bool Input::shortcutBelow(Element& e, const KeyPress& key, const Element* done, bool in_menus) {
  if (e.skipped || &e == done) return false;
  if (in_menus && (e.kind() == Kind::lazyList || e.kind() == Kind::lazyGrid)) return false;
  if (anyChild(e, [&](Element& child) { return shortcutBelow(child, key, done, in_menus); })) return true;
  if (in_menus) {
    bool taken = false;
    e.node->each<MenuAttribute>([&](const MenuAttribute& menu) {
      // A context menu counts only when the focus is within its view, other menus wherever they
      // are.
      if (taken || (menu.context && !holds(e, focused_)) || !isEnabled(e)) return;
      // The items are mounted just to be searched. Direct items come before those in nested menus,
      // and the tree gets them back whether or not one matched.
      auto items = tree_.mountLoose(e, menu.items);
      taken = shortcutBelow(*items, key, nullptr, false) || shortcutBelow(*items, key, nullptr, true);
      tree_.leave(std::move(items));
    });
    return taken;
  }
  const auto node = e.node;
  bool taken = false;
  node->each<ShortcutAttribute>([&](const ShortcutAttribute& a) {
    if (taken || !matches(a.keys, key)) return;
    if (a.f && isEnabled(e)) {
      // A repeated key counts as taken but does not run the action again.
      if (!key.repeated) Tree::run(e, a.f);
      taken = true;
    } else if (Element* button = a.f ? nullptr : pressable(e)) {
      // A shortcut without an action of its own presses the first button in its view. If that is
      // refused, the key stays free for others.
      taken = key.repeated ? isEnabled(*button) : press(*button);
    }
  });
  return taken;
}

bool Input::refreshBelow(Element& e, const Element* done) {
  if (e.skipped || &e == done) return false;
  // Inner pages come before outer ones, so that the refresh nearest to the focus runs.
  if (anyChild(e, [&](Element& child) { return refreshBelow(child, done); })) return true;
  const auto node = e.node;
  const auto* refresh = node->find<RefreshAttribute>();
  if (!refresh || !isEnabled(e)) return false;
  Tree::run(e, refresh->f);
  return true;
}

bool Input::shortcut(const KeyPress& key) {
  const auto outwards = [&](const auto& look) {
    const Element* done = nullptr;
    // Searches the focused view, then the whole subtree of each view around it. `done` is the part
    // just searched, which spares looking through it, and mounting its menus, a second time.
    for (Element* x = focused_ ? focused_ : &tree_.root(); x; done = x, x = x->above())
      if (look(*x, done)) return true;
    return false;
  };
  // Everything visible is tried before any menu is opened, so a button outside wins over a menu
  // item closer to the focus.
  for (const bool in_menus : {false, true})
    if (outwards([&](Element& x, const Element* done) { return shortcutBelow(x, key, done, in_menus); })) return true;
  return key.key == "F5" && !key.modifiers &&
         outwards([&](Element& x, const Element* done) { return refreshBelow(x, done); });
}

bool Input::pressDefault(Element& e) {
  if (e.skipped) return false;
  // If press() refuses, the search goes on to the views inside and after this one.
  if (const auto* button = e.find<PressAttribute>(); button && button->role == ButtonRole::standard && press(e))
    return true;
  return std::any_of(e.children.begin(), e.children.end(), [&](auto& child) { return pressDefault(*child); });
}

// --- What keys do by themselves

bool Input::adjust(const KeyPress& key) {
  const auto node = focused_ ? focused_->node : nullptr;
  const auto* adjust = node ? node->find<AdjustAttribute>() : nullptr;
  if (!adjust) return false;
  const Action* f = key.key == "Up" || key.key == "Right"    ? &adjust->up
                    : key.key == "Down" || key.key == "Left" ? &adjust->down
                                                             : nullptr;
  // Without an action for that direction the key is not used, and roll() may scroll with it.
  if (!f || !*f || !isEnabled(*focused_)) return false;
  Tree::run(*focused_, *f);
  return true;
}

bool Input::roll(const KeyPress& key) {
  constexpr double line = 40;
  const auto by = [&](Element& scroll) {
    // A page leaves one line of the old content in sight: 560 points for a height of 600. Views
    // lower than two lines still move by a whole line.
    const double page = std::max(line, scroll.place.h - line);
    const std::pair<const char*, Point> ways[] = {{"Up", {0, -line}},   {"Down", {0, line}},    {"Left", {-line, 0}},
                                                  {"Right", {line, 0}}, {"PageUp", {0, -page}}, {"PageDown", {0, page}},
                                                  {"Space", {0, page}}, {"Home", {0, -1e12}},   {"End", {0, 1e12}}};
    for (const auto& [name, way] : ways)
      if (key.key == name) return scrollBy(scroll, way.x, way.y);
    return false;
  };
  // A scroll view that cannot move further passes the key on to the one around it.
  for (Element* x = focused_; x; x = x->above())
    if (x->kind() == Kind::scroll && by(*x)) return true;
  // Else the largest one in sight, or one within it.
  std::vector<std::pair<double, Element*>> others;
  const auto look = [&](const auto& self, Element& e) -> void {
    if (e.skipped) return;
    if (e.kind() == Kind::scroll) {
      const Rect seen = seenPlace(e);
      // The area is negated so that sorting upwards puts the largest first. Equal ones keep their
      // tree order through the stable sort, so an outer view comes before an inner one.
      others.emplace_back(-seen.w * seen.h, &e);
    }
    for (auto& child : e.children) self(self, *child);
  };
  look(look, tree_.root());
  std::stable_sort(others.begin(), others.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
  return std::any_of(others.begin(), others.end(),
                     [&](const auto& other) { return holds(*others[0].second, other.second) && by(*other.second); });
}

// --- Native fields

void Input::keepInSight(Element& field) {
  constexpr double line = 16;
  // Does nothing while 16 points of the field are visible, or all of it if it is lower than that.
  // A field 30 high with 10 in sight is scrolled to.
  if (focused_ == &field && seenPlace(field).h < std::min(line, field.place.h)) bringIntoSight(field);
}

void Input::typed(Element& field, std::string text) {
  first_clicked_.clear();
  keepInSight(field);
  const auto node = field.node;
  const auto* a = node->find<FieldAttribute>();
  // Text that `accepts` refuses does not reach the handler, so the app's value stays as it was.
  if (!a || !a->typed || (a->options.accepts && !a->options.accepts(text))) return;
  Tree::run(field, a->typed, text);
}

void Input::submitted(Element& field) {
  // The node is held while the handler runs, since that may lead to the field being described
  // anew.
  const auto node = field.node;
  const auto* a = node->find<FieldAttribute>();
  if (a && a->options.submit) Tree::run(field, a->options.submit);
}

void Input::fieldSelected(Element& field, TextRange range) {
  // Moving the caret can matter as much as typing, so the field is brought back into sight even
  // where nobody listens for the selection.
  keepInSight(field);
  const auto node = field.node;
  const auto* a = node->find<FieldAttribute>();
  if (a && a->options.selection.set) Tree::run(field, a->options.selection.set, range);
}

}  // namespace view
