#pragma once
// The parts of the library's window. Each is in the file of its name.

#include "app/ui/library/model.h"

namespace app {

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

// detail.cpp: what the sidebar has selected, the pages above it, search field and toolbar
struct Detail {
  LibraryModel& library;
  State<int> found{0};
  View body() const;
};
View SortItems(Browse&);                // of a menu: how books are listed
View GroupPicker(Browse&, PickerLook);  // the same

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
// A place that shows books of the library.
class BookPlace : public Place {
 public:
  using Place::Place;
  std::string title(const std::string& name) override { return name; }
  View content(const std::string& name) override;
  bool hasInspector() const override { return true; }
  virtual View empty();  // in place of a list without books, while nothing is searched for
};
View LibraryAwaited(LibraryModel&);  // in place of an empty library; nothing once it was fetched
View NothingFound(LibraryModel&, const SidebarItem& place);  // by a search, which may find it elsewhere

// inspector.cpp: the selected book, or how many there are
struct Inspector {
  LibraryModel& library;
  View body() const;
};
bool hasInspector(const Navigation&);  // the page or place in front

// linked_book.cpp: with the sheet for a book on an e-reader
View withLinkedBook(const View& window, LibraryModel&);

// form.cpp: within the inspector; other sheets use it too
struct MetadataForm {
  LibraryModel& library;
  std::shared_ptr<MetadataEditor> editor;
  Action onSave{};  // of a sheet, which leaves out the sections that act at once
  View body() const;
};

}  // namespace app
