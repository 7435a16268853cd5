// The root of the Library tab: shelves, and all other ways to the reader's books.
#include "app/ui/phone/library.h"

#include <ranges>

#include "app/ui/clubs/list_model.h"
#include "app/ui/design/swipe.h"
#include "app/ui/design/texts.h"
#include "app/ui/highlights/model.h"
#include "app/ui/library/cells.h"
#include "app/ui/phone/rows.h"
#include "app/ui/reading/views.h"
#include "app/ui/social/import.h"
#include "app/ui/window/new_shelf.h"
#include "app/ui/window/views.h"
#include "core/base/text.h"
#include "view/touch.h"

namespace app {
namespace {

// Makes a screen the owner of the shared selection. The claim waits until the screen is in sight,
// so one that lies under another in the stack takes nothing from it.
struct ShowingBooks {
  LibraryModel& library;
  SidebarItem item;
  View screen;

  View body() const {
    const bool takesOver = inSight && library.navigation.selection != item;
    // The flag is the task's key and its guard at once. As soon as the selection equals `item` it
    // computes to false, and a run with false leaves the search text alone, so text typed on this
    // screen stays.
    return screen.task(takesOver, [this, takesOver] {
      if (!takesOver) return;
      // The text goes before the selection changes: whoever sees the new selection finds the text
      // of the former one already gone.
      library.browse.query = "";
      library.navigation.selection = item;
    });
  }
};

View heading(const char* title) {
  return Text(core::upper(title))
      .font(Caption, Weight::medium)
      .tracking(0.8)
      .color(QvlColor::inkSecondary)
      .heading()
      .padding(Bottom, 8);
}

// `title` may be null, as in whole(): the rows then stand without a heading and heading() is not
// called.
View block(const char* title, const Views& rows) {
  return VStack({.gap = 0, .align = Leading}, {If(title, [&] { return heading(title); }), Group(rows)})
      .padding(Horizontal, QvlSpace::pageCompact);
}

View actionRow(const char* title, Action press) {
  const View line =
      HStack({.gap = 12}, {PhoneRowIcon("plus"), Text(title).font(Body).color(QvlColor::accent), Spacer()});
  return Button(line.padding(Vertical, 8), std::move(press)).buttonLook(PlainButton);
}

// The first three as a fan, or the outline of one.
View CoverStack(const std::vector<model::BoardCard>& cards) {
  const double width = 26 * textScale;
  Views fan;
  // The offset is worked out before the push, so size() is still the number of covers already in
  // the fan. At a text scale of 1 the width is 26 and the three covers start at 0, 9.88 and 19.76.
  for (const model::BoardCard& card : cards | std::views::take(3))
    fan.push_back(cardThumbnail(card, width).offset(double(fan.size()) * width * 0.38, 0).id(card.id.text()));
  if (fan.empty())
    fan.push_back(Filled({}, Clear)
                      .frame(width, width / QvlTokens::coverAspect)
                      .border(QvlColor::rule, 1, rounded(QvlRadius::cover)));
  // The width is the same for one, two or three covers and for the outline, so that the titles of
  // the shelf rows start at one line.
  return ZStack(Align(Bottom | Leading), fan).frame(width * 1.72, Ideal, Leading).silent();
}

// It reaches over the page's margins.
View RecentRail(Navigation& navigation, const Browse::Books& books) {
  const auto cover = [&](const model::BookSummary& book) {
    constexpr double width = 76;
    const View picture =
        BookCover{.book = book.id, .title = displayTitle(book), .author = firstAuthor(book), .width = width};
    // The id is copied because a press comes long after this loop over `books`. The navigation is
    // only referred to and has to outlive the view.
    return Button(picture.frame(width), [&navigation, id = book.id] { navigation.openBook(id); })
        .buttonLook(PlainButton)
        .label(displayTitle(book))
        .id(book.id.text());
  };
  return Rail(12, QvlSpace::pageCompact, {ForEach(books, cover)});
}

struct PhoneLibraryList {
  LibraryModel& library;

  // The phone's navigator is looked up when the row is built, not when it is pressed, so it must
  // already exist by then. The route is copied into the action.
  Action push(PhoneRoute to) const {
    return [&phone = *library.navigation.phone, to] { phone.push(to); };
  }
  View row(const char* symbol, std::string title, PhoneRoute to, std::string detail = {}) const {
    return PhoneRow{
        .icon = PhoneRowIcon(symbol), .title = std::move(title), .detail = std::move(detail), .open = push(to)};
  }
  // A place with no menu for the item gives an empty view, which tests as false; the row is then
  // returned without a context menu.
  View withMenu(const View& row, const SidebarItem& item) const {
    const View items = library.navigation.placeOf(item).menu(item.name);
    return items ? row.contextMenu(items) : row;
  }

  // The reading shelves come first, then the reader's own, then the row for a new one. Each part
  // depends on its own condition, and if none yields a row the heading is left out as well.
  View shelves() const {
    Views rows;
    if (library.clients.reading)
      for (const model::BoardColumn& column : *library.get<ReadingBoardModel>().columns)
        if (column.status)
          rows.push_back(PhoneRow{.icon = CoverStack(column.cards),
                                  .title = std::string(model::reading_title(column.status)),
                                  .detail = std::to_string(column.cards.size()),
                                  .open = push(route::ReadingShelf{column.status})});
    CustomShelvesModel& own = library.get<CustomShelvesModel>();
    for (const model::MyShelf& shelf : own.customShelves()) {
      // One item serves the route, the menu and the row's id. It is made from the shelf's name, so
      // a renamed shelf is a new row.
      const SidebarItem item{SidebarItem::collection, shelf.name};
      const PhoneRow row{.icon = PhoneRowIcon("books.vertical"),
                         .title = shelf.name,
                         .label = CustomShelfRow(shelf),
                         .detail = std::to_string(shelf.count),
                         .open = push(route::Books{item})};
      rows.push_back(withMenu(row, item).id(item.id()));
    }
    if (own.canEditShelves()) rows.push_back(actionRow("New Shelf…", [&own] { own.newCustomShelf(); }));
    return rows.empty() ? View() : block("Shelves", rows);
  }

  // `withClubs` is true only for a reader who could join clubs but is in none; body() gives the
  // clubs of a member a block of their own.
  View whole(bool withClubs) const {
    const Browse& browse = library.browse;
    const interface::Clients& clients = library.clients;
    // browse.count belongs to whatever the shared selection and search text list at the moment. It
    // is shown beside "All Books" only when that is the whole library, loaded and unfiltered. With
    // a shelf of 12 still selected the row has no number, rather than a wrong 12.
    const bool isCounted = library.navigation.selection == SidebarItem{} && browse.query->empty() &&
                           !browse.isLoading && browse.version != 0;
    Views rows{row("books.vertical", "All Books", route::Books{}, isCounted ? std::to_string(browse.count) : "")};
    if (clients.highlights) {
      // The counts can be absent; both rows then stand without a number. Once there, zero is shown
      // too: 40 in all with none due reads "40" and "0 due".
      const auto& counts = library.get<HighlightsModel>().counts.get();
      rows.push_back(row("highlighter", "Highlights", route::Highlights{}, counts ? std::to_string(counts->all) : ""));
      rows.push_back(row("rectangle.stack", "Daily Review", route::dailyReview,
                         counts ? std::to_string(counts->due) + " due" : ""));
    }
    if (clients.social && clients.community) rows.push_back(row("list.number", "Lists", route::lists));
    if (clients.lore) rows.push_back(row("text.book.closed", "Lore", route::lore));
    if (withClubs) rows.push_back(LibraryClubs(library));
    return block(nullptr, rows);
  }

  View recentlyAdded() const {
    const Browse::Books& books = library.browse.recentlyAdded;
    // A rail of a single book is not worth its heading, so it takes two to show the section.
    if (books.size() < 2) return {};
    return VStack({.gap = 0, .align = Leading}, {heading("Recently Added").padding(Horizontal, QvlSpace::pageCompact),
                                                 RecentRail(library.navigation, books)});
  }

  View smartShelves() const {
    const auto one = [&](const model::SmartShelf& shelf) {
      const SidebarItem item{SidebarItem::shelf, shelf.id.text()};
      return withMenu(row("gearshape.2", shelf.name, route::Books{item}), item)
          .with(SwipeToRemove{"Delete Shelf", "trash", [this, id = shelf.id] { library.edits.deleteShelf(id); }})
          .id(item.id());
    };
    // Unlike shelves(), this block has its heading even with no shelf in the list, because the row
    // that makes a new one is there in every case.
    return block("Smart Shelves", {ForEach(*library.browse.shelves, one),
                                   actionRow("New Smart Shelf…", [this] { library.get<NewShelf>().open(); })});
  }

  View facets() const {
    Views rows;
    // A facet without entries gets no row, since it would lead to an empty list. The number on a
    // row is that of distinct entries, not of books.
    for (const PhoneFacet& facet : phoneFacets)
      if (const std::size_t count = facetsOf(library.browse, facet.kind)->size();
          count > 0 && facet.kind != PhoneFacetKind::collections)  // they are the shelves above
        rows.push_back(
            row(facet.symbol, facet.title, route::Facets{facet.kind}, std::to_string(count)).id(facet.title));
    return rows.empty() ? View() : block("Browse", rows);
  }

  View body() const {
    const bool clubs = hasClubs(library.clients);
    // The order of the test matters: the club list model is asked for only where the clients offer
    // clubs. From here there are three cases: a member gets the block "Clubs", others get one row
    // inside whole(), and without clubs there is neither.
    const bool isMember = clubs && !library.get<ClubListModel>().mine().empty();
    const View list =
        VStack({.gap = 32, .align = Leading}, {shelves(), whole(clubs && !isMember),
                                               If(isMember, [&] { return block("Clubs", {LibraryClubs(library)}); }),
                                               recentlyAdded(), smartShelves(), facets()})
            .padding(Vertical, 16);
    return library.clients.reading ? library.get<ReadingBoardModel>().keepLoaded(list) : list;
  }
};

struct Bars {
  LibraryModel& library;

  View body() const {
    const model::PendingSummary& pending = library.sync.pending;
    // Changes that are queued or parked keep the status bar up even when no sync is running, so
    // the reader can see that something is still waiting.
    const bool syncs = library.imports.importing.get() || library.sync.isSyncing || pending.queued || pending.parked;
    const bool imports =
        library.clients.social && library.clients.community && library.get<ImportModel>().showsBanner();
    // With nothing to report the whole strip goes, including its divider and background.
    if (!syncs && !imports) return {};
    const View history = If(imports, [&] {
      return View(ReadingImportBar{library.get<ImportModel>()}).padding(Horizontal, 8);  // in line with the list
    });
    return VStack({.gap = 0}, {Divider(), history, If(syncs, [&] { return SyncStatusBar{library}; })})
        .background(QvlColor::well);
  }
};

struct Tools {
  LibraryModel& library;

  View body() const {
    return Group({Button(Icon("icloud.and.arrow.up"), [this] { library.sync.syncNow(); })
                      .label("Sync")
                      .disabled(library.sync.isSyncing),
                  Button(Icon("plus"), [this] { library.imports.choose(); }).label("Import Books").tag("import")});
  }
};

}  // namespace

View showingBooksOf(LibraryModel& library, const SidebarItem& item, const View& screen) {
  return ShowingBooks{library, item, screen};
}

View PhoneLibraryView(LibraryModel& library) {
  const View list = Scroll(PhoneLibraryList{library}).refresh([&library] { library.sync.syncNow(); });
  // Coming into sight loads the clubs again and drops a leftover search. Without search text it
  // ends early, so coming back from a book does not reload the list. The text is cleared before
  // the reload, which must run with the empty one.
  const View screen = onSight(VStack({.gap = 0}, {list.fill(), Bars{library}}), [&library] {
    if (hasClubs(library.clients)) library.get<ClubListModel>().load();
    if (library.browse.query.peek().empty()) return;
    library.browse.query = "";
    library.reload(LibraryModel::bookList);  // at once: nobody is typing
  });
  // The empty item stands for all books, the same value that whole() compares the selection with.
  // Returning to this root therefore brings the number beside "All Books" back.
  return showingBooksOf(library, {}, screen).title("Library").toolbar(Tools{library});
}

}  // namespace app
