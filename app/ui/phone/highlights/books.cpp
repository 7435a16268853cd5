// The books that have highlights: a rail of the first, and the screen of all.
#include <ranges>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/phone/highlights/parts.h"
#include "app/ui/phone/rows.h"

namespace app {
namespace {

using Book = model::HighlightBookStats;

// Makes a label open the highlights of its book. Highlights without a book id have no scope of
// their own and lead to the one for all unmatched ones. The scope is worked out now and copied, so
// the action doesn't depend on the book reference later.
View opening(const HighlightsModel& model, const Book& book, const View& label) {
  const HighlightScope scope = book.book_id ? HighlightScope{HighlightScope::book, book.book_id->text()}
                                            : HighlightScope{HighlightScope::unmatched};
  return Button(label, [phone = model.library.navigation.phone, scope] { phone->push(route::Highlights{scope}); })
      .buttonLook(PlainButton);
}

View cover(const Book& book, double width, bool showsTitle) {
  // Only the first author goes on the cover, and front() may not be called on an empty list, hence
  // the test before it.
  return View(BookCover{.book = book.book_id,
                        .title = book.title,
                        .author = book.authors.empty() ? std::nullopt : std::optional(book.authors.front()),
                        .width = width,
                        .showsTitle = showsTitle})
      .frame(width)
      .silent();
}

// Cover, title and frame share the width of 84, so a long title can't widen the tile; it is held
// to one line.
View HighlightBookTile(const Book& book) {
  constexpr double width = 84;
  const View badge = Text(std::to_string(book.count))
                         .font(Caption2, Weight::bold)
                         .equalDigits()
                         .fixed()
                         .padding(Horizontal, 6)
                         .padding(Vertical, 2)
                         .background(QvlColor::paper, QvlShape::capsule)
                         .border(QvlColor::rule, 0.5, QvlShape::capsule)
                         .offset(6, -6);
  // The badge is pushed 6 up and 6 outwards from the cover's corner. The top padding of 8 leaves
  // room for that overhang, so change the two together.
  return VStack({.gap = 6, .align = Leading},
                {cover(book, width, true).overlay(badge, Align(Top | Trailing)), Text(book.title).font(Caption)})
      .lines(1)
      .color(QvlColor::ink)
      .frame(width)
      .padding(Top, 8);
}

View row(const Book& book) {
  // An unlinked entry says so in place of its authors. A linked one without authors gives an empty
  // string, and then the second line is left out altogether.
  const std::string by = book.book_id ? core::joined(book.authors) : "Not linked to a book";
  const View names =
      VStack({.gap = 2, .align = Leading}, {Text(book.title).font(Body, Weight::medium).color(QvlColor::ink).lines(2),
                                            If(!by.empty(), [&] { return Text(by).font(Caption).lines(1); })});
  return HStack({.gap = 12}, {cover(book, 40, false), names.fillWidth(Leading),
                              Text(std::to_string(book.count)).font(Callout).equalDigits().fixed(), LibraryChevron()})
      .color(QvlColor::inkSecondary)
      .padding(Vertical, 8)
      .with(qvlRule());
}

struct PhoneHighlightBooksContent {
  const HighlightsModel& model;

  View body() const {
    // The rows are made lazily, after body() has returned, so both callbacks hold a shared copy of
    // the books. A new summary can't shift the indexes under them.
    const auto books = std::make_shared<const std::vector<Book>>(model.summary->books);
    return LazyList(0,
                    {books->size(), [books](std::size_t i) { return list_id((*books)[i]); },
                     [books, &model = model](std::size_t i) { return opening(model, (*books)[i], row((*books)[i])); }});
  }
};

}  // namespace

// Returns an empty View when no book has highlights, which the home screen takes as the sign to
// leave out the whole section with its heading.
View HighlightBookRail(HighlightsModel& model) {
  const std::vector<Book>& books = model.summary->books;
  if (books.empty()) return {};
  const auto tile = [&](const Book& book) {
    // The spoken label joins title and number, such as "Emma, 3 highlights", because the bare
    // number on the badge wouldn't say what it counts.
    return opening(model, book, HighlightBookTile(book))
        .label(book.title + ", " + counted(book.count, "highlight"))
        .id(list_id(book));
  };
  // At most 12 books are shown, in the order of the summary; with fewer, take() simply ends early.
  // The margin lies inside the rail, so the tiles can scroll to the screen's edge.
  return HighlightRail(0, {HStack({.gap = 12, .align = Top}, {ForEach(books | std::views::take(12), tile)})
                               .padding(Horizontal, QvlSpace::pageCompact)});
}

View PhoneHighlightBooks(LibraryModel& library) {
  return Scroll(View(PhoneHighlightBooksContent{library.get<HighlightsModel>()})
                    .padding(Horizontal, QvlSpace::pageCompact)
                    .padding(Bottom, 32))
      .title("Books with Highlights");
}

}  // namespace app
