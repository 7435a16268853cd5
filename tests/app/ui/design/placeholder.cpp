/*
 * Checks that a text keeps its palette entry and tint, and how much of title and author a cover
 * placeholder draws at a given width.
 */
#include "app/ui/design/placeholder.h"

#include <gtest/gtest.h>

#include "view/probe.h"

using namespace app;

TEST(Placeholder, TheTintOfATextNeverChanges) {
  EXPECT_EQ(stablePaletteIndex(""), 3);
  EXPECT_EQ(stablePaletteIndex("a"), 6);
  EXPECT_EQ(stablePaletteIndex("abc"), 5);
  // Both spellings look alike but give 3 and 1, so the text is not normalized first.
  EXPECT_EQ(stablePaletteIndex("\u00E9"), 3);
  EXPECT_EQ(stablePaletteIndex("e\u0301"), 1);
  EXPECT_EQ(placeholderTint("abc"), Color::hex(0x5A3550));
}

TEST(Placeholder, ANarrowCoverHasTheFirstLetterOnly) {
  const auto shown = [](double width, const char* title) {
    Probe page(View(CoverPlaceholder{title, "Anne Brontë"}).frame(width), {400, 400});
    std::string texts;
    // The bar after each text makes the number and order of texts count too.
    const auto read = [&](const auto& self, const Element& e) -> void {
      if (const auto* text = e.find<TextAttribute>()) texts += text->runs[0].text + '|';
      for (const auto& child : e.children) self(self, *child);
    };
    read(read, page.tree().root());
    EXPECT_TRUE(page.has(std::string(title) + ", by Anne Brontë")) << page.dump();
    return texts;
  };
  EXPECT_EQ(shown(69, "  dune"), "D|");
  EXPECT_EQ(shown(70, "Dune"), "Dune|ANNE BRONTË|");
  // The accent is a code point of its own and must stay with its letter.
  EXPECT_EQ(shown(40, "e\u0301tude"), "E\u0301|");
  EXPECT_EQ(shown(40, " "), "|");
}
