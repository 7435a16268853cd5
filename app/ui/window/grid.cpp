// The library as covers. In its plain state it is the reader's home, with what they read and what is new.
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/drags.h"
#include "app/ui/library/listed.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"

namespace app {

// Also the measure by which cellWidth() tells whether two full cells fit side by side. On a phone
// coverGrid() spaces its cells by 16 instead.
static constexpr double gridGap = 24;

// Beside the page. Rails reach over it to the edges of the window.
static double margin(double width) {
  // Up to pageWidth only the page's own margin counts, since max() stops the second part from
  // going below zero. Beyond that each side takes half of the excess, so the content stays
  // centred: a window 200 wider than pageWidth adds 100 on either side.
  return (qvlPhone ? QvlSpace::pageCompact : QvlSpace::pageWide) + std::max(0.0, width - QvlTokens::pageWidth) / 2;
}

// Not the book's own, by which the grid finds the cell that the keys have come to.
static std::string railId(const model::BookSummary& book) { return "rail " + book.id.text(); }

// --- What the reader is in

static View readingItem(LibraryModel& library, const model::BookSummary& book, const model::BoardCard& card) {
  // The id is copied, because the action may run long after the reference to the book has ended.
  const auto open = [&library, id = book.id] { library.navigation.openBook(id); };
  const View lines =
      Group({If(!book.metadata.authors.empty(),
                [&] { return Text(authorLine(book)).font(Caption).color(QvlColor::inkSecondary).lines(1); }),
             If(card.percent,
                [&](int percent) -> View { return ProgressLine{.percent = percent, .label = card.progress_label}; })});
  return View(RailBook{.book = book, .width = 150, .lines = lines, .spoken = accessibility_label(card), .open = open})
      .contextMenu(BookMenu(library, {book.id.text()}))
      .drag([&library, book] { return dragOf(library, book); })
      .id(railId(book));
}

// Joins the reading board to the library: it takes the cards in columns with the status reading,
// in the board's order, and looks each one up in browse. A card whose book isn't found there is
// skipped. When nothing is left the result is an empty view, so the heading never stands alone.
static View currentlyReading(LibraryModel& library, double side) {
  std::vector<View> items;
  for (const model::BoardColumn& column : *library.get<ReadingBoardModel>().columns)
    if (column.status == model::Shelf::reading)
      for (const model::BoardCard& card : column.cards)
        if (const model::BookSummary* book = library.browse.find(card.id))
          items.push_back(readingItem(library, *book, card));
  if (items.empty()) return {};
  const View title =
      SectionHeader{.title = "Currently Reading", .viewAll = [&library] { library.navigation.goTo({boardKind}); }};
  // Only the title is padded. The rail gets the margin as an argument instead, for padding around
  // it would stop it short of the window's edges.
  return VStack({.gap = 16, .align = Leading}, {title.padding(Horizontal, side), Rail(32, side, std::move(items))});
}

static View recentlyAdded(LibraryModel& library, double side) {
  const Browse::Books& books = library.browse.recentlyAdded;
  const View rail =
      Rail(24, side, {ForEach(books, [&](const model::BookSummary& book) {
             // Optional, and used twice below: without an author the second line is missing and
             // the spoken text is the title alone.
             const auto author = firstAuthor(book);
             return View(RailBook{.book = book,
                                  .lines = If(author,
                                              [](const std::string& name) {
                                                return Text(name).font(Caption).color(QvlColor::inkSecondary).lines(1);
                                              }),
                                  .spoken = displayTitle(book) + (author ? ", " + *author : ""),
                                  .open = [&library, id = book.id] { library.navigation.openBook(id); }})
                 .contextMenu(BookMenu(library, {book.id.text()}))  // the list around would offer the selected book's
                 .drag([&library, book] { return dragOf(library, book); })
                 .id(railId(book));
           })});
  const View title =
      SectionHeader{.title = "Recently Added", .viewAll = [&library] { library.browse.showRecentlyAdded(); }};
  return VStack({.gap = 16, .align = Leading}, {title.padding(Horizontal, side), rail});
}

// --- The books

struct GridBook {  // alone with the selection, so that a click draws two cells again
  LibraryModel* library;
  model::BookSummary book;

  // The selection is read here and not in coverGrid(), so it is the cell that depends on it and
  // not the grid. GridCell gets the plain id, unlike the rails, whose ids have a prefix.
  View body() const {
    const std::string id = book.id.text();
    const auto open = [library = library, id = book.id] { library->navigation.openBook(id); };
    return GridCell(id, View(BookGridCell{.book = book, .selected = library->browse.selectedBooks->contains(id)})
                            .contextMenu(BookMenu(*library, {id}))
                            .drag([this] { return dragOf(*library, book); })
                            .action("Open Book", open));
  }
  // Compares the library's pointer and the whole summary, so a cell counts as changed as soon as
  // its book's data differs.
  bool operator==(const GridBook&) const = default;
};

// The least width of a cell. Where two just miss it they are narrower, since one alone would fill the window.
static double cellWidth(double room) {
  // Asked first, so large text has its wide cells on a phone too.
  if (qvlLargeText()) return 200;
  if (qvlPhone) return 104;
  // Two cells and the gap need 2 * 148 + 24 = 320. A room of 319 therefore gives 120, where two
  // cells take 264 and fit, while 320 gives 148.
  return room < 2 * 148 + gridGap ? 120 : 148;
}

// The section is an index into the listed sections, as groups() passes it. Without one, books()
// gets the grid of an ungrouped library.
static View coverGrid(LibraryModel& library, double room, std::optional<std::size_t> section = {}) {
  return LazyGrid({.least = cellWidth(room), .gap = qvlPhone ? 16 : gridGap, .row_gap = 32},
                  listedBooks(library.browse, section,
                              [&library](const model::BookSummary& book) { return GridBook{&library, book}; }));
}

// The covers of a collapsed group aren't built at all, since If() gets a function and calls for
// them only when the group is open. The index i goes on to coverGrid(), so both must count the
// sections in the same order.
static View groups(LibraryModel& library, double room) {
  return LazyList(48, listedSections(library.browse, [&library, room](std::size_t i, const LibrarySection& group) {
                    const bool collapsed = library.browse.collapsedGroups->contains(group.key);
                    const Action toggle = [&library, key = group.key] { library.browse.toggleCollapsed(key); };
                    return VStack({.gap = 24, .align = Leading},
                                  {SectionTitle(library, group, collapsed, toggle),
                                   If(!collapsed, [&] { return coverGrid(library, room, i); })});
                  }));
}

// body() measures the window and gives its width to page(), which takes off the margins and leaves
// books() the room in between. isHome() decides what stands around the books.
struct Covers {
  LibraryModel& library;

  bool isGrouped() const { return library.browse.groupBy != model::GroupKey::none; }
  // All four must hold: the default sidebar item, no query, the default sort and no grouping.
  // Changing the sort alone is enough to take away both rails and the "All Books" title.
  bool isHome() const {
    const Browse& browse = library.browse;
    return library.navigation.selection == SidebarItem{} && browse.query->empty() && browse.sort == model::BookSort{} &&
           !isGrouped();
  }

  View books(double room) const {
    if (isGrouped()) return groups(library, room);
    const Browse& browse = library.browse;
    const View title =
        If(isHome(), [&] { return SectionHeader{.title = "All Books", .subtitle = counted(browse.count, "book")}; });
    return VStack({.gap = 24, .align = Leading}, {title, coverGrid(library, room)});
  }

  View page(double width) const {
    // Taken off twice for the books below: with a side of 40, a width of 1000 leaves them a room
    // of 920.
    const double side = margin(width);
    const bool home = isHome();
    const View scroll = Scroll(
        Axis::vertical,
        VStack({.gap = 48, .align = Leading},
               {If(home && library.clients.reading, [&] { return currentlyReading(library, side); }),
                If(home && library.browse.recentlyAdded->size() > 1, [&] { return recentlyAdded(library, side); }),
                books(width - 2 * side).padding(Horizontal, side),
                If(!library.get<CustomShelvesModel>().shelfWorks->empty(),
                   [&] { return View(ShelfWorksSection{library}).padding(Horizontal, side); })})
            .padding(Vertical, 32),
        {.to = library.get<Revealed>().book.bind()});
    // The grid knows its cells by their text ids, so opening one has to parse the id back.
    const ListOptions keys{
        .open = [&library = library](const std::string& id) { library.navigation.openBook(core::Id::parse(id)); },
        .menu = [&library = library](const Ids& books) { return BookMenu(library, books); }};
    return SelectableGrid(scroll, library.browse.selectedBooks.bind(), keys);
  }

  View body() const {
    const View page = Geometry([this](Size size) { return this->page(size.w); })
                          .onKey(deleteKey(library))
                          .background(QvlColor::paper);
    // The same two conditions that let currentlyReading() be shown, so the board is kept loaded
    // only while the page has a use for it.
    if (!isHome() || !library.clients.reading) return page;
    return library.get<ReadingBoardModel>().keepLoaded(page);
  }
};

View CoverGrid::body() const { return Covers{library}; }

}  // namespace app
