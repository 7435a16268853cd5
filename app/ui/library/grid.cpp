// The library as covers. In its plain state it is the reader's home, with what they read and what is new.
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/library/views.h"
#include "core/interface/reading.h"

namespace app {

static double margin() { return qvlPhone ? QvlSpace::pageCompact : QvlSpace::pageWide; }
// Rails reach over the margins, so that nothing cuts the shadows of their covers.
static View inset(const View& part) { return part.padding(Horizontal, margin()); }

// --- What the reader is in

struct ReadingNow {
  Prop<std::vector<model::BoardCard>> cards{};
  Job job;

  void load(interface::ReadingClient& client) {
    job.cancel();
    job.run(client.readingBoard(model::BoardSort::recent_activity),
            [this](const core::Result<std::vector<model::BoardColumn>>& columns) {
              if (!columns) return;  // the rest of the page stands without it
              for (const model::BoardColumn& column : *columns)
                if (column.status == "reading") cards = column.cards;
            });
  }
};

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

static View currentlyReading(LibraryModel& library, const std::vector<model::BoardCard>& cards) {
  std::vector<View> items;
  for (const model::BoardCard& card : cards)
    if (const model::BookSummary* book = library.browse.find(card.id))
      items.push_back(readingItem(library, *book, card));
  if (items.empty()) return {};
  return VStack({.gap = 16, .align = Leading},
                {inset(SectionHeader{.title = "Currently Reading"}), Rail(32, margin(), std::move(items))});
}

static View recentlyAdded(LibraryModel& library) {
  const Browse::Books& books = library.browse.recentlyAdded;
  const View rail =
      Rail(24, margin(), {ForEach(books, [&](const model::BookSummary& book) {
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
  return VStack(
      {.gap = 16, .align = Leading},
      {inset(SectionHeader{.title = "Recently Added", .viewAll = [&library] { library.browse.showRecentlyAdded(); }}),
       rail});
}

// --- The books

struct GridBook {  // alone with the selection, so that a click draws two cells again
  LibraryModel* library;
  model::BookSummary book;

  View body() const {
    const std::string id = book.id.text();
    const auto open = [library = library, id = book.id] { library->navigation.openBook(id); };
    return View(BookGridCell{.book = book, .selected = library->browse.selectedBooks->contains(id)})
        .onTap([library = library, id] { library->browse.selectedBooks = Ids{id}; })
        .onDoubleTap(open)
        .contextMenu(BookMenu(*library, {id}))
        .drag(id)
        .action("Open Book", open);
  }
  bool operator==(const GridBook&) const = default;
};

// `place` gives the places in Browse::books.
static View coverGrid(LibraryModel& library, std::size_t count, std::function<std::size_t(std::size_t)> place) {
  const auto book = [&library, place = std::move(place)](std::size_t i) -> const model::BookSummary* {
    const Browse::Books& books = library.browse.books.peek();
    const std::size_t at = place(i);
    return at < books.size() ? &books[at] : nullptr;
  };
  const double least = qvlLargeText() ? 200 : qvlPhone ? 104 : 148;
  return LazyGrid({.least = least, .gap = qvlPhone ? 16.0 : 24.0, .row_gap = 32},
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

static View groups(LibraryModel& library) {
  const auto section = [&library](std::size_t i) -> const LibrarySection* {
    const auto& sections = library.browse.sections.peek();
    return i < sections.size() ? &sections[i] : nullptr;
  };
  const auto make = [&library, section](std::size_t i) -> View {
    const LibrarySection* group = section(i);
    if (!group) return {};
    const bool collapsed = library.browse.collapsedGroups->contains(group->key);
    // Series have pages where books have them.
    const bool is_series = library.browse.groupBy.peek() == model::GroupKey::series && group->key != "none";
    Action open_series;
    if (is_series && library.clients.book_page)
      open_series = [&library, name = group->title] { library.navigation.openSeries(name, {}); };
    return VStack({.gap = 24, .align = Leading},
                  {GroupHeader{group->title, group->countLabel(), collapsed,
                               [&library, key = group->key] { library.browse.toggleCollapsed(key); }, open_series},
                   If(!collapsed, [&] {
                     return coverGrid(library, group->books.size(), [section, i](std::size_t book) {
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
  State<std::shared_ptr<ReadingNow>> reading{std::make_shared<ReadingNow>()};

  View body() const {
    const Browse& browse = library.browse;
    const std::size_t count = browse.books->size();
    const bool grouped = browse.groupBy != model::GroupKey::none;
    const bool is_home = library.navigation.selection == SidebarItem{} && browse.query->empty() &&
                         browse.sort == model::BookSort{} && !grouped;
    const View title =
        If(is_home, [&] { return SectionHeader{.title = "All Books", .subtitle = counted(count, "book")}; });
    const View books = grouped ? groups(library)
                               : VStack({.gap = 24, .align = Leading},
                                        {title, coverGrid(library, count, [](std::size_t i) { return i; })});
    const View scroll = Scroll(
        VStack({.gap = 48, .align = Leading},
               {If(is_home, [&] { return currentlyReading(library, (*reading)->cards); }),
                If(is_home && browse.recentlyAdded->size() > 1, [&] { return recentlyAdded(library); }), inset(books)})
            .padding(Vertical, 32)
            .limit({.max_w = QvlTokens::pageWidth})
            .fillWidth());
    const ListOptions keys{
        .open = [&library = library](const std::string& id) { library.navigation.openBook(core::Id::parse(id)); },
        .menu = [&library = library](const Ids& books) { return BookMenu(library, books); }};
    const View page = SelectableGrid(scroll, library.browse.selectedBooks.bind(), keys).background(QvlColor::paper);
    if (!is_home || !library.clients.reading) return page;
    return page.task(*browse.version, [&client = *library.clients.reading, now = *reading] { now->load(client); });
  }
};

View CoverGrid::body() const { return Covers{library}; }

}  // namespace app
