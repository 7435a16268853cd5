/*
 * Drives the settings client against the account caches of a desk and checks defaults, refusals,
 * the order of changes and whose account they land in. A change goes through the client into an
 * account's cache, where it counts as queued, and reads come back from that same cache. The last
 * test leaves the client out and reopens one account folder again and again.
 */
#include "core/sync/settings.h"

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
  // The refused calls below must leave this count at 2, as well as both values.
  EXPECT_EQ(desk.cache().pending_summary().queued, 2);

  EXPECT_NE(desk.failure(settings.setSettingChoice("theme", "sepia"))
                .find("must be one of system, light, dark, ink, oled, library (null = default)"),
            std::string::npos);
  EXPECT_EQ(desk.failure(settings.setSettingBool("theme", true)), "theme is not a known on/off setting.");
  EXPECT_EQ(desk.failure(settings.settingBool("theme")), "theme is not a known on/off setting.");
  EXPECT_EQ(desk.failure(settings.setSettingChoice("reading_goal_2025", "12")),
            "reading_goal_2025 is not a known choice setting.");

  EXPECT_EQ(desk.cache().pending_summary().queued, 2);
  EXPECT_EQ(desk.get(settings.settingChoice(setting::theme)), "oled");
  EXPECT_TRUE(desk.get(settings.settingBool(setting::lore_always_show_spoilers)));
}

TEST(Settings, EndAsWasAskedLast) {
  support::Desk desk;
  interface::SettingsClient& settings = *desk.clients.settings;
  const auto caller = std::make_shared<core::Caller>(desk.loop);
  // None of the hundred is waited for, and the last, i = 99, asks for light; ink is asked after
  // them and must win.
  for (int i = 0; i < 100; ++i)
    settings.setSettingChoice("theme", i % 2 ? "light" : "dark").start(caller, [](const core::Result<void>&) {});
  desk.get(settings.setSettingChoice("theme", "ink"));
  EXPECT_EQ(desk.get(settings.settingChoice("theme")), "ink");
  // Changes of the same setting are not merged: 100 started and 1 awaited make 101.
  EXPECT_EQ(desk.cache().pending_summary().queued, 101);
}

TEST(Settings, AChangeStaysWithTheReaderWhoMadeIt) {
  support::Desk desk;
  interface::SettingsClient& settings = *desk.clients.settings;
  const auto mine = desk.core.accounts.current();
  // The call is made here but runs only after the switch, so its account has to be settled when it
  // is made.
  auto change = settings.setSettingChoice("theme", "ink");
  desk.core.accounts.open(desk.folder / "another", core::Id::random());
  desk.get(std::move(change));
  EXPECT_EQ(desk.get(settings.settingChoice("theme")), "system");
  desk.core.accounts.install(mine);
  EXPECT_EQ(desk.get(settings.settingChoice("theme")), "ink");
}

TEST(Settings, TheChoiceOfOneComputerBecomesThatOfTheAccount) {
  const support::Folder folder;
  const support::ManualClock clock;
  const auto opened = [&] { return service::Accounts(clock).prepare(folder.path, {}); };
  const auto marks_read = [&] {
    return core::sync::get_bool(opened()->cache->settings_state(), "auto_mark_read_on_finish");
  };
  opened()->cache->set_meta("reading.auto_mark_read_on_finish", "1");
  EXPECT_EQ(marks_read(), true);

  // The account now holds a value of its own, so the "1" left under the old key must not replace
  // it, yet that key is removed all the same.
  opened()->cache->record({core::sync::set_setting("auto_mark_read_on_finish", false).value()});
  opened()->cache->set_meta("reading.auto_mark_read_on_finish", "1");
  EXPECT_EQ(marks_read(), false);
  EXPECT_EQ(opened()->cache->get_meta("reading.auto_mark_read_on_finish"), std::nullopt);
}
