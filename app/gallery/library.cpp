/*
 * A sample library window: a sidebar, a searchable grid of covers and an inspector, which share
 * one LibraryModel. A change to the query runs search(), which writes the matching places in
 * books() to shown, and the grid draws its cells from those. Clicking a cover puts its id into
 * selected, from which the cell's ring and the inspector's content follow, while a separate flag
 * opens the inspector. The sidebar's entries, its counts and the sync status are fixed samples
 * that don't affect the grid.
 */
#include "app/gallery/library.h"

#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace gallery {

// The direct call fills the list before anything has been typed; later searches come from the
// reaction to the query. That reaction holds this, so the model has to stay at its address, which
// the shared pointer used by the views provides for.
LibraryModel::LibraryModel() {
  query.react([this] { search(); });
  search();
}

// Looks for the query as one piece within the title, a space and the author, all in lower case.
// “emma jane” would find Emma by Jane Austen, as the match may run across the space, but “austen
// emma” would not. An empty query keeps each book. The results are indices in the order of
// books(), and the selection is left alone.
void LibraryModel::search() {
  const std::string wanted = core::lower(query.peek());
  std::vector<size_t> found;
  for (size_t i = 0; i < books().size(); ++i)
    if (wanted.empty() || core::lower(books()[i].title + ' ' + books()[i].author).contains(wanted)) found.push_back(i);
  // The list is built to the side and assigned in one go, so readers of shown don't meet a
  // half-filled result.
  shown = std::move(found);
}

View CoverCell::body() const {
  // A book that is neither locked nor pending leaves this row without an icon. The colour is set
  // on the row and so holds for both icons.
  const View badges =
      HStack({.gap = 4},
             {If(book.locked,
                 [] {
                   return Icon("lock.fill", IconSize::small)
                       .tooltip("Protected: it opens only with its own program")
                       .label("Protected");
                 }),
              If(book.pending, [] { return Icon("icloud.and.arrow.up", IconSize::small).label("Not yet synced"); })})
          .color(QvlColor::inkSecondary);
  // The ring is there for unselected books too, only in Clear, so selecting one changes a colour
  // and not the structure of the cell. qvlLift() comes after the border and so takes in the ring
  // together with the cover. Title and author are cut at two lines and one, which limits how far
  // cells in a row can differ in height.
  return VStack({.gap = 8, .align = Leading},
                {View(CoverPlaceholder{book.title, book.author})
                     .with(qvlCoverStyle(200, hovering, false))
                     .border(selected ? QvlColor::accent : Clear, 2.5, rounded(8), 4)
                     .with(qvlLift(hovering))
                     .padding(Bottom, 4),
                 Text(book.title).serif(Heading).color(QvlColor::ink).lines(2),
                 Text(book.author).font(Caption).color(QvlColor::inkSecondary).lines(1), badges})
      .onHover(hovering.bind())
      .combine()
      .selected(selected);
}

static View sidebar(LibraryModel& model) {
  // The row's id joins the heading and the name, as in “Genres/Essays”, so the same name under two
  // headings still gives two different ids. The number is passed on as the row's count.
  const auto facets = [](const char* title, std::vector<std::pair<const char*, int>> all) {
    return Section(title, {ForEach(all, [&](const auto& facet) {
                     return Row(std::string(title) + '/' + facet.first, facet.first, facet.second);
                   })});
  };
  // The list writes the id of the chosen row to model.sidebar. “New Smart Shelf…” is a button
  // among the rows and has no id, so it can't become the selection.
  const View rows = List(
      model.sidebar.bind(),
      {Row("timeline", Label("Timeline", "house")), Row("explore", Label("Explore", "magnifyingglass")),
       Row("notifications", Label("Notifications", "bell"), 3),
       Section("Library",
               {Row("books", Label("Books", "books.vertical")), Row("reading", Label("Reading", "rectangle.split.3x1")),
                Row("lists", Label("Lists", "list.number")), Row("lore", Label("Lore", "text.book.closed")),
                Row("suggestions", Label("Suggestions", "sparkles"))}),
       Section("Devices", {Row("devices", Label("All Devices", "externaldrive.connected.to.line.below"))}),
       Section("Smart Shelves", {Row("unread", Label("Unread novels", "gearshape.2")),
                                 Row("month", Label("Added this month", "gearshape.2")),
                                 Button(Label("New Smart Shelf…", "plus"), [] {})
                                     .buttonLook(PlainButton)
                                     .lines(1)
                                     .color(QvlColor::inkSecondary)
                                     .padding(Horizontal, 10)
                                     .limit({.min_h = 28})}),
       facets("Series", {{"Barsetshire", 6}, {"The Harbour Letters", 4}, {"Northern Atlas", 3}}),
       facets("Genres", {{"Classics", 212}, {"Essays", 48}, {"History", 131}, {"Mystery", 94}, {"Travel", 37}})},
      {.sidebar = true});
  const View status = HStack({Icon("checkmark").color(CardTone::green), Text("Synced just now").lines(1), Spacer()})
                          .font(Subheadline)
                          .color(QvlColor::inkSecondary)
                          .padding(Horizontal, 16)
                          .limit({.min_h = 36});
  // The status is pinned to the bottom edge rather than added as a last row, so it doesn't scroll
  // away with the list. The background comes last and so lies behind both.
  return rows.pinned(Bottom, VStack({.gap = 0}, {Divider(), status})).background(QvlColor::well);
}

static View inspector(LibraryModel& model) {
  const Ids& selected = model.selected;
  // Anything but exactly one selected book ends here, with a hint for none and a count for
  // several. Below, selected.begin() can therefore be read without a further test.
  if (selected.size() != 1)
    return selected.empty()
               ? EmptyState("sidebar.trailing", "No selection", "Select a book to see and edit its details.")
               : EmptyState("books.vertical", std::to_string(selected.size()) + " books selected");
  const auto& all = books();
  // Searches all books and not just those shown, so the details stay when a search hides the
  // selected book. The id must be one from books(), which is where the grid takes its ids from.
  const auto book = std::ranges::find(all, *selected.begin(), &Book::id);
  // Title, author and year come from the book. The format and the file size are fixed texts, the
  // same for each book.
  return Form({Section({}, {HStack({.gap = 12, .align = Top},
                                   {View(CoverPlaceholder{book->title, book->author}).frame(72).with(qvlCoverStyle(72)),
                                    VStack({.gap = 4, .align = Leading},
                                           {Text(book->title).font(Headline),
                                            Text("EPUB").font(Caption).color(QvlColor::inkSecondary),
                                            Text("1.2 MB").font(Caption).color(QvlColor::inkSecondary)}),
                                    Spacer()})
                                .padding(Vertical, 8)}),
               Section("Details", {FormRow("Title", Text(book->title)), FormRow("Author", Text(book->author)),
                                   FormRow("Published", Text(std::to_string(book->year)))}),
               Section("Your Notes", {Field(model.notes.bind(), {.hint = "Notes", .from = 3, .to = 8})})});
}

static View grid(const std::shared_ptr<LibraryModel>& model) {
  const bool wide = wideLayout;
  const std::vector<size_t>& shown = model->shown;
  // A cell's number is a place in shown, not in books(): if a search left the places 3 and 7, cell
  // 1 is books()[7]. The key is the book's id, so a book keeps its key when a search moves it to
  // another cell. The functions hold the model by shared pointer, because the grid may call them
  // after this function has returned.
  const Items cells{shown.size(), [model](size_t i) { return books()[model->shown.peek()[i]].id; },
                    [model](size_t i) {
                      const Book& book = books()[model->shown.peek()[i]];
                      const bool selected = model->selected->contains(book.id);
                      return View(CoverCell{book, selected})
                          .onTap([model, id = book.id] { model->selected = Ids{id}; })
                          .onDoubleTap([model] { model->inspector = true; })
                          .contextMenu(Group({Button(Label("Open Book", "book"), [] {}),
                                              Button(Label("Show Details", "info.circle"),
                                                     [model, id = book.id] {
                                                       // The menu can be opened on a cover that isn't
                                                       // selected, so the entry selects the book first; the
                                                       // inspector would otherwise show another one or
                                                       // none. The double tap above leaves the selection as
                                                       // it is.
                                                       model->selected = Ids{id};
                                                       model->inspector = true;
                                                     }),
                                              Divider(),
                                              Button(
                                                  Label("Delete…", "trash"), [] {}, ButtonRole::destructive)}))
                          .drag(book.id)
                          .action("Open Book", [model] { model->inspector = true; });
                    }};
  // Large text takes precedence over the width of the pane, so titles get room even in a narrow
  // one. In 600 points with gaps of 16, a least width of 104 gives five columns (584; a sixth
  // would need 704), while 200 gives just two.
  const double least = qvlLargeText() ? 200 : wide ? 148 : 104;
  const View page = Scroll(VStack({.gap = 24, .align = Leading},
                                  {SectionHeader{.title = "All Books", .subtitle = core::counted(shown.size(), "book")},
                                   LazyGrid({.least = least, .gap = wide ? 24.0 : 16.0, .row_gap = 32}, cells)})
                               .padding(Horizontal, wide ? QvlSpace::pageWide : QvlSpace::pageCompact)
                               .padding(Vertical, 32)
                               .limit({.max_w = QvlTokens::pageWidth})
                               .fillWidth());
  // The grid is bound to the same set that the taps write, so both ways of selecting end in one
  // place. The opened id isn't used, as the inspector goes by the selection.
  return SelectableGrid(page, model->selected.bind(),
                        {.open = [model](const std::string&) { model->inspector = true; }})
      .background(QvlColor::paper);
}

struct BooksPage {  // evaluated within the pane, whose width counts
  std::shared_ptr<LibraryModel> model;
  View body() const {
    // An empty query matches each book, so with books to show this state comes from a search that
    // found nothing, and the message has a query to quote. The button clears the query, whose
    // reaction refills shown and brings the grid back.
    if (model->shown->empty())
      return EmptyState("magnifyingglass", "No books found", "No title and no author has “" + *model->query + "”.",
                        Button("Show All Books", [m = model] { m->query = ""; }));
    return grid(model);
  }
};

View LibraryScreen::body() const {
  const View tools = Group({Field(model->query.bind(), {.hint = "Search books, authors", .search = true})
                                .limit({.min_w = 140, .max_w = 260}),
                            Menu(Icon("ellipsis"), {Toggle("Details", model->inspector.bind()),
                                                    Button(Label("Import Books…", "plus"), [] {})})
                                .label("More")});
  // The inspector flag is bound here and to the toggle in the menu, and the cells set it too, so
  // the toggle agrees with the pane however it was opened or closed. sidebar() and inspector() run
  // as part of this body, whereas BooksPage is handed over as a view with a body of its own.
  return Split(sidebar(*model), View(BooksPage{model}).title("Books").toolbar(tools), inspector(*model),
               {.inspector_shown = model->inspector.bind()});
}

}  // namespace gallery
