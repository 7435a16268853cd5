/*
 * Drives the gallery's screens through a probe window, as a reader with keyboard and pointer
 * would, and checks what the screens keep and reach. The fixture owns one gallery and a loop;
 * views are made from that gallery, so a test changes its fields and lets the window settle.
 */
#include "app/gallery/gallery.h"

#include <gtest/gtest.h>

#include "app/ui/program/views.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"
#include "tests/view/random_actions.h"

using namespace gallery;

namespace {

struct Stand : testing::Test {
  support::TestLoop loop;
  Gallery gallery{[](std::chrono::milliseconds, const Action&) {}};
  Stand() { loop.run_steps(); }  // the library's books arrive
};

}  // namespace

TEST_F(Stand, NothingIsLostWhenThemeTextSizeAndWidthChange) {
  gallery.page = "fields";
  Probe window(GalleryView{gallery}, {1280, 820});
  window.type("Email", "ada@").scroll("Email", 120);
  const double place = window.place("Email").y;
  gallery.theme = QvlTheme::ink, gallery.text = 1.2, gallery.still = true, gallery.width = 900.0;
  useTheme(QvlTheme::ink, {}, false);
  window.settle();
  // Text size and width change a second time while the theme stays ink. The field must then stand
  // where it was measured, to within 1, so the scrolled place has to survive both layouts.
  gallery.text = 1.0, gallery.width = 0.0;
  window.settle();
  EXPECT_EQ(window.find("Email").value, "ada@") << window.dump();
  EXPECT_NEAR(window.place("Email").y, place, 1);
}

TEST_F(Stand, EveryControlIsReachedByTab) {
  std::vector<std::string> missed;
  for (const auto& page : pages()) {
    Probe window(page.make(gallery), {1280, 4000});
    std::set<const Element*> reached;
    std::set<std::pair<const Element*, int>> stops;  // a text has one for each link
    for (int i = 0; i < 300; ++i) {
      window.key("Tab");
      const Element* now = window.tree().input().focused();
      // Ends when the focus is nowhere or comes to a stop it has had before, which means Tab has
      // gone round. One element with two links gives two stops, so the run belongs to the key.
      if (!now || !stops.emplace(now, window.tree().input().focusedRun()).second) break;
      reached.insert(now);
    }
    // The arrow keys reach what stands within a list or a group of choices.
    const auto look = [&](const auto& self, const Spoken& one, bool above) -> void {
      // An element counts as reached if it or one above it had the focus. `above` is passed by
      // value, so a reached group covers its children but not its neighbours.
      for (const Element* e = one.element; e; e = e->above()) above |= reached.contains(e);
      if (one.pressable && one.enabled && !above) missed.push_back(page.id + ": " + one.label);
      for (const Spoken& child : one.children) self(self, child, above);
    };
    look(look, semantics(window.tree().root()), false);
  }
  EXPECT_EQ(missed, std::vector<std::string>());
}

TEST_F(Stand, ARestlessReaderBreaksNoScreen) {
  std::mt19937 random(support::seed());
  const std::function<View()> screens[] = {[&] { return LibraryWindow{gallery.root}; },
                                           [&] { return gallery.book->view(); }, [&] { return Timeline(gallery); },
                                           [&] { return GalleryView{gallery}; }};
  for (const auto& screen : screens) {
    Probe window(screen(), {1280, 820});
    for (int i = 0; i < 1000; ++i) actAtRandom(window, random), loop.run_steps();
  }
}
