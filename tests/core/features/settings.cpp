/*
 * Checks that settings read as their defaults until set, and that a refused write changes nothing.
 * The two accepted writes come first, so the queue length and the values read at the end show
 * whether a refusal left a trace.
 */
#include "core/interface/library.h"
#include "tests/core/features/desk.h"

namespace setting = interface::setting;

TEST(Settings, AreReadWithTheirDefaultsAndRefuseWhatTheyAreNot) {
  support::Desk desk;
  interface::SettingsClient& settings = *desk.clients.settings;
  EXPECT_EQ(desk.get(settings.settingChoice(setting::theme)), "system");
  EXPECT_FALSE(desk.get(settings.settingBool(setting::lore_always_show_spoilers)));
  desk.get(settings.setSettingChoice("theme", "oled"));
  desk.get(settings.setSettingBool("lore_always_show_spoilers", true));
  EXPECT_EQ(desk.cache().pending_summary().queued, 2);

  EXPECT_NE(desk.failure(settings.setSettingChoice("theme", "sepia"))
                .find("must be one of system, light, dark, ink, oled, library (null = default)"),
            std::string::npos);
  // The name exists, but as a choice, so the on/off calls refuse it for writing and reading alike.
  EXPECT_EQ(desk.failure(settings.setSettingBool("theme", true)), "theme is not a known on/off setting.");
  EXPECT_EQ(desk.failure(settings.settingBool("theme")), "theme is not a known on/off setting.");
  EXPECT_EQ(desk.failure(settings.setSettingChoice("reading_goal_2025", "12")),
            "reading_goal_2025 is not a known choice setting.");

  // Still the two accepted writes: none of the refused ones was queued.
  EXPECT_EQ(desk.cache().pending_summary().queued, 2);
  EXPECT_EQ(desk.get(settings.settingChoice(setting::theme)), "oled");
  EXPECT_TRUE(desk.get(settings.settingBool(setting::lore_always_show_spoilers)));
}
