#pragma once
// The parts of the library's window that others put into it. Each is in the file of its name.

#include "app/ui/program/app_model.h"

namespace app {

// window.cpp: all of the main window, whoever is signed in, with its alerts and sheets
struct LibraryWindow {
  AppModel& root;
  View body() const;
};

// sidebar.cpp
struct Sidebar {
  LibraryModel& library;
  View body() const;
};

// status_bars.cpp: below the sidebar
struct SyncStatusBar {
  LibraryModel& library;
  View body() const;
};

// new_shelf.cpp: a sheet, which keeps a search under a name
struct NewShelf {
  LibraryModel& library;
  State<std::string> name{}, query{}, problem{};
  State<bool> isCreating{false};
  View body() const;
};

// detail.cpp: what the sidebar has selected, the pages above it, search field and toolbar
struct Detail {
  LibraryModel& library;
  State<int> found{0};
  View body() const;
};

// grid.cpp
struct CoverGrid {
  LibraryModel& library;
  View body() const;
};

// table.cpp
struct BookTable {
  LibraryModel& library;
  View body() const;
};

// book_places.cpp
View LibraryAwaited(LibraryModel&);  // in place of an empty library; nothing once it was fetched
View NothingFound(LibraryModel&, const SidebarItem& place);  // by a search, which may find it elsewhere

// book_menu.cpp: the items of a context menu
View BookMenu(LibraryModel&, const Ids& books);

// inspector.cpp: the selected book, or how many there are
struct Inspector {
  LibraryModel& library;
  View body() const;
};

// form.cpp: within the inspector; other sheets use it too
struct MetadataForm {
  LibraryModel& library;
  std::shared_ptr<MetadataEditor> editor;
  Action onSave{};  // of a sheet, which leaves out the sections that act at once
  View body() const;
};

}  // namespace app
