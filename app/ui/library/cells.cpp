/*
 * Builds the pieces that lists of books and the sidebar are put together from: cells, rows,
 * badges, group headers, section heads, and the menus and keys that act on books. The views take
 * their texts and covers from a book's summary and keep little state of their own, namely whether
 * the pointer is over them or a section is open. What changes the library goes through its
 * `edits`, and what leads elsewhere through its `navigation`. Those actions hold the library by
 * reference, so it has to outlive the views and handlers made here.
 */
#include "app/ui/library/cells.h"

#include <algorithm>

#include "app/ui/design/covers.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/model.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"
#include "view/theme.h"

namespace app {

View GoToAuthors(LibraryModel& library, const model::BookSummary& book) {
  return GoToAuthors(library, model::author_names(book.metadata));
}

View GoToAuthors(LibraryModel& library, const std::vector<std::string>& authors, std::size_t most) {
  std::vector<std::string> names;
  // Repeated names take no place: with `most` at 3, the authors A, A, B, C, D give A, B, C in that
  // order. The search through `names` stays short, as it never holds more than `most`.
  for (const std::string& author : authors)
    if (names.size() < most && !std::ranges::count(names, author)) names.push_back(author);
  return ForEach(names, [&](const std::string& name) {
    return Button(Label("Go to " + name, "person"), [&library, name] { library.navigation.openAuthor(name, {}); });
  });
}

View ReadingStatusMenu(LibraryModel& library, const View& label, const core::Id& book) {
  const auto now = library.clients.reading->bookReading(book);
  // A book without a reading record is treated as one whose status is empty.
  const auto status = now ? now->status : std::nullopt;
  return Menu(label, {ForEach(model::reading_columns(), [&](const model::BoardColumn& column) {
                const std::string title(model::reading_title(column.status));
                // The toggle's new value is ignored, so choosing the status that is already ticked
                // sets it again and doesn't clear it.
                const auto choose = [&library, book, to = column.status](bool) {
                  library.edits.setReadingStatus(book, to);
                };
                // The tick is worked out when the menu is built and stays so until it is built
                // again.
                return Toggle(title, {[on = column.status == status] { return on; }, choose});
              })});
}

View ShareBookButton(const model::BookSummary& book) {
  const auto author = firstAuthor(book);
  // The text is put together now and handed out when sharing asks for it. Without an author it is
  // the title alone, with no " by ".
  return ShareButton(
      Label("Share", "square.and.arrow.up"),
      [text = displayTitle(book) + (author ? " by " + *author : "")] { return std::vector{Drag{.text = text}}; });
}

std::function<bool(const KeyPress&)> deleteKey(LibraryModel& library) {
  return [&library](const KeyPress& key) {
    // Delete together with a modifier is left alone, like the other keys: `false` says that it
    // wasn't handled.
    if (key.key != "Delete" || key.modifiers) return false;
    Edits::Books books;
    for (const std::string& id : library.browse.selectedBooks.peek()) books.push_back(core::Id::parse(id));
    const SidebarItem& place = library.navigation.selection.peek();
    // Within a collection the books are taken out of that collection and not deleted. Everywhere
    // else, and when nothing is selected, the request goes to `requestDelete`.
    if (place.kind == SidebarItem::collection && !books.empty())
      library.edits.setCollection(place.name, books, false);  // who tidies a shelf keeps the books
    else
      library.edits.requestDelete(books);
    return true;
  };
}

struct SidebarIcon {
  View icon;
  View body() const {
    // The frame is as wide as the icon of NewRowButton, 18 times the growth of the letters, so the
    // titles beside them begin at the same place.
    const Color mark = sidebarMark;
    return icon.color(mark).frame(18 * letterGrowth()).silent();  // as in the rows above it
  }
};

View SidebarLabel(const View& icon, const View& title, std::size_t count) {
  // A count of zero shows no number, which is also what callers get who leave it out.
  return HStack({SidebarIcon{icon}, title.fillWidth(Leading), If(count > 0, [&] {
                   return Text(std::to_string(count))
                       .font(Subheadline, Weight::regular)
                       .color(QvlColor::inkSecondary)
                       .equalDigits();
                 })});
}

View NewRowButton(const std::string& title, Action press) {
  // Both the icon's frame and the least height of the row follow from this: at a growth of 1, 18
  // and 28.
  const double icon = 18 * letterGrowth();  // as in the rows above it
  return Button(HStack({Icon("plus").frame(icon, icon).silent(), Text(title).lines(qvlLargeText() ? 2 : 1)}),
                std::move(press))
      .buttonLook(PlainButton)
      .color(QvlColor::inkSecondary)
      .padding(Horizontal, 10)
      .limit({.min_h = icon + 10});
}

View SidebarSection::body() const {
  // Flips first and stores the new value after it. At the next start whatever isn't "closed"
  // counts as open, so a section that was never touched begins open. Two sections with the same
  // `key` would overwrite each other's choice.
  const auto toggle = [this] {
    open = !open;
    kept.set(key, open ? "open" : "closed");
  };
  const View head =
      HStack({Text(title), Spacer(), Icon(open ? "chevron.down" : "chevron.right", IconSize::small).silent()});
  // A closed section gets an empty view in place of its rows.
  return Section(Button(head, toggle).buttonLook(PlainButton).value(open ? "expanded" : "collapsed"),
                 {open ? rows : View()});
}

View BookBadges(const model::BookSummary& book) {
  const auto note = model::protection_note(book);
  const bool pending = book.status == "pending", failed = book.status == "failed";
  // With nothing to tell there is no row at all, rather than an empty one. A new badge needs its
  // condition here too, or it won't show on a book that has no other.
  if (!note && !book.has_pending && !pending && !failed) return {};
  const auto warning = [] {
    const std::string why = "This file couldn't be read. Delete the book, then add another copy of the file.";
    return Icon("exclamationmark.triangle", IconSize::small).tooltip(why).label(why);
  };
  return HStack({.gap = 4}, {If(failed, warning),
                             If(note,
                                [](std::string_view text) {
                                  // The note comes as a view of characters, so an owning copy is
                                  // made for the tooltip and the spoken label.
                                  const std::string why(text);
                                  return Icon("lock.fill", IconSize::small).tooltip(why).label(why);
                                }),
                             If(book.has_pending,
                                [] { return Icon("icloud.and.arrow.up", IconSize::small).label("Not yet synced"); }),
                             If(pending, [] { return Spinner().controlSize(ControlSize::mini).label("Processing"); })})
      .color(QvlColor::inkSecondary);
}

// A long word in large letters is made smaller rather than broken.
static View titleOf(const model::BookSummary& book) {
  const std::string title = displayTitle(book);
  std::size_t longest = 0, word = 0;
  // Finds the longest run without a space: "The Metamorphosis" gives 3, then 13, and is shrunk in
  // large letters because 13 > 9. It counts bytes, so in UTF-8 an accented letter counts for more
  // than one.
  for (const char letter : title) longest = std::max(longest, word = letter == ' ' ? 0 : word + 1);
  const View text = Text(title).serif(Heading).color(QvlColor::ink).lines(2);
  return qvlLargeText() && longest > 9 ? text.shrink(0.8) : text;
}

View BookGridCell::body() const {
  // The cell has no width of its own, so the cover is made once the space is measured, and is
  // given that width.
  const View cover = Geometry([this](Size size) -> View {
    // Either the book or the work is named, not both: with a `work` the book's id is withheld.
    return View(BookCover{.book = work ? std::nullopt : std::optional(book.id),
                          .work = work,
                          .title = displayTitle(book),
                          .author = firstAuthor(book),
                          .width = size.w,
                          .lifted = hovering,
                          .liftMoves = false})
        .silent();
  });
  // The border is there for an unselected book as well, only clear, so selecting changes its
  // colour and not its size. `qvlLift` follows it and so takes in cover and border together, while
  // the cover itself is told not to move.
  return VStack({.gap = 8, .align = Leading},
                {cover.aspect(QvlTokens::coverAspect)
                     .border(selected ? QvlColor::accent : Clear, 2.5, rounded(8), 4)
                     .with(qvlLift(hovering))
                     .padding(Bottom, 4),
                 titleOf(book),
                 If(!book.metadata.authors.empty(),
                    [&] { return Text(authorLine(book)).font(Caption).color(QvlColor::inkSecondary).lines(1); }),
                 BookBadges(book)})
      .onHover(hovering.bind())
      .combine()
      .selected(selected);
}

View BookRow(const model::BookSummary& book) {
  const std::string title = displayTitle(book);
  // The title is left off the cover, as it stands beside it.
  const View cover =
      BookCover{.book = book.id, .title = title, .author = firstAuthor(book), .width = 36, .showsTitle = false};
  const View lines = VStack({.gap = 2, .align = Leading},
                            {Text(title).font(Headline).color(QvlColor::ink),
                             If(!book.metadata.authors.empty(),
                                [&] { return Text(authorLine(book)).font(Subheadline).color(QvlColor::inkSecondary); }),
                             If(book.metadata.series, [](const auto& series) {
                               return Text(series.name).font(Caption).color(QvlColor::inkSecondary);
                             })});
  // The cover is silent and the rest combined, so that the row is read as one element and the
  // title isn't heard twice.
  return HStack({.gap = 12}, {cover.frame(36).silent(), lines.fillWidth(Leading), BookBadges(book)}).combine();
}

View RailBook::body() const {
  const double wide = width * letterGrowth(1.15);  // room for a long word in large letters
  const View cover = View(BookCover{.book = book.id,
                                    .title = displayTitle(book),
                                    .author = firstAuthor(book),
                                    .width = wide,
                                    .lifted = hovering})
                         .silent();
  const View label = VStack({.gap = 8, .align = Leading}, {cover.padding(Bottom, 4), titleOf(book), lines})
                         .frame(wide, Ideal, Leading);
  // Without an action this is plain content and no button. Hovering is bound to the button alone,
  // so a book that can't be opened doesn't lift under the pointer. In both cases `spoken` is the
  // label, and callers have to fill it.
  if (!open) return label.combine().label(spoken);
  return Button(label, open).buttonLook(PlainButton).onHover(hovering.bind()).label(spoken).hint("Opens the book");
}

View Rail(double gap, double side, Views books) {
  // `side` is padding of the row within the scrolling area, not around it, so the books can pass
  // through the margin while they scroll.
  const View row = HStack({.gap = gap, .align = Top}, std::move(books)).padding(Vertical, 12).padding(Horizontal, side);
  // Where nothing scrolls, the row may be narrower than its books, and what doesn't fit is cut
  // off.
  if (qvlStatic) return row.limit({.min_w = 0, .max_w = Unbounded, .align = Leading}).clip();
  return Scroll(Axis::horizontal, row, {.bars = false, .edgeButtons = true});
}

View GroupHeader::body() const {
  // One chevron serves both states: it points right when collapsed and is turned by 90 degrees, to
  // point down, when open.
  const View arrow = Icon("chevron.right", IconSize::small)
                         .font(Caption)
                         .color(QvlColor::inkSecondary)
                         .rotation(collapsed ? 0 : 90)
                         .animate(QvlMotion::pick(QvlMotion::standard), collapsed);
  const View name = Text(title).serif(Title).color(QvlColor::ink).lines(qvlPhone ? 3 : 1);
  const View line = HStack(
      {.gap = 8, .align = Baseline},
      {toggle ? arrow : View(), name, Text(count).font(Subheadline).color(QvlColor::inkSecondary).fixed(), Spacer()});
  // Made in either case but used below only if there is a `toggle`; without one the bare line
  // becomes the heading.
  const View button = Button(line, toggle)
                          .buttonLook(PlainButton)
                          .heading()
                          .label(title + ", " + count)
                          .value(collapsed ? "Collapsed" : "Expanded")
                          .hint(collapsed ? "Shows the books" : "Hides the books");
  // Stands beside the button and not in it, so that a click on the link doesn't also fold the
  // group.
  const View link = If(openSeries, [&] {
    return Button(HStack({.gap = 2}, {"Series", Icon("chevron.right", IconSize::small)})
                      .font(Subheadline, Weight::medium)
                      .color(QvlColor::accent),
                  openSeries)
        .buttonLook(PlainButton)
        .label("Open the series " + title);
  });
  return HStack({.align = Baseline}, {toggle ? button : line.combine().heading(), link})
      .padding(Bottom, 8)
      .with(qvlRule());
}

}  // namespace app
