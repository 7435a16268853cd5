#pragma once
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "app/freeing.h"
#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/library/navigation.h"
#include "core/interface/library.h"

namespace app {

// A group of the book list.
struct LibrarySection {
  std::string key, title;
  std::vector<std::size_t> books;  // their places in Browse::books
  std::string countLabel() const;  // "1 book"
  bool operator==(const LibrarySection&) const = default;
};

struct Grouping {
  model::GroupKey key;
  std::string_view label, id;  // as the menu shows it, and as preferences keep it
};
extern const Grouping groupings[10];

struct SortOption {
  model::SortKey key;
  std::string_view label, id;  // the table's column of this name sorts so
};
extern const SortOption sorts[6];

// What the library's window lists.
class Browse {
 public:
  explicit Browse(LibraryModel&);

  using Books = std::vector<model::BookSummary>;
  using Facets = std::vector<model::Facet>;
  enum class Layout : std::uint8_t { table, grid };
  static constexpr std::size_t railLimit = 12;

  // The reader's choices. A change lists the books again; typing waits for a pause. Order, groups and layout are as
  // they were left.
  Prop<std::string> query{};
  Prop<model::BookSort> sort{};
  Prop<model::GroupKey> groupBy{model::GroupKey::none};
  Prop<Layout> layout{Layout::grid};
  Prop<std::set<std::string>> collapsedGroups{};

  // Written with `edit`, so that nobody compares long lists.
  Prop<Books> books{};
  Prop<std::vector<LibrarySection>> sections{};  // empty: not grouped
  Prop<int> version{0};                          // rises with `books`
  Prop<std::size_t> count{0};                    // of the books; of a long list only the first are there at once
  Prop<Books> recentlyAdded{};

  // Compared, so that the sidebar is made anew only for what has changed.
  Prop<std::vector<model::SmartShelf>> shelves{};
  Prop<Facets> authors{}, series{}, tags{}, genres{}, collections{};

  Prop<bool> isLoading{false};  // the first list of a selection is on its way

  Prop<Ids> selectedBooks{};  // ids as text; each change is told to Editing::follow

  bool isBrowsingBooks() const;                            // the selection lists books
  std::optional<model::BrowseScope> scope() const;         // of the selection
  std::string currentQuery() const;                        // that finds the books shown, for a new shelf
  std::string question() const;                            // the answer to another one is read from its top
  const model::BookSummary* find(const core::Id&) const;   // in the list
  std::optional<model::BookSummary> selectedBook() const;  // the only one
  void showRecentlyAdded();  // until the reader goes elsewhere, or back to the library's plain state
  void endGlance();
  void toggleCollapsed(const std::string& key);

  void listBooks();
  void listFacets();
  void selected();               // the sidebar's selection has changed
  void reveal(const core::Id&);  // in the whole library; is never without a selection meanwhile

 private:
  void restore();
  void keep() const;
  void readFacets(std::size_t from);
  void begin(model::LibraryStart);
  void findRecentlyAdded();

  LibraryModel& library_;
  // In `books`, by the hashes of their ids; empty until somebody looks for one. All are entered after each reading of
  // the list, and a map's nodes would hold the window up.
  mutable std::vector<std::uint32_t> places_;
  using Question = std::tuple<model::BrowseScope, std::string, model::BookSort, model::GroupKey>;
  std::optional<Question> asked_;  // not answered yet
  bool is_old_ = false;            // its answer: something has changed since
  bool glances_ = false;           // at what `showRecentlyAdded` lists, in an order that isn't kept
  Ids revealed_;                   // until it is listed
  bool is_revealing_ = false;
  Freeing freeing_;
  Timer typing_;
  Job facets_, listing_;  // the newest lists win: these two are cancelled for them
};

}  // namespace app
