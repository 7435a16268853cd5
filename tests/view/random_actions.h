/*
 * Takes one random step against a Probe, with each choice drawn from the generator that is passed
 * in, so a seed can replay a run. The step goes to the sheet if there is one, else to the window.
 * Then the window settles, and an open menu may have one of its items pressed. Nothing is checked
 * here: what has to hold afterwards is up to the caller.
 */
#pragma once
#include <chrono>
#include <random>

#include "view/input.h"
#include "view/probe.h"
#include "view/style.h"

namespace view {

// What a restless reader does next: a click, a key, a drag, a word, the wheel, another size, another theme. Nothing of
// it may end in a crash, a view that never comes to rest, or a State outside of its view.
inline void actAtRandom(Probe& window, std::mt19937& random) {
  // n has to be at least 1, as it divides; lists are tested for being empty before an index is
  // drawn.
  const auto below = [&](size_t n) { return size_t(random() % n); };
  // Asked anew at each use, since a step may open or close the sheet.
  const auto page = [&]() -> Probe& { return window.hasSheet() ? window.sheet() : window; };  // what is on top now
  const auto input = [&]() -> Input& { return page().tree().input(); };
  const Size size = page().tree().size();
  const auto point = [&] { return Point{double(below(size_t(size.w))), double(below(size_t(size.h)))}; };
  // Press and release each draw their own button, so a press of 1 can be followed by a release of
  // 3.
  const auto send = [&](PointerEvent::Kind kind, Point at, int clicks = 1) {
    input().pointer({.kind = kind, .at = at, .button = uint8_t(below(12) ? 1 : 3), .clicks = uint8_t(clicks)});
    if (below(4)) window.settle();  // several events may come before the next turn
  };
  if (window.hasSheet() && below(10) == 0) window.close();
  // Only 11 reaches the default, while three draws of fourteen go to what can be pressed.
  switch (below(14)) {
    case 0:
    case 1: {
      const Point at = point();
      for (int i = 1, n = below(4) ? 1 : 2; i <= n; ++i)
        send(PointerEvent::press, at, i), send(PointerEvent::release, at, i);
      break;
    }
    case 2:
    case 12:
    case 13: {  // what can be pressed, wherever it is
      std::vector<Spoken> all;
      // Takes itself as an argument, as a lambda has no name to call itself by.
      const auto look = [&](const auto& self, const Spoken& s) -> void {
        if (s.pressable || s.role == Role::field) all.push_back(s);
        for (const Spoken& child : s.children) self(self, child);
      };
      look(look, semantics(page().tree().root()));
      if (all.empty()) break;
      const Spoken& one = all[below(all.size())];
      if (one.role == Role::field)
        input().focus(one.element), input().typed(*one.element, std::string(below(30), char('a' + below(26))));
      else
        input().press(*one.element, one.run);
      break;
    }
    case 3: {
      send(PointerEvent::press, point());
      for (size_t n = below(5); n > 0; --n) send(PointerEvent::move, point());
      send(PointerEvent::release, point());
      break;
    }
    case 4:
    case 5: {
      static const char* const keys[] = {"Tab",    "Tab",       "Shift+Tab", "Return",    "Space",    "Up",
                                         "Down",   "Left",      "End",       "Home",      "PageDown", "Escape",
                                         "Ctrl+Z", "Shift+F10", "Right",     "F5",        "J",        "Ctrl+A",
                                         "Ctrl+C", "PageUp",    "X",         "Backspace", "Alt+Left"};
      page().key(keys[below(std::size(keys))]);
      break;
    }
    case 6: send(PointerEvent::hover, point()); break;
    case 7: input().wheel(point(), 0, double(below(800)) - 400); break;
    case 8: {
      const Drop drop{.type = below(2) ? "files" : "text", .text = "text", .files = {"a.epub"}, .at = point()};
      input().drop(drop, below(2));
      if (below(2)) input().dropLeft();
      break;
    }
    case 9: page().wait(std::chrono::milliseconds(below(1500))); break;
    case 10: input().contextMenu(point()); break;
    default:
      // Swapping ink and paper of the present theme a second time brings back the first one.
      if (below(3) == 0) {
        Theme other = theme();
        std::swap(other.roles[int(ColorRole::ink)], other.roles[int(ColorRole::paper)]);
        setTheme(other);
      } else {
        window.resize(double(300 + below(900)), double(200 + below(700)));
      }
  }
  window.settle();
  // One open menu in three is left as it is, so the next step can start with it open.
  if (!page().hasMenu() || below(3) == 0) return;
  const Probe::Menu menu = page().menu();
  const auto items = menu.titles();
  const std::string one = items.empty() ? "-" : items[below(items.size())];
  if (one != "-" && menu.item(one).enabled) menu.press(one);
}

}  // namespace view
