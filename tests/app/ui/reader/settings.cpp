/*
 * Checks the steps of the text size, the storing of settings in the preferences, and the colours
 * given to highlights by name.
 */
#include "app/ui/reader/settings.h"

#include <gtest/gtest.h>

namespace app {

TEST(ReaderSettings, TextGrowsAndShrinksInSteps) {
  struct Case {
    double now, grown, shrunk;
  };
  // A size between two steps goes to the neighbouring one: 1.3 becomes 1.4 or 1.25. 1.0005 counts
  // as 1, so it grows to 1.1. Sizes beyond the ends come back by a step but go no further out.
  for (const auto& [now, grown, shrunk] :
       {Case{1, 1.1, 0.9}, {1.3, 1.4, 1.25}, {1.0005, 1.1, 0.9}, {2.5, 2.5, 2.1}, {3, 3, 2.5}, {0.5, 0.8, 0.5}}) {
    ReaderSettings larger{.fontScale = now}, smaller = larger;
    EXPECT_EQ(larger.canGrow(), grown > now + 0.01) << now;
    larger.grow();
    smaller.shrink();
    EXPECT_EQ(larger.fontScale, grown) << now;
    EXPECT_EQ(smaller.fontScale, shrunk) << now;
  }
}

TEST(ReaderSettings, AreKeptForTheNextBook) {
  Preferences preferences;
  EXPECT_EQ(ReaderSettings::load(preferences), ReaderSettings());
  const ReaderSettings chosen{ReaderTheme::sepia, 1.25};
  chosen.save(preferences, {});
  EXPECT_EQ(ReaderSettings::load(preferences), chosen);
  // A stored size that is no positive, finite number gives the default, 1.
  for (const char* bad : {"-1", "0", "nan", "inf", "large"}) {
    preferences.set("reader.fontScale", bad);
    EXPECT_EQ(ReaderSettings::load(preferences).fontScale, 1) << bad;
  }
}

TEST(HighlightColours, OfOtherProgramsAreDrawn) {
  // Case is ignored, "red" falls to pink, and a name that is not known to yellow.
  EXPECT_EQ(highlightColour("Green").name, "green");
  EXPECT_EQ(highlightColour("red").name, "pink");
  EXPECT_EQ(highlightColour("PURPLE").name, "purple");
  EXPECT_EQ(highlightColour("chartreuse").name, "yellow");
}

}  // namespace app
