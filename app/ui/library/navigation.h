#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "app/ui/design/tokens.h"
#include "app/ui/library/places.h"
#include "core/base/ids.h"

namespace model {
struct ShareTarget;
}

namespace app {

class LibraryModel;
class PhoneNavigator;

// What the sidebar has selected.
struct SidebarItem {
  // Those that the library's own code leads to. A feature's kinds stand with the feature.
  static constexpr char library[] = "library", shelf[] = "shelf", author[] = "author", series[] = "series",
                        tag[] = "tag", genre[] = "genre", collection[] = "collection", suggestions[] = "suggestions";

  std::string kind = library;  // of a Place
  std::string name{};          // which of its rows: an author's name, a shelf's id
  bool operator==(const SidebarItem&) const = default;

  std::string id() const;  // of its row: "author/Ann Lee"
  static std::optional<SidebarItem> of(std::string_view id);
};

// A page above what the sidebar shows. It knows everything about itself.
class Page {
 public:
  virtual ~Page() = default;
  virtual std::string key() const = 0;  // pages with the same key show the same thing
  virtual std::string title() const = 0;
  virtual View tools() { return {}; }  // in the toolbar
  virtual View view() = 0;
  virtual void refresh() = 0;  // Ctrl+R, or a pull on a phone; what shows only the library syncs it
  virtual bool isOf(const core::Id& /*book*/) const { return false; }  // such a page goes with its book
};

// The pages of all subjects. Each leads to others, so whoever puts the window together fills this in.
struct SubjectPages {
  using Made = std::shared_ptr<Page>;  // null: its feature is left out, or its place shows the same

  Made (*book)(LibraryModel&, const core::Id&) = nullptr;
  Made (*work)(LibraryModel&, const core::Id&, const std::string& title) = nullptr;
  Made (*author)(LibraryModel&, const std::string& name, const std::optional<core::Id>&) = nullptr;
  Made (*series)(LibraryModel&, const core::Id&, const std::string& name) = nullptr;
  Made (*profile)(LibraryModel&, const std::string& handle) = nullptr;
  Made (*club)(LibraryModel&, const core::Id&, const std::string& name) = nullptr;
  Made (*clubThread)(LibraryModel&, const core::Id& club, const core::Id& thread, const std::string& title) = nullptr;
  Made (*clubMembers)(LibraryModel&, const core::Id& club) = nullptr;
  bool (*openCard)(LibraryModel&, const core::Id&) = nullptr;  // of the board; false: it is a book of the library
};

// Leads to other places.
class Navigation {
 public:
  explicit Navigation(LibraryModel& library) : library_(library) {}

  std::vector<std::unique_ptr<Place>> places;
  SubjectPages pages;
  Prop<SidebarItem> selection{};  // each change is told to Browse and to the place
  Prop<std::vector<std::shared_ptr<Page>>> path{};
  Prop<bool> showSidebar{true}, showInspector{false};
  Prop<int> searchFocusRequest{0};  // the search field takes the focus when it rises
  // Null on the desktop. On a phone its stacks stand in for `path`, and `selection` is the list of books last in sight.
  PhoneNavigator* phone = nullptr;

  Place& placeOf(const SidebarItem&) const;  // the whole library stands in for one that is left out
  Place& place() const { return placeOf(selection); }
  std::string title() const { return place().title(selection->name); }
  Page* top() const;  // null: what the sidebar shows
  void refresh();     // Ctrl+R: the page or place in front if it can, else the library syncs
  void closePages(const std::function<bool(const Page&)>&);  // the first of them, and all above it
  void closePagesOf(const std::vector<core::Id>& books);

  void push(std::shared_ptr<Page>);  // unless the page on top shows the same
  void openBook(const core::Id&);    // its page; without a client for pages, the reader
  void openWork(const core::Id&, const std::string& title);
  void openAuthor(const std::string& name, const std::optional<core::Id>& = {});
  void openSeries(const std::string& name, const std::optional<core::Id>& = {});
  void openProfile(const std::string& handle);
  void openClub(const core::Id&, const std::string& name = {});
  void openClubThread(const core::Id& club, const core::Id& thread, const std::string& title);
  void openClubMembers(const core::Id& club);
  void goTo(SidebarItem);      // closes the open pages, also when it is selected already
  void search();               // the search field takes the focus; pages have none, and close
  void searchIn(SidebarItem);  // goes there first
  void openReader(const core::Id& book);
  void revealBook(const core::Id&);  // in the library, with the inspector
  void openOnWeb(const model::ShareTarget&);

 private:
  LibraryModel& library_;
};

}  // namespace app
