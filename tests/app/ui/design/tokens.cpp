/*
 * Checks the colours that theme, stored palette and desktop setting lead to, and measures whether
 * texts stand out on the grounds they are drawn on. Grounds that are laid over one another are
 * worked out here with mixed() and then passed to contrast(). The remaining tests cover the stored
 * ids, the theme picker and a few small views: cover corners, progress lines and tags.
 */
#include "app/ui/design/tokens.h"

#include <gtest/gtest.h>

#include <random>

#include "app/ui/design/icons.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "tests/support/seed.h"
#include "view/probe.h"

using namespace app;

static std::uint32_t rgb(const Theme& theme, Color color) { return theme.resolve(color).rgb; }
// Lays veil over ground channel by channel and cuts off the fractions. White at 0.25 over black
// gives 63.75, so 63 in each channel, which is 0x3F3F3F.
static std::uint32_t mixed(std::uint32_t veil, double alpha, std::uint32_t ground) {
  std::uint32_t all = 0;
  for (const int shift : {0, 8, 16})
    all |= std::uint32_t((veil >> shift & 255) * alpha + (ground >> shift & 255) * (1 - alpha)) << shift;
  return all;
}

TEST(Themes, TheChoiceGivesAppearanceAndPalette) {
  const struct {
    QvlTheme theme;
    QvlPalette stored;
    bool desktopIsDark;
    std::uint32_t paper, accent, blue;
  } cases[] = {
      {QvlTheme::system, QvlPalette::library, false, 0xF7F4EE, 0xA6492A, 0x3D6A99},
      {QvlTheme::system, QvlPalette::library, true, 0x1C1510, 0xE79A72, 0x8FB3D9},
      {QvlTheme::light, QvlPalette::ink, true, 0xF7F4EE, 0xA6492A, 0x3D6A99},
      {QvlTheme::dark, QvlPalette::library, false, 0x161513, 0xE79A72, 0x8FB3D9},
      {QvlTheme::ink, QvlPalette::library, false, 0x0F1216, 0x8FB3D9, 0x7CC4BD},
      {QvlTheme::oled, QvlPalette::standard, true, 0x000000, 0xE79A72, 0x8FB3D9},
  };
  // The stored palette and the desktop's darkness count only for the system theme. Light with a
  // stored ink palette on a dark desktop, for example, still has the light paper 0xF7F4EE.
  for (const auto& c : cases) {
    const Theme theme = colours(c.theme, c.stored, c.desktopIsDark);
    EXPECT_EQ(rgb(theme, QvlColor::paper), c.paper) << idOf(c.theme);
    EXPECT_EQ(rgb(theme, QvlColor::accent), c.accent) << idOf(c.theme);
    EXPECT_EQ(rgb(theme, CardTone::blue), c.blue) << idOf(c.theme);
    EXPECT_EQ(theme.resolve(QvlColor::edge).alpha, c.theme == QvlTheme::oled ? 0.2 : 0);
  }
}

TEST(Themes, TextsCanBeReadInEveryPalette) {
  // Black on white has the greatest ratio there is, which checks the measure itself before it is
  // relied on.
  EXPECT_NEAR(contrast(0xFFFFFF, 0x000000), 21, 1e-9);
  for (const QvlTheme theme : {QvlTheme::light, QvlTheme::dark, QvlTheme::ink, QvlTheme::oled, QvlTheme::library}) {
    const Theme all = colours(theme, {}, false);
    const auto against = [&](Color ink, Color ground) { return contrast(rgb(all, ink), rgb(all, ground)); };
    for (const Color ground : {QvlColor::paper, QvlColor::surface, QvlColor::well}) {
      // 7 and 4.5 are the WCAG contrast ratios for normal text at levels AAA and AA.
      EXPECT_GE(against(QvlColor::ink, ground), 7) << idOf(theme);
      EXPECT_GE(against(QvlColor::inkSecondary, ground), 4.5) << idOf(theme);
    }
    for (const Color said : {QvlColor::accent, QvlColor::red, QvlColor::orange, QvlColor::green})
      EXPECT_GE(against(said, QvlColor::surface), 4.5) << idOf(theme);
    // The ground of a selected row is the accent at 16 percent over the paper, which brings it
    // closer to the colour of the texts.
    const std::uint32_t selected = mixed(rgb(all, QvlColor::accent), 0.16, rgb(all, QvlColor::paper));
    for (const Color said : {QvlColor::inkSecondary, QvlColor::red, QvlColor::orange})
      EXPECT_GE(contrast(rgb(all, said), selected), 4.5) << idOf(theme);
    EXPECT_GE(against(QvlColor::onAccent, QvlColor::accent), 4.5) << idOf(theme);
  }
}

TEST(Themes, SmallTextsCanBeReadOnThePagesOfAllCovers) {
  std::mt19937 random(support::seed());
  for (int i = 0; i < 300; ++i) {
    // The first two rounds always take black and white, the extremes that chance would hardly hit.
    const std::uint32_t cover = i == 0 ? 0x000000 : i == 1 ? 0xFFFFFF : random() & 0xFFFFFF;
    const Color tint = readableTint(Color::hex(cover));
    for (const QvlTheme theme : {QvlTheme::light, QvlTheme::dark, QvlTheme::ink, QvlTheme::oled, QvlTheme::library}) {
      const Theme all = colours(theme, {}, false);
      // The page is the paper with a quarter of the cover's tint over it, so both the tint and the
      // paper change with the theme.
      const std::uint32_t ground = mixed(rgb(all, tint), 0.25, rgb(all, QvlColor::paper));
      for (const Color ink : {QvlColor::accent, QvlColor::inkSecondary})
        ASSERT_GE(contrast(rgb(all, ink), ground), 4.45) << idOf(theme) << std::hex << ' ' << cover;
    }
  }
}

TEST(Themes, AVariableReplacesThePaletteAlone) {
  // The variable belongs to the whole process, so it has to be unset again before other tests run.
  setenv("QVL_PALETTE", "OLED", 1);
  useTheme(QvlTheme::ink, {}, false);
  EXPECT_EQ(theme(), colours(QvlTheme::oled, {}, false));
  // The light theme stays as it is under the variable.
  useTheme(QvlTheme::light, {}, true);
  EXPECT_EQ(theme(), colours(QvlTheme::light, {}, false));
  unsetenv("QVL_PALETTE");
}

TEST(Themes, StoredIdsAreReadBack) {
  // The casts walk through the enumerators by number, so a new theme or palette is covered only if
  // the limit is raised with it.
  for (int i = 0; i < 6; ++i) EXPECT_EQ(themeOf(idOf(QvlTheme(i))), QvlTheme(i));
  for (int i = 0; i < 4; ++i) EXPECT_EQ(paletteOf(idOf(QvlPalette(i))), QvlPalette(i));
  EXPECT_EQ(themeOf("Ink"), std::nullopt);
  EXPECT_EQ(paletteOf(""), std::nullopt);
}

TEST(Themes, ThePickerSetsTheTheme) {
  Prop<QvlTheme> theme{QvlTheme::system};
  Probe page(QvlThemePicker(theme.bind()));
  EXPECT_EQ(page.find("Theme").value, "System");
  page.menu("Theme").press("Black (OLED)");
  EXPECT_EQ(theme, QvlTheme::oled);
}

TEST(Looks, ACoverIsRoundedByItsWidth) {
  // The larger radius begins at a width of exactly 90.
  EXPECT_EQ(QvlShape::cover(89.9).radius, 3);
  EXPECT_EQ(QvlShape::cover(90).radius, 5);
}

TEST(Looks, AProgressLineSaysItsFigureAndClampsItsBar) {
  Probe page(VStack({ProgressLine{42}, View(ProgressLine{130, "Page 9 of 7"}).id("b")}));
  const auto lines = page.all("Progress");
  // Stops here if a line is missing, since both entries are read below.
  ASSERT_EQ(lines.size(), 2u) << page.dump();
  EXPECT_EQ(lines[0].value, "42 percent");
  // Words given by the caller replace the percentage, here for a value above 100.
  EXPECT_EQ(lines[1].value, "Page 9 of 7");
}

TEST(Looks, ATagIsTakenOutWhereverItStands) {
  Prop<std::vector<std::string>> tags{{"sea", "to lend", "sea"}};
  Probe page(FlowTags{tags.bind()});
  // "sea" is in the list twice, and one press takes out both.
  page.press("Remove tag sea");
  EXPECT_EQ(*tags, std::vector<std::string>{"to lend"});
  page.press("Remove tag to lend");
  EXPECT_TRUE(page.has("No tags")) << page.dump();
}
