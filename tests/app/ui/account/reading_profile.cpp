/*
 * Follows a reader's profile through the settings window: made, edited, put up for deletion,
 * restored and missing. The fakes hold the state of the service, and the model sees a change made
 * there directly once loadMe is called again. Settling between steps lets the answers reach the
 * page before the next press.
 */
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

// Some services have a record only of a deletion that is asked for.
TEST_F(Screen, WhoHasAProfileCanHaveItDeleted) {
  Probe settings{SettingsWindow{root}, {560, 1400}};
  fakes.community.deletion.reset();
  SocialModel& social = library.get<SocialModel>();
  social.loadMe();
  settle(settings), settings.press("Reading Profile"), settle(settings);
  settings.press("Delete Reading Profile…").sheet().press("Delete After Grace Period"), settle(settings);
  // Takes the profile out and keeps it for later, as a service does that hides it during the grace
  // period. The pending deletion must still be shown, or there would be no way to cancel it.
  const auto mine = std::exchange(fakes.social.me, {});
  social.loadMe(), settle(settings);
  EXPECT_FALSE(settings.has("Edit Profile…")) << "some services hide it until it is deleted";
  fakes.social.me = mine;
  settings.press("Cancel Deletion"), settle(settings);
  EXPECT_TRUE(settings.has("Edit Profile…") && settings.has("Delete Reading Profile…"));

  // Again there is no profile, but no deletion is pending now either, so the page says that there
  // is none.
  fakes.social.me.reset(), social.loadMe(), settle(settings);
  EXPECT_TRUE(settings.has("You don't have a reading profile."));
}

}  // namespace
}  // namespace app
