#include "view/present.h"

namespace view {

struct Presenter::Shown {
  const Element* host;
  size_t i;  // which of the host's sheets
  const void* object;
  Action close;
  std::unique_ptr<Surface> surface;
  std::unique_ptr<Tree> tree;
};

Presenter::Presenter(Tree& tree) : tree_(tree) {}
Presenter::~Presenter() = default;

void Presenter::described(Element& e) {
  size_t n = 0;
  e.node->each<SheetAttribute>([&](const SheetAttribute& sheet) {
    const size_t i = n++;
    tree_.watch(e, [this, &e, i, object = sheet.object] {
      const void* now = object();
      tree_.afterwards(e, [this, &e, i, now] { show(e, i, now); });
    });
  });
}

void Presenter::show(Element& host, size_t i, const void* object) {
  const auto at =
      std::find_if(shown_.begin(), shown_.end(), [&](const auto& s) { return s->host == &host && s->i == i; });
  if (at != shown_.end()) {
    if ((*at)->object == object) return;
    const Action closed = [&] {
      size_t n = 0;
      Action f;
      host.node->each<SheetAttribute>([&](const SheetAttribute& a) {
        if (n++ == i) f = a.options.onClose;
      });
      return f;
    }();
    closed_.push_back(std::move(*at));
    shown_.erase(at);
    if (closed) Tree::run(host, closed);
  }
  if (!object) return;
  size_t n = 0;
  host.node->each<SheetAttribute>([&](const SheetAttribute& a) {
    if (n++ != i) return;
    const Size size{a.options.width, a.options.height};
    auto surface = tree_.surface.open(SurfaceKind::sheet, {}, size);
    auto tree = std::make_unique<Tree>(View(Later{a.content}).environment(dismiss, a.close), *surface, &host);
    surface->show(*tree);
    shown_.push_back(std::make_unique<Shown>(Shown{&host, i, object, a.close, std::move(surface), std::move(tree)}));
  });
}

void Presenter::gone(Element& e) {
  for (auto& shown : shown_)
    if (shown->host == &e) closed_.push_back(std::move(shown));
  std::erase(shown_, nullptr);
}

void Presenter::turned() {
  closed_.clear();
  freshenMenu();
}

void Presenter::readAgain(const void* key) {
  for (auto& shown : shown_) shown->tree->readAgain(shown->tree->root(), key);
}

Tree* Presenter::top() { return shown_.empty() ? nullptr : shown_.back()->tree.get(); }

bool Presenter::wantsToClose() {
  if (shown_.empty()) return false;
  const Action close = shown_.back()->close;
  Tree::run(*shown_.back()->host, close);
  return true;
}

}  // namespace view
