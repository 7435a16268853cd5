#pragma once
#include "app/ui/design/tokens.h"

namespace app {

class LibraryModel;

inline constexpr char verboseLogging[] = "qvl.verboseLogging";  // the preference: "on" or "off"

// The program's own log, for somebody who helps.
struct LogFiles {
  std::string folder;
  std::function<std::string(bool detailed)> pack;  // gives the path of an archive, or throws why there is none
};

struct SettingsWindow {
  LibraryModel& library;
  std::optional<LogFiles> log{};
  std::function<View()> shellSections{};  // more that only the shell knows, such as updates
  View body() const;
};

}  // namespace app
