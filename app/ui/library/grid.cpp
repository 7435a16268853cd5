// The library as covers. In its plain state it is the reader's home, with what they read and what is new.
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/drags.h"
#include "app/ui/library/views.h"
#include "app/ui/reading/views.h"
#include "core/interface/book_page.h"

namespace app {

static constexpr double gridGap = 24;

// Beside the page. Rails reach over it to the edges of the window.
static double margin(double width) {
  // Half of what the window has beyond the page width goes to each side, so 200 too many add 100
  // to the base; a narrower window keeps just the base.
  return (qvlPhone ? QvlSpace::pageCompact : QvlSpace::pageWide) + std::max(0.0, width - QvlTokens::pageWidth) / 2;
}

// --- What the reader is in

static View readingItem(LibraryModel& library, const model::BookSummary& book, const model::BoardCard& card) {
  const auto open = [&library, id = book.id] { library.navigation.openBook(id); };
  const View lines =
      Group({If(!book.metadata.authors.empty(),
                [&] { return Text(authorLine(book)).font(Caption).color(QvlColor::inkSecondary).lines(1); }),
             If(card.percent,
                [&](int percent) -> View { return ProgressLine{.percent = percent, .label = card.progress_label}; })});
  return View(RailBook{.book = book, .width = 150, .lines = lines, .spoken = accessibility_label(card), .open = open})
      .contextMenu(Group({Button(Label("Open Book", "book"), open), GoToAuthors(library, book)}))
      .id(book.id.text());
}

static View currentlyReading(LibraryModel& library, double side) {
  // Takes the cards of the reading column in board order, and leaves out those whose book the
  // browse list can't find. If none remain, the section vanishes along with its title.
  std::vector<View> items;
  for (const model::BoardColumn& column : *library.get<ReadingBoardModel>().columns)
    if (column.status == "reading")
      for (const model::BoardCard& card : column.cards)
        if (const model::BookSummary* book = library.browse.find(card.id))
          items.push_back(readingItem(library, *book, card));
  if (items.empty()) return {};
  const View title =
      SectionHeader{.title = "Currently Reading", .viewAll = [&library] { library.navigation.goTo({boardKind}); }};
  // The title is padded, but the rail gets the inset as an argument, since padding around it would
  // stop it short of the window's edges.
  return VStack({.gap = 16, .align = Leading}, {title.padding(Horizontal, side), Rail(32, side, std::move(items))});
}

static View recentlyAdded(LibraryModel& library, double side) {
  const Browse::Books& books = library.browse.recentlyAdded;
  const View rail =
      Rail(24, side, {ForEach(books, [&](const model::BookSummary& book) {
             const auto author = firstAuthor(book);
             return View(RailBook{.book = book,
                                  .lines = If(author,
                                              [](const std::string& name) {
                                                return Text(name).font(Caption).color(QvlColor::inkSecondary).lines(1);
                                              }),
                                  .spoken = displayTitle(book) + (author ? ", " + *author : ""),
                                  .open = [&library, id = book.id] { library.navigation.openBook(id); }})
                 .id(book.id.text());
           })});
  const View title =
      SectionHeader{.title = "Recently Added", .viewAll = [&library] { library.browse.showRecentlyAdded(); }};
  return VStack({.gap = 16, .align = Leading}, {title.padding(Horizontal, side), rail});
}

// --- The books

struct GridBook {  // alone with the selection, so that a click draws two cells again
  // A pointer and not a reference, because the defaulted comparison below would be deleted for a
  // class with a reference member.
  LibraryModel* library;
  model::BookSummary book;

  View body() const {
    const std::string id = book.id.text();
    const auto open = [library = library, id = book.id] { library->navigation.openBook(id); };
    // The drag closure reads the selection when it runs, so it takes the books selected at that
    // moment and not those at the time of drawing.
    return GridCell(id, View(BookGridCell{.book = book, .selected = library->browse.selectedBooks->contains(id)})
                            .contextMenu(BookMenu(*library, {id}))
                            .drag([this] { return dragOf(book.id, library->browse.selectedBooks.peek()); })
                            .action("Open Book", open));
  }
  bool operator==(const GridBook&) const = default;
};

// The least width of a cell. Where two just miss it they are narrower, since one alone would fill the window.
static double cellWidth(double room) {
  // Large text comes first and so holds on the phone too. Two cells of 148 with the gap need 320:
  // at 319 the width falls to 120, where two need 264 and still fit, while 320 keeps 148.
  if (qvlLargeText()) return 200;
  if (qvlPhone) return 104;
  return room < 2 * 148 + gridGap ? 120 : 148;
}

// `place` gives the places in Browse::books.
static View coverGrid(LibraryModel& library, double room, std::size_t count,
                      std::function<std::size_t(std::size_t)> place) {
  // Looks the book up when a cell is asked for, because the list may be shorter by then than when
  // the grid was made. A place past the end, such as the size_t(-1) that groups hands in, gives
  // null and an empty cell.
  const auto book = [&library, place = std::move(place)](std::size_t i) -> const model::BookSummary* {
    const Browse::Books& books = library.browse.books.peek();
    const std::size_t at = place(i);
    return at < books.size() ? &books[at] : nullptr;
  };
  return LazyGrid({.least = cellWidth(room), .gap = qvlPhone ? 16 : gridGap, .row_gap = 32},
                  {count,
                   [book](std::size_t i) {
                     const model::BookSummary* found = book(i);
                     return found ? found->id.text() : std::to_string(i);
                   },
                   [book, &library](std::size_t i) -> View {
                     const model::BookSummary* found = book(i);
                     return found ? View(GridBook{&library, *found}) : View();
                   }});
}

// With a link once the catalog's id of the series is found.
struct SeriesHeader {
  LibraryModel& library;
  GroupHeader header;
  State<std::optional<core::Id>> series{};

  View body() const {
    GroupHeader shown = header;
    // The title opens the series once an id has been found; a failed lookup leaves the state as it
    // was.
    if (*series) shown.openSeries = [this] { library.navigation.openSeries(header.title, series); };
    // Keyed by title and list version, so that the id is looked up again when either changes.
    return View(shown).task(std::pair(header.title, *library.browse.version), [this] {
      // Shared with the returned closure, which keeps the job alive after this function ends and
      // is the means to cancel it.
      const auto job = std::make_shared<Job>();
      job->run(library.clients.book_page->seriesID(header.title), [found = series.bind()](const auto& id) {
        if (id) found.set(*id);
      });
      return [job] { job->cancel(); };
    });
  }
};

static View groups(LibraryModel& library, double room) {
  // Sections are found by index at the time of drawing. One that has gone gives null, which the
  // callers below turn into an empty view, a key made of the index or a place out of range.
  const auto section = [&library](std::size_t i) -> const LibrarySection* {
    const auto& sections = library.browse.sections.peek();
    return i < sections.size() ? &sections[i] : nullptr;
  };
  const auto make = [&library, section, room](std::size_t i) -> View {
    const LibrarySection* group = section(i);
    if (!group) return {};
    const bool collapsed = library.browse.collapsedGroups->contains(group->key);
    const GroupHeader header{group->title, group->countLabel(), collapsed,
                             [&library, key = group->key] { library.browse.toggleCollapsed(key); }};
    // The group with the key “none” gets the plain header. SeriesHeader uses the book_page client
    // without a test, hence the check for it below.
    const bool is_series = library.browse.groupBy.peek() == model::GroupKey::series && group->key != "none";
    return VStack({.gap = 24, .align = Leading},
                  {is_series && library.clients.book_page ? View(SeriesHeader{library, header}) : View(header),
                   If(!collapsed, [&] {
                     // Captures the index and not group, as the sections may be replaced before a
                     // cell is drawn. Their books are places in Browse::books, as coverGrid
                     // expects.
                     return coverGrid(library, room, group->books.size(), [section, i](std::size_t book) {
                       const LibrarySection* now = section(i);
                       return now && book < now->books.size() ? now->books[book] : std::size_t(-1);
                     });
                   })});
  };
  return LazyList(48, {library.browse.sections->size(),
                       [section](std::size_t i) { return section(i) ? section(i)->key : std::to_string(i); }, make});
}

struct Covers {
  LibraryModel& library;

  bool isGrouped() const { return library.browse.groupBy != model::GroupKey::none; }
  bool isHome() const {
    // A selection, query, sort or grouping other than the default ends the home state, and with it
    // go the rails and the “All Books” title.
    const Browse& browse = library.browse;
    return library.navigation.selection == SidebarItem{} && browse.query->empty() && browse.sort == model::BookSort{} &&
           !isGrouped();
  }

  View books(double room) const {
    if (isGrouped()) return groups(library, room);
    const Browse& browse = library.browse;
    const View title =
        If(isHome(), [&] { return SectionHeader{.title = "All Books", .subtitle = counted(browse.count, "book")}; });
    return VStack({.gap = 24, .align = Leading},
                  {title, coverGrid(library, room, browse.books->size(), [](std::size_t i) { return i; })});
  }

  View page(double width) const {
    // The books get what is left between the two margins: with a width of 1000 and a side of 40,
    // room is 920. The rails get the full width and side itself.
    const double side = margin(width);
    const bool is_home = isHome();
    // The rail of new books needs at least two of them. The section of shelf works doesn't depend
    // on the home state and stands wherever there are such works.
    const View scroll = Scroll(
        VStack({.gap = 48, .align = Leading},
               {If(is_home && library.clients.reading, [&] { return currentlyReading(library, side); }),
                If(is_home && library.browse.recentlyAdded->size() > 1, [&] { return recentlyAdded(library, side); }),
                books(width - 2 * side).padding(Horizontal, side),
                If(!library.get<CustomShelvesModel>().shelfWorks->empty(),
                   [&] { return View(ShelfWorksSection{library}).padding(Horizontal, side); })})
            .padding(Vertical, 32));
    const ListOptions keys{
        .open = [&library = library](const std::string& id) { library.navigation.openBook(core::Id::parse(id)); },
        .menu = [&library = library](const Ids& books) { return BookMenu(library, books); }};
    return SelectableGrid(scroll, library.browse.selectedBooks.bind(), keys);
  }

  View body() const {
    const View page = Geometry([this](Size size) { return this->page(size.w); })
                          .onKey(deleteKey(library))
                          .background(QvlColor::paper);
    // The board is kept loaded under the same condition under which page shows currentlyReading,
    // so other states don't ask for it.
    if (!isHome() || !library.clients.reading) return page;
    return library.get<ReadingBoardModel>().keepLoaded(page);
  }
};

View CoverGrid::body() const { return Covers{library}; }

}  // namespace app
