#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;
class PhoneNavigator;
struct SidebarItem;

// One kind of thing that the sidebar leads to. It knows everything about itself, and lives as long as the account.
// Where it has several rows, `name` tells which is meant: SidebarItem::name.
class Place {
 public:
  struct Search {  // what the window's search field does
    Binding<std::string> text;
    std::string hint;
    std::function<bool(const KeyPress&)> key{};  // true: taken
  };

  // Neighbours with the same `section` stand under one heading. Without one, the rows may be Sections themselves.
  Place(LibraryModel& library, std::string kind, std::string section)
      : kind(std::move(kind)), section(std::move(section)), library(library) {}
  virtual ~Place() = default;

  const std::string kind, section;

  virtual View rows() = 0;                                       // with ids from `rowId`; nothing while it has none
  virtual View menu(const std::string& /*name*/) { return {}; }  // of a row
  virtual void selected(const std::string& /*name*/) {}
  virtual void openOnPhone(PhoneNavigator&, const SidebarItem&);  // its list of books, if it has one

  virtual std::string title(const std::string& name) = 0;
  virtual View content(const std::string& name) = 0;
  virtual View tools(const std::string& /*name*/) { return {}; }  // in the toolbar, after those that arrange books
  virtual std::optional<Search> search() { return {}; }           // none: the field searches the library
  virtual void refresh(const std::string& name);                  // Ctrl+R: syncs unless a place knows better
  virtual bool hasInspector() const { return false; }
  virtual View inspector() { return {}; }  // nothing: that of the library's selected book
  virtual View toast() { return {}; }      // a QvlToastView, shown wherever the reader is; all stand above one another
  // What Browse lists while this is selected.
  virtual std::optional<model::BrowseScope> scope(const std::string& /*name*/) const { return {}; }

 protected:
  std::string rowId(const std::string& name = {}) const;

  LibraryModel& library;
};

}  // namespace app
