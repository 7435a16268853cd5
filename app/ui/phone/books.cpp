// The books of the library, of a shelf, a series, a genre or a tag: as covers or as rows.
#include "app/ui/design/looks.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/listed.h"
#include "app/ui/phone/library.h"
#include "app/ui/phone/rows.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"
#include "view/touch.h"

namespace app {
namespace {

// One choice between covers and rows, shared by every list that asks the library for this model,
// and kept in the preferences.
struct BookListLook final : AccountModel {  // of all lists
  explicit BookListLook(LibraryModel& library) {
    static constexpr char kept[] = "phone.library.list";
    Preferences& preferences = library.surroundings.preferences;
    // Anything other than "true", a missing value included, means covers. The stored value is read
    // before the reaction is set up, so loading it is not itself a change to be written back.
    asList = preferences.get(kept) == "true";
    asList.react([this, &preferences] { preferences.set(kept, asList.peek() ? "true" : "false"); });
  }
  Prop<bool> asList{false};
};

bool isShelf(const SidebarItem& item) { return item.kind == SidebarItem::collection; }

SwipeAction offShelf(Action remove) {
  return {"Remove from Shelf", "minus.circle", std::move(remove), ButtonRole::destructive};
}

// One book as a cover or a row. The library is a pointer because a defaulted comparison can't work
// with a reference member, and comparing lets equal books be told from changed ones.
struct Book {
  LibraryModel* library;
  model::BookSummary book;
  SidebarItem scope;
  bool asRow;
  bool operator==(const Book&) const = default;

  View body() const {
    const Action open = [library = library, id = book.id] { library->navigation.openBook(id); };
    if (!asRow)
      return withBookMenu(*library, book, scope,
                          Button(BookGridCell{.book = book}, open).buttonLook(PlainButton).hint("Opens the book"));
    Edits& edits = library->edits;
    // The same swipe means different things: on a shelf it takes the book off that shelf,
    // elsewhere it asks to delete the book itself.
    const SwipeAction away =
        isShelf(scope) ? offShelf([&edits, id = book.id, name = scope.name] { edits.setCollection(name, {id}, false); })
                       : SwipeAction{"Delete", "trash", [&edits, id = book.id] { edits.requestDelete({id}); },
                                     ButtonRole::destructive};
    return swipeable(withBookMenu(*library, book, scope, listRow(BookRow(book), open)), {.trailing = {away}});
  }
};

// Row for a work that stands on the shelf but has no book in the library. There is no book id, so
// it opens by its work id and is taken off through CustomShelvesModel, not through the edits that
// serve owned books.
View PhoneShelfWorkRow(LibraryModel& library, const std::string& shelf, const model::MyShelfWork& work) {
  model::BoardCard card;
  card.work_id = work.work_id, card.in_library = false, card.title = work.title, card.authors = work.authors;
  const Action open = [&library, work] { library.navigation.openWork(work.work_id, work.title); };
  const Action remove = [&library, shelf, work] {
    library.get<CustomShelvesModel>().set(shelf, {work.work_id, {}, work.title, work.authors}, false);
  };
  return swipeable(listRow(ShelfCardRow(card), open).hint("Opens the book"), {.trailing = {offShelf(remove)}});
}

View shelfWorkRows(LibraryModel& library, const std::string& shelf) {
  // The list builds its rows later, by index, so both functions share one fixed copy of the works.
  // Reading the live list instead could put an index past its end after a removal.
  const auto works = std::make_shared<const CustomShelvesModel::Works>(*library.get<CustomShelvesModel>().shelfWorks);
  if (works->empty()) return {};
  return VStack({.gap = 0, .align = Leading},
                {PageSectionTitle("Not in your library").padding(Horizontal, QvlSpace::pageCompact).padding(Top, 24),
                 LazyList(0, {works->size(), [works](std::size_t i) { return (*works)[i].work_id.text(); },
                              [works, &library, shelf](std::size_t i) {
                                return PhoneShelfWorkRow(library, shelf, (*works)[i]);
                              }})});
}

// Lists the books of one section, or of the whole listing when no section is given. Both looks
// share the same items and differ just in the layout around them.
View books(LibraryModel& library, const SidebarItem& item, bool asList, std::optional<std::size_t> section = {}) {
  const Items all = listedBooks(library.browse, section, [&library, item, asList](const model::BookSummary& book) {
    return Book{&library, book, item, asList};
  });
  if (asList) return LazyList(0, all);
  // Large text needs wider cells. In a width of 358 with gaps of 16, three columns of at least 100
  // fit, but just two of 160.
  return LazyGrid({.least = qvlLargeText() ? 160.0 : 100.0, .gap = 16, .row_gap = 24}, all)
      .padding(Horizontal, QvlSpace::pageCompact);
}

View groups(LibraryModel& library, const SidebarItem& item, bool asList) {
  // The index ties each heading to its books: it is handed on to books(), which lists that section
  // alone.
  const auto one = [&library, item, asList](std::size_t i, const LibrarySection& section) {
    return VStack(
        {.gap = asList ? 0.0 : 16.0, .align = Leading},
        {SectionTitle(library, section).padding(Horizontal, QvlSpace::pageCompact), books(library, item, asList, i)});
  };
  return LazyList(asList ? 24 : 32, listedSections(library.browse, one));
}

// Shows the listing for one item, or the last one built for it when Browse is busy with something
// else. It starts as a blank spacer.
struct Content {
  LibraryModel& library;
  SidebarItem item;
  // While Browse lists for another screen, this one stays as it was left, and so keeps its place.
  State<std::shared_ptr<View>> last{std::make_shared<View>(Spacer())};

  // The order goes from the most specific reason to the most general: a search without hits, a
  // library still awaited, then a place that is empty. A shelf stays blank while its works are
  // awaited, so it isn't called empty too soon.
  View empty() const {
    if (!library.browse.query->empty()) return NothingFound(library, item);
    if (item == SidebarItem{})
      if (const View awaited = LibraryAwaited(library)) return awaited.fill();
    if (!isShelf(item)) return EmptyState("book.closed", "No books here");
    if (library.get<CustomShelvesModel>().awaitsWorks) return Spacer();
    return EmptyState("books.vertical", "Nothing on this shelf yet", "Add books from a book's menu or its page.");
  }

  View list() const {
    const Browse& browse = library.browse;
    const bool hasBooks = !browse.books->empty(), asList = library.get<BookListLook>().asList;
    // A shelf can hold works without holding a single book of the library, so both are checked
    // before the list counts as empty.
    const bool hasWorks = isShelf(item) && !library.get<CustomShelvesModel>().shelfWorks->empty();
    if (!hasBooks && !hasWorks) return empty();
    const bool isGrouped = !browse.sections->empty();
    const View own =
        If(hasBooks, [&] { return isGrouped ? groups(library, item, asList) : books(library, item, asList); });
    const View works = If(hasWorks, [&] {
      return asList ? shelfWorkRows(library, item.name)
                    : View(ShelfWorksSection{library, true}).padding(Horizontal, QvlSpace::pageCompact);
    });
    // The id joins the look with the question asked, so another search, order or look starts a new
    // scroll view at the top, while a refresh of the same question keeps the reader's place.
    return Scroll(VStack({.gap = asList ? 0.0 : 32.0, .align = Leading}, {own, works})
                      .padding(Vertical, asList && !isGrouped ? 0 : 16))
        .id((asList ? "rows " : "covers ") + browse.question());
  }

  View body() const {
    const Browse& browse = library.browse;
    View& shown = **last;
    // Rebuilds when this item is the selected one, its listing has finished loading and there has
    // been a listing at all. The view is written through the shared pointer, so the state's own
    // value, the pointer, stays the same while the body runs.
    if (library.navigation.selection == item && !browse.isLoading && browse.version != 0) shown = list();
    return shown;
  }
};

View viewOptions(LibraryModel& library) {
  return Menu(Icon("line.3.horizontal.decrease"),
              {Picker("View", library.get<BookListLook>().asList.bind(),
                      {{false, Label("Covers", "square.grid.3x2")}, {true, Label("List", "list.bullet")}},
                      PickerLook::lines),
               Divider(), GroupPicker(library.browse, PickerLook::menu), SortItems(library.browse)})
      .label("View Options")
      .tag("view-options");
}

struct BookList {
  LibraryModel& library;
  SidebarItem item;

  View body() const {
    Place& place = library.navigation.placeOf(item);
    // The search field stands outside Content, so it stays in place when the list is replaced,
    // held back or empty.
    const View screen =
        VStack({.gap = 0}, {PhoneSearchField(library.browse.query.bind(), "Search, or tag:sf author:\"Austen\""),
                            View(Content{library, item}).fill()});
    return showingBooksOf(library, item, screen)
        .title(place.title(item.name))
        .toolbar(Group({place.tools(item.name), viewOptions(library)}));
  }
};

}  // namespace

View PhoneBookList(LibraryModel& library, const SidebarItem& item) { return BookList{library, item}; }

}  // namespace app
