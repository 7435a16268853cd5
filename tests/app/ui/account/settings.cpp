/*
 * Drives the settings window over fake clients, fake preferences and a fake desktop. A choice goes
 * to the service first, and the shown value and the local preference follow once it is stored. The
 * diagnostics export goes from packing to the desktop's choice of a place, then to a copy on a
 * worker, and last to showing the saved file or the reason for the failure.
 */
#include "app/ui/account/settings.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "app/ui/library/app_model.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace app {

struct SettingsTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  // Built from the members above it, which must therefore be declared first and outlive it. The
  // reference below points into it.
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

  // A refused choice leaves the page at the last stored one.
  fakes.library.errors["setSettingChoice"] = {core::ErrorCategory::internal, "disk full"};
  page.menu("Theme").press("Dark");
  loop.run_steps(), page.settle();
  EXPECT_EQ(page.find("Theme").value, "Ink");
}

TEST_F(SettingsTest, AValueOfANewerProgramChangesNothing) {
  // Names are matched exactly, so "Dark" is unknown and the theme stays at system. The palette
  // beside it is known and still taken: one strange value doesn't spoil the rest.
  fakes.settings.choices = {{"theme", "Dark"}, {"dark_palette", "library"}};
  settings.reload();
  EXPECT_EQ(settings.theme.peek(), QvlTheme::system);
  EXPECT_EQ(settings.darkPalette.peek(), QvlPalette::library);
  EXPECT_EQ(computer.preferences.get("qvl.theme"), "system");
}

TEST_F(SettingsTest, TheArchiveForSupportIsSavedWhereTheReaderSays) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::temp_directory_path() / ("settings-" + core::Id::random().text());
  fs::create_directories(folder);
  std::ofstream(folder / "packed.zip") << "new";
  std::ofstream(folder / "kept.zip") << "old";
  std::vector<bool> detailed;
  // Shared so that the count of owners tells whether the export still holds the archive. The
  // function below captures it by reference and adds no owner of its own.
  const auto archive = std::make_shared<const std::string>(folder / "packed.zip");
  const auto pack = [&](bool on) -> core::Call<LogFiles::Archive> {
    detailed.push_back(on);
    return {archive};
  };
  core::Workers copying{core::Workers::Order::as_asked};
  Probe page{SettingsWindow{root, LogFiles{"/logs", pack, &copying}}};
  // The first run of the loop gets the copy queued. The workers go in the order asked, so once the
  // empty call has finished, the copy before it has too, and the page can show its outcome.
  const auto wait_for_copy = [&] {
    loop.run_steps();
    ASSERT_TRUE(loop.result(core::Call<void>(copying, [](const core::Stop&) {})));
    page.settle();
  };
  // The folder in this path doesn't exist, so the copy fails after a place has been chosen.
  computer.desktop.files = {(folder / "missing/kept.zip").string()};
  page.press("Export Diagnostics…");
  wait_for_copy();
  EXPECT_TRUE(page.find("diagnostics-failure").label.starts_with("Couldn't save the file: "));

  computer.desktop.files = {(folder / "kept.zip").string()};
  // The switch comes before the export so that the packing is asked for with details. A success
  // also clears the failure of the earlier attempt.
  page.press("Detailed logging").press("Export Diagnostics…");
  wait_for_copy();
  EXPECT_EQ(archive.use_count(), 1);  // nobody keeps it from going
  EXPECT_FALSE(page.has("diagnostics-failure"));
  EXPECT_EQ(computer.desktop.asked.back(), "show " + (folder / "kept.zip").string());
  EXPECT_EQ(fs::file_size(folder / "kept.zip"), 3);
  EXPECT_EQ(detailed, (std::vector{false, true}));
  EXPECT_EQ(computer.preferences.get("qvl.verboseLogging"), "on");
  fs::remove_all(folder);
}

}  // namespace app
