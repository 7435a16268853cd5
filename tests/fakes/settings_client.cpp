/*
 * Reads and writes settings in two maps, one for on/off values and one for choices. Each call
 * looks its field up through known, which fails on a name the map does not have.
 */
#include "tests/fakes/settings_client.h"

namespace fakes {

core::Result<bool> FakeSettingsClient::settingBool(std::string_view field) {
  return library_.now("settingBool", [&] { return known(switches, field, "on/off"); });
}

core::Result<std::string> FakeSettingsClient::settingChoice(std::string_view field) {
  return library_.now("settingChoice", [&] { return known(choices, field, "choice"); });
}

core::Call<void> FakeSettingsClient::setSettingBool(std::string field, bool on) {
  // The lookup gives a reference to the stored value, so the assignment changes the setting itself
  // and an unknown field is never added.
  return library_.later("setSettingBool", [&] { known(switches, field, "on/off") = on; });
}

core::Call<void> FakeSettingsClient::setSettingChoice(std::string field, std::string value) {
  return library_.later("setSettingChoice", [&] { known(choices, field, "choice") = value; });
}

}  // namespace fakes
