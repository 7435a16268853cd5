#include "app/shell/layout.h"

#include <gtest/gtest.h>

namespace shell {

TEST(Layout, IsThatOfAPhoneWhereTheScreensShorterSideIsUnder500Points) {
  const struct {
    view::Size screen;
    bool asked;
    Layout layout;
  } cases[] = {{{499, 1200}, false, Layout::phone}, {{500, 1200}, false, Layout::desktop},
               {{844, 390}, false, Layout::phone},  {{960, 540}, false, Layout::desktop},  // 1920 x 1080 at 200 %
               {{0, 0}, false, Layout::desktop},    {{1920, 1080}, true, Layout::phone_preview},
               {{360, 720}, true, Layout::phone}};
  for (const auto& [screen, asked, layout] : cases)
    EXPECT_EQ(choose_layout(screen, asked), layout) << screen.w << " x " << screen.h;
}

}  // namespace shell
