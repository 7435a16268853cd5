#pragma once
#include "app/shell/layout.h"
#include "app/shell/updates.h"
#include "app/shell/widget_refresher.h"
#include "app/ui/program/app_model.h"
#include "app/ui/reader/window.h"

namespace shell {

// The main window with its menu bar, readers and settings. Their places are kept in the preferences. Goes before the
// library that it shows.
class Windows {
 public:
  Windows(const app::Surroundings&, app::PageMakers, Updates&, Layout = Layout::desktop);
  ~Windows();
  void set_look(double text_scale, bool is_still);  // of all windows
  void show();                                      // the main window, or raises it
  void come_forward();  // the same past another program, in which the reader has asked for it
  // Until then it says that the program starts. Without `widgets` the settings have none.
  void open(app::AppModel&, WidgetRefresher* widgets);
  void fail(const std::string&);  // or why it doesn't
  void open_reader(const core::Id& book);
  void open_settings();
  void quit();  // unless the reader wants to go on

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

}  // namespace shell
