/*
 * Checks row by row which layout choose_layout picks from a size in points, a size in millimetres
 * and a flag.
 */
#include "app/shell/layout.h"

#include <gtest/gtest.h>

namespace shell {

TEST(Layout, IsThatOfAPhoneWhereTheScreensShorterSideIsUnder500PointsAndAHandsBreadth) {
  // Where the millimetres are unknown, the points decide alone: 844 x 390 is a phone, as 390 is
  // under 500, while 0 x 0 is a desktop.
  const view::Size unknown{}, phone{65, 135}, laptop{309, 174};
  const struct {
    view::Size points, millimetres;
    // Gives the preview where a desktop is due; what is a phone already stays Layout::phone.
    bool asked;
    Layout layout;
  } cases[] = {{{499, 1200}, phone, false, Layout::phone},
               {{500, 1200}, phone, false, Layout::desktop},
               {{844, 390}, unknown, false, Layout::phone},
               {{960, 540}, laptop, false, Layout::desktop},  // 1920 x 1080 at 200 %
               {{854, 480}, laptop, false, Layout::desktop},  // 1366 x 768 at 160 %
               {{0, 0}, unknown, false, Layout::desktop},
               {{1920, 1080}, laptop, true, Layout::phone_preview},
               {{360, 720}, phone, true, Layout::phone}};
  for (const auto& [points, millimetres, asked, layout] : cases)
    EXPECT_EQ(choose_layout(points, millimetres, asked), layout) << points.w << " x " << points.h;
}

}  // namespace shell
