// The places that list books: all of them, those of a shelf, and those with an author, series, genre or tag.

#include "app/ui/catalog/views.h"
#include "app/ui/design/empty.h"
#include "app/ui/design/looks.h"
#include "app/ui/library/calibre_import.h"
#include "app/ui/library/cells.h"
#include "app/ui/timeline/explore.h"
#include "app/ui/window/new_shelf.h"
#include "app/ui/window/views.h"

namespace app {

using model::BrowseScope;

namespace {

View searchAllButton(LibraryModel& library, const View& label) {
  // The query is read at the press, so the search uses what the field holds then and not what it
  // held when the button was made.
  return Button(label, [&library] { searchAllBooks(library, library.browse.query.peek()); });
}

struct SearchOffer {  // apart from the list, which typing does not evaluate
  LibraryModel& library;

  View body() const {
    if (!canSearchAllBooks(library)) return {};
    return searchAllButton(library,
                           Label("Search All Books for “" + *library.browse.query + "”", "magnifyingglass").lines(1))
        .with(qvlPill())
        .padding(12)
        .fillWidth();
  }
};

// Picks one of four views, and the order of the tests matters. Books at hand are shown even while
// others load; an empty list is taken at its word only once loading is over; and the place's own
// empty view appears only if no query could be the cause.
struct BookList {
  LibraryModel& library;
  BookPlace& place;

  View body() const {
    const Browse& browse = library.browse;
    if (!browse.books->empty()) {
      const std::string where = library.navigation.selection->id();  // each place is read from its top
      // A list with another id counts as a new one and starts at its top. The query enters the
      // table's id through peek, so typing alone does not evaluate the list; the id picks it up at
      // the next evaluation, for example when the books change.
      const View list =
          browse.layout == Browse::Layout::grid
              ? View(CoverGrid{library}).id(where + browse.question())
              : View(BookTable{library}).id(where + browse.query.peek());  // goes to its top by itself when sorted
      return VStack({.gap = 0}, {list, SearchOffer{library}});
    }
    // At version 0 an empty list says nothing yet about the library, so the space stays blank
    // instead of claiming that there are no books.
    if (browse.isLoading || browse.version == 0) return Spacer();  // the first list is on its way
    if (browse.query->empty()) return place.empty();
    return NothingFound(library, library.navigation.selection);
  }
};

struct AllBooks final : BookPlace {
  explicit AllBooks(LibraryModel& library) : BookPlace(library, SidebarItem::library, "Library") {}

  View rows() override { return Row(rowId(), Label("Books", "books.vertical")); }
  std::string title(const std::string&) override { return "Library"; }
  std::optional<BrowseScope> scope(const std::string&) const override { return BrowseScope{}; }
  View empty() override {
    // An empty list may just mean that the first sync is running or has failed, so that is asked
    // before the library is called empty.
    if (const View awaited = LibraryAwaited(library)) return awaited;
    const Action fromCalibre = [this] { library.get<CalibreImportModel>().importFromCalibre(); };
    // Both actions capture this place and run at a press, so it has to live as long as the view.
    // Without a calibre client an empty Action goes in.
    return EmptyLibrary([this] { library.imports.choose(); }, library.clients.calibre ? fromCalibre : Action());
  }
};

// A shelf is known by the text of its id, and title and scope look it up afresh through find. A
// selection can outlast its shelf: the title is then "Smart Shelf" and there is no scope.
struct SmartShelves final : BookPlace {
  explicit SmartShelves(LibraryModel& library) : BookPlace(library, SidebarItem::shelf, "Smart Shelves") {}

  // The pointer leads into browse.shelves and holds only until that list changes, so use it at
  // once and do not keep it.
  const model::SmartShelf* find(const std::string& id) const {
    for (const model::SmartShelf& shelf : *library.browse.shelves)
      if (shelf.id.text() == id) return &shelf;
    return nullptr;
  }

  View rows() override {
    const View newShelf = NewRowButton("New Smart Shelf…", [this] { library.get<NewShelf>().open(); });
    const auto row = [this](const model::SmartShelf& shelf) {
      return Row(rowId(shelf.id.text()), Label(shelf.name, "gearshape.2"));
    };
    // The button stands outside the ForEach, so it is there even before the first shelf is.
    return Group({ForEach(*library.browse.shelves, row), newShelf});
  }
  View menu(const std::string& id) override {
    return Button(
        Label("Delete Shelf", "trash"), [this, id] { library.edits.deleteShelf(core::Id::parse(id)); },
        ButtonRole::destructive);
  }
  std::string title(const std::string& id) override { return find(id) ? find(id)->name : "Smart Shelf"; }
  std::optional<BrowseScope> scope(const std::string& id) const override {
    if (const model::SmartShelf* shelf = find(id)) return BrowseScope{BrowseScope::query, shelf->query};
    // Nothing is returned here and not BrowseScope{}, which is what AllBooks gives for the whole
    // library. A missing shelf must not pass for that.
    return {};
  }
};

// One class serves series, authors, genres and tags, which differ only in what the constructor
// gets. A facet's name is its row id and its scope value at once, so scope needs no lookup and
// answers even for a name that has left the list.
struct Facets final : BookPlace {
  using Kind = decltype(BrowseScope::kind);
  Facets(LibraryModel& library, const char* kind, const char* heading, const char* symbol, Kind of,
         const Prop<Browse::Facets>& all)
      : BookPlace(library, kind, ""), heading(heading), symbol(symbol), of(of), all(all) {}

  // Bare pointers, not copies: what is passed in must outlive the place, as string literals do.
  const char *const heading, *const symbol;
  const Kind of;
  // Refers to the list inside library.browse, so rows() sees the current facets each time and the
  // library has to outlive the place.
  const Prop<Browse::Facets>& all;

  // There may be thousands of authors, so their rows are made when they are in sight, and can be folded away. Until the
  // next evaluation they are asked for though a sync has made the list shorter.
  View rows() override {
    if (all->empty()) return {};
    // Looks at the list of the moment, not at the one that the row count came from. If a sync cuts
    // 10 facets to 8, rows 8 and 9 get null here, and so an empty id and an empty row, until
    // rows() runs again.
    const auto at = [this](std::size_t i) { return i < all.peek().size() ? &all.peek()[i] : nullptr; };
    const View rows = Rows({all->size(), [=, this](std::size_t i) { return at(i) ? rowId(at(i)->name) : ""; },
                            [=, this](std::size_t i) {
                              return If(at(i), [this](const model::Facet& facet) {
                                return SidebarLabel(Icon(symbol), facet.name, facet.count);
                              });
                            }});
    // The key contains the kind, so that the sections do not share one preference.
    return View(SidebarSection{library.surroundings.preferences, "sidebar." + kind, heading, rows}).id(kind);
  }
  std::optional<BrowseScope> scope(const std::string& name) const override { return BrowseScope{of, name}; }
  View content(const std::string& name) override {
    // listsBooks in detail.cpp makes the same test to hide the tools for book lists. Change both
    // together, or those tools will stand above an author's page or be absent from a list.
    const bool hasPage = of == BrowseScope::author && library.clients.book_page;
    return hasPage ? AuthorPageView(library, name) : BookPlace::content(name);
  }
};

}  // namespace

// Gives a view while the first books are still to come, and an empty one otherwise, which
// AllBooks::empty takes as leave to go on. Failure is tested first, so that a failed first sync
// offers another try and not a spinner. Once a sync has succeeded, a later failure no longer shows
// here.
View LibraryAwaited(LibraryModel& library) {
  if (library.sync.hasFailed && !library.sync.hasSucceeded())
    return EmptyState("exclamationmark.icloud", "Couldn't fetch your library",
                      "Books that you have already added appear here once the service can be reached.",
                      Button("Try Again", [&library] { library.sync.syncNow(); }));
  if (!library.sync.isFirst()) return {};
  return VStack({.gap = 16}, {Spinner().silent(), Text("Fetching your library…").color(QvlColor::inkSecondary)});
}

// Offers the next wider search: from a shelf or another narrow place to the library, and from the
// library to all books, if those can be searched.
View NothingFound(LibraryModel& library, const SidebarItem& place) {
  const std::string title = "No Results for “" + *library.browse.query + "”";
  // A default SidebarItem stands for the whole library, so whatever differs from it is a narrower
  // place.
  if (place != SidebarItem{}) {
    const bool isShelf = place.kind == SidebarItem::shelf || place.kind == SidebarItem::collection;
    const char* const where = isShelf ? "Nothing on this shelf matches." : "Nothing here matches.";
    return EmptyState("magnifyingglass", title, where,
                      Button("Search Your Library", [&navigation = library.navigation] {
                        // The query is left alone here. Tools in detail.cpp empties it after a
                        // change of place only where no books are listed.
                        navigation.selection = SidebarItem{};  // with what was typed
                        navigation.goTo({});
                      }));
  }
  if (!canSearchAllBooks(library))
    return EmptyState("magnifyingglass", title, "Check the spelling or try a new search.");
  return EmptyState("magnifyingglass", title, "Nothing in your library matches.",
                    searchAllButton(library, "Search All Books"));
}

// The list gets the place itself, to ask it for its empty view. It keeps a reference, so the place
// has to outlive the view.
View BookPlace::content(const std::string&) { return BookList{library, *this}; }
View BookPlace::empty() { return EmptyState("books.vertical", "No books here yet"); }

std::unique_ptr<Place> booksPlace(LibraryModel& library) { return std::make_unique<AllBooks>(library); }
std::unique_ptr<Place> smartShelvesPlace(LibraryModel& library) { return std::make_unique<SmartShelves>(library); }
// In this factory and those below, the scope kind and the list belong together: a name out of the
// list becomes the value of that scope. A mismatched pair would compile and look for, say, an
// author among the series.
std::unique_ptr<Place> seriesPlace(LibraryModel& library) {
  return std::make_unique<Facets>(library, SidebarItem::series, "Series", "list.number", BrowseScope::series,
                                  library.browse.series);
}
std::unique_ptr<Place> authorsPlace(LibraryModel& library) {
  return std::make_unique<Facets>(library, SidebarItem::author, "Authors", "person", BrowseScope::author,
                                  library.browse.authors);
}
std::unique_ptr<Place> genresPlace(LibraryModel& library) {
  return std::make_unique<Facets>(library, SidebarItem::genre, "Genres", "theatermasks", BrowseScope::genre,
                                  library.browse.genres);
}
std::unique_ptr<Place> tagsPlace(LibraryModel& library) {
  return std::make_unique<Facets>(library, SidebarItem::tag, "Tags", "tag", BrowseScope::tag, library.browse.tags);
}

}  // namespace app
