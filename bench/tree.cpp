// One value that many views read, as the rows of a list read what is selected: one write, until the tree has settled.
#include "view/tree.h"
#include "bench/bench.h"

using namespace view;

namespace {

// A window that measures and draws nothing, so that only the tree is at work.
struct Blank final : Surface, Typesetter {
  struct Nothing final : TextBlock {
    size_t at(Point) const override { return 0; }
    std::vector<Rect> areas(size_t, size_t) const override { return {}; }
  };
  std::shared_ptr<const TextBlock> nothing = std::make_shared<Nothing>();
  std::shared_ptr<const TextBlock> set(const std::vector<StyledRun>&, const TextFit&) override { return nothing; }
  Typesetter& typesetter() override { return *this; }
  void wake() override {}
  void nextFrame() override {}
  double now() override { return 0; }
  void after(double, Action) override {}
  void repaint(const Rect&) override {}
  void scrolled(const Rect&, double, double) override {}
  void placeNatives(const std::vector<NativePlace>&) override {}
  void focusNative(Element*, bool) override {}
  bool canUndo(const Element&, bool) const override { return false; }
  void setCursor(view::Cursor) override {}
  void openMenu(Point, std::vector<MenuItem>, Action) override {}
  void updateMenu(std::vector<MenuItem>) override {}
  void tooltip(Point, const std::string&) override {}
  void startDrag(const Drag&, const Rect&, Point) override {}
  std::unique_ptr<Surface> open(SurfaceKind, const Rect&, Size) override { return std::make_unique<Blank>(); }
  void show(Tree&) override {}
  void follow(const Rect&) override {}
  void setTitle(const std::string&) override {}
  void semanticsChanged(Element*) override {}
  void announce(const std::string&) override {}
};

struct Row {
  Prop<int>* selected;
  int id;
  View body() const { return Text("a row").background(*selected == id ? ColorRole::accent : ColorRole::paper); }
  bool operator==(const Row&) const = default;
};

double write(size_t readers) {
  Prop<int> selected;
  std::vector<View> all;
  for (size_t i = 0; i < readers; ++i) all.push_back(Row{&selected, int(i)});
  Blank window;
  Tree tree(VStack({.gap = 0}, all), window);
  tree.resize({900, 700});
  tree.turn();
  int next = 0;
  return bench::best([&] {
    selected = ++next;
    tree.turn();
  });
}

}  // namespace

// 2,000 fit into the processor's cache. Of 20,000 each takes twice as long, and more while others use the computer.
int main() { bench::report("20,000 readers of a value, not 2,000", write(20'000), write(2'000), 40); }
