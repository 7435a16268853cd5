#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "app/ui/library/highlight_scope.h"
#include "app/ui/library/model.h"

namespace app {

enum class PhoneTab : std::uint8_t { home, library, profile, explore };  // in the order of the bar
enum class PhoneFacetKind : std::uint8_t { authors, series, collections, genres, tags };

struct PhoneFacet {
  PhoneFacetKind kind;
  const char *title, *symbol;
  const char* place;  // the kind of the SidebarItem that lists the books of one value
  SidebarItem item(std::string value) const { return {place, std::move(value)}; }
};
extern const std::array<PhoneFacet, 5> phoneFacets;
inline const PhoneFacet& phoneFacet(PhoneFacetKind kind) { return phoneFacets[std::size_t(kind)]; }

// The screens that can stand on a tab's stack.
namespace route {
struct Page {  // Navigation's `openBook`, `openAuthor` and the like push these
  std::shared_ptr<app::Page> page;
  bool operator==(const Page& other) const { return page->key() == other.page->key(); }
};
struct Books {
  SidebarItem item{};
  bool operator==(const Books&) const = default;
};
struct ReadingShelf {
  std::optional<model::Shelf> status{};
  bool operator==(const ReadingShelf&) const = default;
};
struct Facets {
  PhoneFacetKind kind;
  bool operator==(const Facets&) const = default;
};
struct Highlights {
  HighlightScope scope{};
  bool operator==(const Highlights&) const = default;
};
struct Highlight {
  core::Id id;
  bool operator==(const Highlight&) const = default;
};
struct Year {
  int year = 0;
  bool operator==(const Year&) const = default;
};
enum Single : std::uint8_t { highlightBooks, dailyReview, notifications, lists, account, delivery, clubs, lore };
}  // namespace route

using PhoneRoute = std::variant<route::Page, route::Books, route::ReadingShelf, route::Facets, route::Highlights,
                                route::Highlight, route::Year, route::Single>;

// The four tabs of the phone layout, each with its stack of screens. `Navigation::phone` points here:
//   library.navigation.phone->push(route::Books{item});
class PhoneNavigator final : public AccountModel {
 public:
  explicit PhoneNavigator(LibraryModel&);

  struct Screen {
    PhoneRoute route;
    int number = 0;  // a route that is pushed again is another screen
  };
  using Path = std::vector<Screen>;  // from the bottom

  Prop<PhoneTab> tab{PhoneTab::home};
  const Path& path(PhoneTab of) const { return paths_[std::size_t(of)]; }
  const PhoneRoute* top() const;  // of the selected tab; null: its root
  Page* topPage() const;          // null also where another route covers a page

  void push(PhoneRoute);  // unless it is on top
  void show(PhoneRoute, PhoneTab);
  void showRoot(PhoneTab);
  void select(PhoneTab);  // a tap on its button: the selected tab goes back to its root
  void cut(PhoneTab, std::size_t depth);
  void removeRoutes(const std::function<bool(const PhoneRoute&)>&);  // on every tab the first of them, and all above it
  void removeBooks(const SidebarItem&);                              // the lists of a shelf that is gone
  void renameBooks(const SidebarItem& from, const SidebarItem& to);
  void goTo(const SidebarItem&);  // the screen for what a sidebar would show

 private:
  LibraryModel& library_;
  std::array<Prop<Path>, 4> paths_;
  int screens_ = 0;
};

}  // namespace app
