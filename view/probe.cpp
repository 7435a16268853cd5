#include "view/probe.h"

#include <cmath>
#include <stdexcept>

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
    const size_t line = std::min(lines.size() - 1, size_t(std::max(0.0, p.y / height)));
    return std::min(letters, lines[line] + size_t(std::max(0.0, std::round(p.x / advance))));
  }
  std::vector<Rect> areas(size_t from, size_t to) const override {
    std::vector<Rect> out;
    for (size_t i = 0; i < lines.size(); ++i) {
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
    const size_t room =
        fit.width == Unbounded ? text.size() + 1 : size_t(std::max(1.0, std::floor(fit.width / block->advance + 1e-6)));
    size_t most = fit.lines ? size_t(fit.lines) : size_t(-1);
    if (fit.height != Unbounded)
      most = std::min(most, size_t(std::max(1.0, std::floor(fit.height / block->height + 1e-6))));
    size_t longest = 0;
    for (size_t at = 0;;) {
      block->lines.push_back(at);
      size_t end = std::min({text.find('\n', at), text.size(), at + room});
      size_t next = end;
      if (end < text.size() && text[end] == '\n')
        ++next;
      else if (end < text.size())
        if (const size_t space = text.rfind(' ', end); space != std::string::npos && space > at)
          end = space, next = space + 1;
      longest = std::max(longest, end - at);
      if (next >= text.size()) break;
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
  double time = 0;
  Size wanted;
  bool woken = false, frame_due = false;
  std::vector<std::pair<double, Action>> timers;
  std::vector<NativePlace> natives;
  std::vector<MenuItem> open_menu;
  Action menu_closed;
  std::string title;
  std::vector<std::string> announced;
  std::unique_ptr<Tree> tree;  // of the page under test
  Tree* shown = nullptr;       // what stands on this surface
  Desk* parent = nullptr;
  std::vector<Desk*> sheets;
  std::unique_ptr<Probe> hand;  // on this sheet

  ~Desk() override {
    if (parent) std::erase(parent->sheets, this);
  }
  Typesetter& typesetter() override { return letters; }
  void wake() override { woken = true; }
  void nextFrame() override { frame_due = true; }
  double now() override { return time; }
  void after(double seconds, Action f) override { timers.emplace_back(time + seconds, std::move(f)); }
  void repaint(const Rect&) override {}
  void scrolled(const Rect&, double, double) override {}
  void placeNatives(const std::vector<NativePlace>& places) override { natives = places; }
  void focusNative(Element*) override {}
  void setCursor(bool) override {}
  void openMenu(Point, std::vector<MenuItem> items, Action closed) override {
    open_menu = std::move(items), menu_closed = std::move(closed);
  }
  void updateMenu(std::vector<MenuItem> items) override { open_menu = std::move(items); }
  void tooltip(Point, const std::string&) override {}
  void startDrag(const Drag&, const Rect&) override {}
  std::unique_ptr<Surface> open(SurfaceKind, const Rect&, Size size) override {
    auto desk = std::make_unique<Desk>();
    desk->parent = this, desk->wanted = size;
    sheets.push_back(desk.get());
    return desk;
  }
  void show(Tree& t) override {
    shown = &t;
    t.resize({wanted.w == Ideal ? 540 : wanted.w, wanted.h == Ideal ? 600 : wanted.h});
  }
  void setTitle(const std::string& t) override { title = t; }
  void semanticsChanged(Element*) override {}
  void announce(const std::string& text) override { announced.push_back(text); }
};

Probe::Probe(View view, Size size) : own_(std::make_unique<Desk>()), desk_(own_.get()) {
  desk_->tree = std::make_unique<Tree>(std::move(view), *desk_);
  desk_->shown = desk_->tree.get();
  desk_->tree->resize(size);
  settle();
}

Probe::Probe(Desk& desk) : desk_(&desk) {}

Probe::~Probe() {
  if (own_) own_->tree.reset();
}

Tree& Probe::tree() { return *desk_->shown; }

// All windows come to rest, whichever was touched.
void Probe::settle() {
  Desk* first = desk_;
  while (first->parent) first = first->parent;
  const auto turn = [](const auto& self, Desk& desk) -> bool {
    for (Desk* sheet : std::vector<Desk*>(desk.sheets))
      if (self(self, *sheet)) return true;
    if (!std::exchange(desk.woken, false)) return false;
    desk.shown->turn();
    return true;
  };
  for (int turns = 0; turn(turn, *first); ++turns)
    if (turns == 1000) throw std::runtime_error("The view never comes to rest");
}

Probe& Probe::sheet() {
  Desk* top = desk_;
  while (!top->sheets.empty()) top = top->sheets.back();
  if (top == desk_) throw std::runtime_error("No sheet is open over\n" + dump());
  if (!top->hand) top->hand.reset(new Probe(*top));
  return *top->hand;
}

bool Probe::hasSheet() const { return !desk_->sheets.empty(); }

Probe& Probe::close() {
  Desk* top = desk_;
  while (!top->sheets.empty()) top = top->sheets.back();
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

Probe& Probe::press(const std::string& name) {
  for (const Spoken& s : all(name)) {
    if (!s.pressable) continue;
    if (!s.enabled) throw std::runtime_error('"' + name + "\" is disabled in\n" + dump());
    const Point middle{s.place.x + s.place.w / 2, s.place.y + s.place.h / 2};
    if (tree().input().hit(middle) != s.element) throw std::runtime_error('"' + name + "\" is covered in\n" + dump());
    return click(middle);
  }
  find(name);
  throw std::runtime_error('"' + name + "\" cannot be pressed in\n" + dump());
}

Probe& Probe::click(Point at, unsigned modifiers) {
  tree().input().pointer({.kind = PointerEvent::press, .at = at, .modifiers = modifiers});
  tree().input().pointer({.kind = PointerEvent::release, .at = at, .modifiers = modifiers});
  settle();
  return *this;
}

Probe& Probe::type(const std::string& field, const std::string& text) {
  for (const Spoken& s : all(field))
    if (s.role == Role::field) {
      tree().input().typed(*s.element, text);
      settle();
      return *this;
    }
  throw std::runtime_error("There is no field \"" + field + "\" in\n" + dump());
}

Probe::Menu Probe::menu(const std::string& name) {
  press(name);
  return Menu(*this, desk_->open_menu);
}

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
  chosen.chosen();
  probe_.desk_->menu_closed();
  probe_.settle();
}

Probe& Probe::resize(double w, double h) {
  tree().resize({w, h});
  settle();
  return *this;
}

}  // namespace view
