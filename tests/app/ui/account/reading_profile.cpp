#include "app/ui/account/reading_profile.h"

#include "app/ui/social/model.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

// Who has posted nothing meets their own name nowhere else.
TEST_F(Screen, TheReadersProfileIsMadeAndChangedInTheSettings) {
  Probe settings{SettingsWindow{root}, {560, 1400}};
  fakes.social.me.reset();
  SocialModel& social = library.get<SocialModel>();
  social.loadMe(), social.isInSettings = true;
  settle(settings), settings.press("Reading Profile"), settle(settings);
  settings.press("Create Profile…"), settle(settings);
  settings.sheet().type("Handle", "ada_reads").type("Display name", "Ada").press("Save"), settle(settings);
  settings.press("Edit Profile…"), settle(settings);
  EXPECT_EQ(settings.sheet().find("Display name").value, "Ada");
}

}  // namespace
}  // namespace app
