#pragma once
#include "app/ui/library/model.h"
#include "app/ui/reader/window.h"

namespace shell {

class Updates;

// The main window with its menu bar, readers and settings. Sizes and places are kept in the preferences.
class Windows {
 public:
  Windows(app::LibraryModel&, app::PageMakers, Updates&);
  ~Windows();
  void show();  // the main window, or raises it
  void open_reader(const core::Id& book);
  void open_settings();

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

}  // namespace shell
