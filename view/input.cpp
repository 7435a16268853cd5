#include "view/input.h"

#include "view/painting.h"
#include "view/present.h"

namespace view {

bool Input::isEnabled(const Element& e) const {
  Tree::Scope scope(e);
  return enabled;
}

bool Input::press(Element& e) {
  const auto* press = e.find<PressAttribute>();
  if (!press || !isEnabled(e)) return false;
  if (press->press) Tree::run(e, press->press);
  if (e.find<MenuAttribute>()) tree_.presenter().openMenu(e, toCanvas(e, {0, e.place.h}));
  return true;
}

static Element* hitBelow(Element& e, Point p) {  // p within the parent
  if (e.skipped || e.find<MouseThroughAttribute>()) return nullptr;
  const Point own{p.x - e.place.x, p.y - e.place.y};
  const Point inner{own.x + e.scrolled.x, own.y + e.scrolled.y};
  for (auto child = e.children.rbegin(); child != e.children.rend(); ++child)
    if (Element* hit = hitBelow(**child, inner)) return hit;
  const bool takes = e.find<PressAttribute>() || e.find<TapAttribute>() || e.find<PointerAttribute>();
  return takes && Rect{0, 0, e.place.w, e.place.h}.contains(own) ? &e : nullptr;
}

Element* Input::hit(Point p) { return hitBelow(tree_.root(), p); }

bool Input::pointer(const PointerEvent& event) {
  if (event.kind != PointerEvent::release || event.button != 1) return false;
  Element* e = hit(event.at);
  return e && press(*e);
}

bool Input::wheel(Point, double, double) { return false; }
bool Input::key(const KeyPress& key) {
  return focused_ && (key.key == "Return" || key.key == "Space") && press(*focused_);
}
bool Input::drop(const Drop&, bool) { return false; }
void Input::dropLeft() {}
bool Input::contextMenu(Point) { return false; }

void Input::typed(Element& field, std::string text) {
  const auto* a = field.find<FieldAttribute>();
  if (a && a->typed) Tree::run(field, a->typed, std::move(text));
}
void Input::submitted(Element& field) {
  const auto* a = field.find<FieldAttribute>();
  if (a && a->options.submit) Tree::run(field, a->options.submit);
}
void Input::fieldFocused(Element& field, bool on) { focused_ = on ? &field : nullptr; }
void Input::fieldSelected(Element&, TextRange) {}

void Input::focus(Element* e) { focused_ = e; }
bool Input::focusNext(bool) { return false; }

void Input::described(Element&) {}
void Input::gone(Element& e) {
  if (focused_ == &e) focused_ = nullptr;
}

Rect Input::seenPlace(const Element& e) const {
  const Point at = toCanvas(e, {});
  return {at.x, at.y, e.place.w, e.place.h};
}

}  // namespace view
