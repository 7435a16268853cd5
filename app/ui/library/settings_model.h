#pragma once
#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

// Choices that all computers of the account share. Theme and palette are also kept on this one, so that windows have
// their colours before the library is open.
class SettingsModel {
 public:
  SettingsModel(interface::SettingsClient&, Preferences&);

  Prop<QvlTheme> theme{QvlTheme::system};
  Prop<QvlPalette> darkPalette{QvlPalette::standard};
  Prop<bool> alwaysShowSpoilers{false};

  // Each changes only when it has been stored.
  void setTheme(QvlTheme);
  void setAlwaysShowSpoilers(bool);
  void reload();

 private:
  interface::SettingsClient& client_;
  Preferences& preferences_;
  Job job_;
};

}  // namespace app
