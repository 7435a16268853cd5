/*
 * Copies the account's stored choices into the props, and theme and palette on into this
 * computer's preferences. The setters never touch a prop themselves: they store the choice, and
 * `reload` then reads back what holds.
 */
#include "app/ui/library/settings_model.h"

namespace app {

namespace setting = interface::setting;

SettingsModel::SettingsModel(interface::SettingsClient& client, Preferences& preferences)
    : client_(client), preferences_(preferences) {
  reload();
}

// A choice that is missing or has an unknown id leaves its prop as it was.
void SettingsModel::reload() {
  if (const auto on = client_.settingBool(setting::lore_always_show_spoilers)) alwaysShowSpoilers = *on;
  if (const auto id = client_.settingChoice(setting::dark_palette))
    if (const auto known = paletteOf(*id)) darkPalette = *known;
  if (const auto id = client_.settingChoice(setting::theme))
    if (const auto known = themeOf(*id)) theme = *known;
  // Written even if the client had nothing, so the defaults are stored then.
  preferences_.set("qvl.palette", std::string(idOf(darkPalette.peek())));
  preferences_.set("qvl.theme", std::string(idOf(theme.peek())));
}

// What is shown may already be about to change, so it is no reason to leave a choice out.
void SettingsModel::setTheme(QvlTheme wanted) {
  // The result isn't looked at: after a failure too, `reload` shows what is stored.
  job_.run(client_.setSettingChoice(std::string(setting::theme), std::string(idOf(wanted))),
           [this](const core::Result<void>&) { reload(); });
}

void SettingsModel::setAlwaysShowSpoilers(bool on) {
  job_.run(client_.setSettingBool(std::string(setting::lore_always_show_spoilers), on),
           [this](const core::Result<void>&) { reload(); });
}

}  // namespace app
