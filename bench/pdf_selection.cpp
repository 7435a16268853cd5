// Selecting text on a full page of a PDF: a move of the mouse, until it is painted.
#include <QApplication>

#include "app/ui/reader/window.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/input.h"
#include "view/qt/surface.h"
#include "view/qt/window.h"

using namespace app;

namespace {

// One page whose letters are answered within the call and whose image is empty, so neither another
// process nor the drawing of a PDF has a part in the time.
struct FullPage final : PdfPages {
  std::uint32_t count() const override { return 1; }
  Size size(std::uint32_t) const override { return {595, 842}; }
  Picture image(std::uint32_t, double) override { return {}; }
  bool isTooCostly(std::uint32_t) const override { return false; }
  void letters(std::uint32_t, std::function<void(PdfText)> answer) override {
    PdfText page;
    for (int line = 0; line < 70; ++line)
      for (int letter = 0; letter < 100; ++letter) {
        const auto at = std::uint32_t(page.text.size());
        // Every sixth place is a space. It counts in the text but has no box, so the offsets of
        // the letters skip it: after 0 to 4 comes 6. That leaves 84 letters a line, 5,880 in all.
        page.text += letter % 6 == 5 ? ' ' : 'n';
        if (page.text.back() == 'n')
          page.letters.push_back({{at, at + 1}, {45 + letter * 5.0, 60 + line * 10.0, 5, 7}});
      }
    answer(std::move(page));
  }
  void texts(std::function<void(std::vector<std::string>)>) override {}
};

}  // namespace

int main(int count, char** arguments) {
  QApplication application(count, arguments);
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  const auto model = std::make_shared<ReaderModel>(fakes::id(3), "", fakes.reader, &fakes.reading,
                                                   computer.surroundings(), ReaderModel::Hooks());
  const OpenPdf open = [](const std::filesystem::path&, const auto& answer) { answer(std::make_shared<FullPage>()); };
  Window window(ReaderWindow{model, {.pdf = open}}, {900, 1200});
  window.show();
  auto& surface = static_cast<SurfaceWidget&>(*window.widget());
  // Handling one event can cause more work in either loop, so both run until the surface has
  // nothing left to do. Asking for the picture then puts the painting into the measured time.
  const auto settle = [&] {
    do {
      loop.run_steps();
      QApplication::processEvents();
    } while (!surface.idle());
    surface.picture();
  };
  settle();
  Input& input = window.tree().input();
  double x = 200, most = 0;
  // No release follows, so each move below extends the same selection.
  input.pointer({.kind = PointerEvent::press, .at = {x, 200}});
  for (double y = 200; y < 1000; y += 7) {
    const auto move = [&] {
      input.pointer({.kind = PointerEvent::move, .at = {x += 6, y}});
      settle();
    };
    // The slowest row counts, since the selection grows on the way down.
    most = std::max(most, bench::best(move));
    x -= 30;
  }
  bench::report("selecting text of a PDF, a move", most, 4);
}
