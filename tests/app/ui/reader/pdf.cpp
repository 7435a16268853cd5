#include "app/ui/reader/window.h"

#include "tests/app/ui/reader/reader.h"
#include "view/input.h"
#include "view/probe.h"
#include "view/tree.h"

namespace app {
namespace {

// Pages of one line each. Its letters are 10 points wide and high, and begin 10 points from the corner.
struct LinePages final : PdfPages {
  std::vector<std::string> lines{"the salt road", "", "over the hills"};
  std::function<void(std::vector<std::string>)> reading;
  double scale = 0;  // of the last picture

  std::uint32_t count() const override { return std::uint32_t(lines.size()); }
  Size size(std::uint32_t) const override { return {200, 100}; }
  void setMatrix(std::uint32_t, const model::PageMatrix&) override {}
  Picture image(std::uint32_t, double drawn_at) override { return scale = drawn_at, Picture(); }
  std::string text(std::uint32_t page) override { return lines[page]; }
  std::vector<Rect> boxes(std::uint32_t, TextSpan span) override {
    if (span.start == span.end) return {};
    return {{10.0 + 10 * span.start, 10, 10.0 * (span.end - span.start), 10}};
  }
  TextSpan between(std::uint32_t page, Point from, Point to) override {
    const auto letter = [&](double x) {
      return std::uint32_t(std::clamp((x - 10) / 10 + 0.5, 0.0, double(lines[page].size())));
    };
    const auto a = letter(from.x), b = letter(to.x);
    return {std::min(a, b), std::max(a, b)};
  }
  void texts(std::function<void(std::vector<std::string>)> answer) override { reading = std::move(answer); }
};

}  // namespace

struct PdfScreen : Reader {
  std::shared_ptr<LinePages> pages = std::make_shared<LinePages>();
  std::shared_ptr<ReaderModel> model = make({}, 3);
  std::unique_ptr<Probe> window;

  Probe& show() {
    const OpenPdf open = [this](const std::filesystem::path&) { return pages; };
    window = std::make_unique<Probe>(ReaderWindow{model, {.pdf = open}}, Size{600, 700});
    settle();
    return *window;
  }
  void settle() {
    for (int i = 0; i < 3; ++i) {
      loop.run_steps();
      window->settle();
    }
  }
  Point at(double x, double y) {  // of the page's own points
    const std::uint32_t page = model->position->locator.page.value_or(0);
    const Rect paper = window->place("Page " + std::to_string(page + 1));
    return {paper.x + x * paper.w / 200, paper.y + y * paper.h / 100};
  }
  void drag(Point from, Point to) {
    Input& input = window->tree().input();
    input.pointer({.kind = PointerEvent::press, .at = from});
    input.pointer({.kind = PointerEvent::move, .at = to});
    input.pointer({.kind = PointerEvent::release, .at = to});
    settle();
  }
  std::uint32_t page() const { return model->position->locator.page.value_or(99); }
};

TEST_F(PdfScreen, TurnsPagesAndSaysWhereItIs) {
  Probe& window = show();
  EXPECT_EQ(*model->pageCount, 3u);
  EXPECT_EQ(page(), 0u);
  EXPECT_EQ(model->position->locator.text->highlight, "the salt road");
  window.key("Left");
  EXPECT_EQ(page(), 0u);
  window.key("Right");
  EXPECT_EQ(page(), 1u);
  EXPECT_FALSE(model->position->locator.text);
  window.key("Right").key("Right");
  EXPECT_EQ(page(), 2u);
  EXPECT_TRUE(model->position->locator.at_end);
  model->go({.page = 9});
  EXPECT_EQ(page(), 2u);
  model->go({});
  EXPECT_EQ(page(), 0u);
}

TEST_F(PdfScreen, EachNotchOfTheWheelTurnsAPage) {
  Probe& window = show();
  window.scroll("Page 1", 60);
  EXPECT_EQ(page(), 1u);
  window.scroll("Page 2", 40).scroll("Page 2", -40);
  EXPECT_EQ(page(), 1u);
  window.scroll("Page 2", -20);
  EXPECT_EQ(page(), 0u);
}

TEST_F(PdfScreen, SelectedTextIsHighlightedAndAClickEditsIt) {
  Probe& window = show();
  drag(at(50, 15), at(90, 15));
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.clipboard(), "salt");
  window.contextMenu("Page 1").menu("Highlight").press("Green");
  settle();
  ASSERT_EQ(fakes.library.highlights.size(), 1u);
  EXPECT_EQ(fakes.library.highlights[0].text, "salt");
  EXPECT_EQ(fakes.library.highlights[0].colour, "green");

  window.click(at(120, 15));
  EXPECT_FALSE(*model->editing);
  window.click(at(70, 15));
  ASSERT_TRUE(*model->editing);
  EXPECT_EQ(model->editing->text, "salt");
}

TEST_F(PdfScreen, LinksLeadToAPageOrOutOfTheBook) {
  fakes.reader.links[0] = {{.x = 10, .y = 10, .w = 30, .h = 10, .address = "https://example.org/"},
                           {.x = 100, .y = 10, .w = 40, .h = 10, .page = 2}};
  Probe& window = show();
  window.click(at(20, 15));
  EXPECT_EQ(*model->pendingLink, "https://example.org/");
  model->pendingLink = "";
  settle();
  window.click(at(120, 15));
  EXPECT_EQ(page(), 2u);
}

TEST_F(PdfScreen, AnEnlargedPageIsDrawnAnewAndKeepsItsMiddle) {
  Probe& window = show();
  const Rect whole = window.place("Page 1");
  const Point middle = at(100, 50);
  for (const char* keys : {"Ctrl++", "Ctrl+=", "Ctrl++", "Ctrl++", "Ctrl++", "Ctrl+-"}) window.key(keys);
  EXPECT_NEAR(pages->scale, 2 * whole.w / 200, 0.01);
  EXPECT_NEAR(at(100, 50).x, middle.x, 1);
  EXPECT_NEAR(at(100, 50).y, middle.y, 1);
  drag(at(60, 15), at(90, 15));
  window.key("Ctrl+C");
  EXPECT_EQ(computer.desktop.clipboard(), "alt");
  window.key("Ctrl+0");
  EXPECT_EQ(window.place("Page 1"), whole);

  window.press("Text and Theme").sheet().press("Larger Text");
  EXPECT_EQ(model->zoom->factor, 1.25);
  EXPECT_EQ(model->settings->fontScale, 1);  // of other books
}

TEST_F(PdfScreen, AnEnlargedPageIsReadToItsFootBeforeItTurns) {
  Probe& window = show();
  model->zoom = PdfZoom{3};
  settle();
  window.key("Home").key("PageDown");
  EXPECT_EQ(page(), 0u);
  EXPECT_EQ(model->scrolled.left(), 0);
  window.key("PageDown");
  settle();
  EXPECT_EQ(page(), 1u);
  EXPECT_EQ(model->scrolled.offset, 0);
  window.tree().input().wheel({300, 300}, 0, -180);
  settle();
  EXPECT_EQ(page(), 0u);
  EXPECT_EQ(model->scrolled.left(), 0);
}

TEST_F(PdfScreen, AFileThatCannotBeOpenedIsSaid) {
  pages = nullptr;
  EXPECT_TRUE(show().text().contains("This PDF can't be shown."));
}

}  // namespace app
