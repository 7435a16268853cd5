/*
 * Drives the settings window through a probe, and its model directly, over fake clients whose
 * stored choices, plan and errors each test sets beforehand. A press only starts work: the loop
 * must run its steps and the page settle before the result can be read. Errors are set under the
 * name of the client's call and stay until replaced, so a test can let one call succeed and the
 * next fail. The footnote of the plan is a plain function and is checked from a table, without a
 * window.
 */
#include "app/ui/program/views.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "app/ui/account/plan.h"
#include "core/model/web_site.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/settings.h"
#include "view/probe.h"

namespace app {

// The order of the members is needed: the root is built from the clients and the computer, and the
// settings are a reference into the root.
struct SettingsTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  AppModel root{fakes.clients(), computer.surroundings()};
  SettingsModel& settings = *root.settings;
};

TEST_F(SettingsTest, AChoiceCountsOnceItIsStoredAndIsKeptForTheNextStart) {
  Probe page{SettingsWindow{root}};
  page.menu("Theme").press("Ink");
  loop.run_steps(), page.settle();
  EXPECT_EQ(page.find("Theme").value, "Ink");
  EXPECT_EQ(computer.preferences.get("qvl.theme"), "ink");
  EXPECT_EQ(fakes.settings.choices["theme"], "ink");

  // From here storing fails, so Dark may not stay: the menu has to return to Ink, the last choice
  // that was stored.
  fakes.library.errors["setSettingChoice"] = {core::ErrorCategory::internal, "disk full"};
  page.menu("Theme").press("Dark");
  loop.run_steps(), page.settle();
  EXPECT_EQ(page.find("Theme").value, "Ink");
}

// The loop doesn't run between the two calls, so the second comes while the first is still on its
// way. A setter that compared only with the stored theme would take the second for no change and
// drop it, and dark would win.
TEST_F(SettingsTest, TheNewestChoiceCountsThoughTheLastIsNotStoredYet) {
  settings.setTheme(QvlTheme::dark), settings.setTheme(QvlTheme::system);
  settings.setAlwaysShowSpoilers(true), settings.setAlwaysShowSpoilers(false);
  loop.run_steps();
  EXPECT_EQ(settings.theme.peek(), QvlTheme::system);
  EXPECT_FALSE(settings.alwaysShowSpoilers.peek());
}

TEST_F(SettingsTest, AValueOfANewerProgramChangesNothing) {
  // Themes are stored in lower case, as "ink" is above, so "Dark" is an unknown value. The theme
  // stays at system instead of being guessed, and the computer's own copy says system too.
  fakes.settings.choices = {{"theme", "Dark"}, {"dark_palette", "library"}};
  settings.reload();
  EXPECT_EQ(settings.theme.peek(), QvlTheme::system);
  EXPECT_EQ(settings.darkPalette.peek(), QvlPalette::library);
  EXPECT_EQ(computer.preferences.get("qvl.theme"), "system");
}

TEST_F(SettingsTest, WithoutItsClientOrAReaderThereIsNothingToChoose) {
  interface::Clients clients = fakes.clients();
  clients.settings = nullptr;
  AppModel bare{clients, computer.surroundings()};
  Probe page{SettingsWindow{bare}};
  EXPECT_TRUE(page.has("Sign in to change your settings."));
  EXPECT_FALSE(page.has("Appearance"));

  Probe all{SettingsWindow{root}};
  EXPECT_TRUE(all.has("Theme"));
  // The page is open while its reader leaves, so it has to change by itself and not just when it
  // is built.
  root.signOut();
  loop.run_steps(), all.settle();
  EXPECT_TRUE(all.has("Sign in to change your settings."));
  EXPECT_FALSE(all.has("Theme"));
}

TEST_F(SettingsTest, WhyASwitchGoesBackIsSaidBesideIt) {
  Probe page{SettingsWindow{root}};
  // Two rounds, because drawing the page can start work of its own, which the second round runs
  // and draws.
  const auto settle = [&] { loop.run_steps(), page.settle(), loop.run_steps(), page.settle(); };
  page.press("Reading Profile"), settle();
  fakes.library.errors["saveNotificationSettings"] = {core::ErrorCategory::unavailable, "offline"};
  page.press("Weekly email digest"), settle();
  EXPECT_TRUE(page.has("Couldn't save the setting. You seem to be offline. It's back as it was."));
}

// Shows which note wins when several apply: being over the storage comes before the end of the
// plan, and that end before a failed payment.
TEST(PlanFootnote, TellsWhatMattersMost) {
  const std::string noon = "2027-03-05T12:00:00Z";
  const std::string full =
      "You're over your plan's storage. Everything you have stays and syncs; to add books, free up space";
  // Over means more than the quota: 2 of 1 bytes is over, 1 of 1 is not and gets the plain
  // renewal. Plus is offered in the third case as its quota of 2 holds the 2 bytes used. A date
  // without a time, as in the last case, gives no note at all.
  const std::pair<model::PlanStatus, std::optional<std::string>> cases[] = {
      {{}, {}},
      {{.used_bytes = 1}, full + "."},
      {{.renews_at = noon,
        .cancel_at_period_end = true,
        .used_bytes = 2,
        .quota_bytes = 1,
        .plans = {{.name = "Plus", .quota_bytes = 2}}},
       full + " or move to Plus."},
      {{.renews_at = noon, .used_bytes = 1, .quota_bytes = 1}, "Renews on 5 March 2027."},
      {{.status = "past_due", .renews_at = noon},
       "The last payment failed; Stripe will retry. Renews on 5 March 2027."},
      {{.status = "past_due", .renews_at = noon, .cancel_at_period_end = true},
       "Ends on 5 March 2027; then you're on Free."},
      {{.renews_at = "2027-03-05"}, {}}};
  for (const auto& [plan, note] : cases) EXPECT_EQ(planFootnote(plan), note);
}

TEST_F(SettingsTest, ThePlanIsLoadedAtEachVisitAndGoesWithItsReader) {
  Probe page{SettingsWindow{root}};
  const auto settle = [&] { loop.run_steps(), page.settle(); };
  // Leaves the General page and returns, since it is the visit that loads the plan anew.
  const auto visit = [&] { settle(), page.press("Reading Profile").press("General"), settle(); };
  settle();
  support::Settings variables;
  variables.set("QVL_PUBLIC_WEB_BASE", "https://shared.example");  // which is for links that readers share
  page.press("Upgrade…");
  EXPECT_EQ(computer.desktop.asked.back(), "open " + model::web_page("/settings/plan"));

  // Sizes are told in units of a thousand: 1'500'000'000 bytes are 1.5 GB.
  fakes.plan.plan = {.plan = "plus", .name = "Plus", .used_bytes = 1'500'000'000, .quota_bytes = 2'500'000'000};
  visit();
  EXPECT_TRUE(page.has("1.5 GB of 2.5 GB"));
  EXPECT_FALSE(page.has("Change Plan…"));  // nothing can be bought
  // A failed load leaves the plan of the visit before on the page.
  fakes.library.errors["accountPlan"] = {core::ErrorCategory::unavailable, "offline"};
  visit();
  EXPECT_TRUE(page.has("Plus plan"));

  // A cancelled load brings neither a plan nor a failure. After the next sign-in the page
  // therefore has to say that it is loading; a plan left from the former reader would show up
  // here.
  fakes.library.errors["accountPlan"] = core::CoreError::cancelled();
  root.signOut();
  settle();
  EXPECT_FALSE(page.has("Storage"));
  root.signedIn();
  // The page is settled once before the loop runs, so that it first draws the signed-in state.
  page.settle(), settle();
  EXPECT_TRUE(page.has("Loading your plan"));
  // With no earlier plan to fall back on, the same failure as before now has to be told.
  fakes.library.errors["accountPlan"] = {core::ErrorCategory::unavailable, "offline"};
  visit();
  EXPECT_TRUE(page.has("Your plan couldn't be loaded."));
}

TEST_F(SettingsTest, TheArchiveForSupportIsSavedWhereTheReaderSays) {
  namespace fs = std::filesystem;
  // The random name keeps runs at the same time out of each other's folder.
  const fs::path folder = fs::temp_directory_path() / ("settings-" + core::Id::random().text());
  fs::create_directories(folder);
  std::ofstream(folder / "packed.zip") << "new";
  std::ofstream(folder / "kept.zip") << "old";
  std::vector<bool> detailed;
  // The test holds one reference itself, so the count tells later whether the program still holds
  // another.
  const auto archive = std::make_shared<const std::string>(folder / "packed.zip");
  // Stands in for the packing of the logs: it hands out the prepared file and notes whether
  // detailed logs were asked for.
  const auto pack = [&](bool on) -> core::Call<LogFiles::Archive> {
    detailed.push_back(on);
    return {archive};
  };
  core::Workers copying{core::Workers::Order::as_asked};
  Probe page{SettingsWindow{root, LogFiles{"/logs", pack, &copying}}};
  // The workers take jobs in the order asked. Once the loop has handed them the copy, an empty job
  // behind it can only end after the copy has, and then the page can show the outcome.
  const auto wait_for_copy = [&] {
    loop.run_steps();
    ASSERT_TRUE(loop.result(core::Call<void>(copying, [](const core::Stop&) {})));
    page.settle();
  };
  page.press("Diagnostics");
  // The files are the desktop's answer to where to save. This folder doesn't exist, so the copy
  // fails and the page must say so.
  computer.desktop.files = {(folder / "missing/kept.zip").string()};
  page.press("Export Diagnostics…");
  wait_for_copy();
  EXPECT_TRUE(page.find("diagnostics-failure").label.starts_with("Problem: Couldn't save the file: "));

  computer.desktop.files = {(folder / "kept.zip").string()};
  page.press("Detailed logging").press("Export Diagnostics…");
  wait_for_copy();
  EXPECT_EQ(archive.use_count(), 1);  // nobody keeps it from going
  // A later success takes the earlier failure off the page.
  EXPECT_FALSE(page.has("diagnostics-failure"));
  EXPECT_EQ(computer.desktop.asked.back(), "show " + (folder / "kept.zip").string());
  EXPECT_EQ(fs::file_size(folder / "kept.zip"), 3);
  // One entry for each export: the first before the switch was pressed, the second after.
  EXPECT_EQ(detailed, (std::vector{false, true}));
  EXPECT_EQ(computer.preferences.get("qvl.verboseLogging"), "on");
  fs::remove_all(folder);
}

}  // namespace app
