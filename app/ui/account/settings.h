#pragma once
#include "app/ui/design/tokens.h"
#include "core/base/call.h"

namespace app {

class SettingsModel;
struct Surroundings;

inline constexpr char verboseLogging[] = "qvl.verboseLogging";  // the preference: "on" or "off"

// The program's own log, for somebody who helps.
struct LogFiles {
  using Archive = std::shared_ptr<const std::string>;  // the path of a file that goes with its last holder

  std::string folder;
  std::function<core::Call<Archive>(bool detailed)> pack;
  core::Workers* copying;  // in order, so that a copy is made also when the window closes
};

// For a phone, which has no window of settings.
extern const Environment<const LogFiles*> logFiles;
extern const Environment<View> widgetSettings;
View ThemePicker(SettingsModel&);
View LoreSpoilerToggle(SettingsModel&);
View DiagnosticsSection(const Surroundings&, const LogFiles&);

}  // namespace app
