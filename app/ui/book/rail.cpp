/*
 * Builds the horizontal rails of related books, one for the series and one for the first author.
 * Both prepare a header with an action for the full list and pass their books to coverRail,
 * together with a function that captions an entry. An empty view comes back if the book has no
 * series or no author.
 */
#include "app/ui/book/views.h"
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/author_links.h"
#include "app/ui/library/cells.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/catalog/work.h"

namespace app {

using Book = model::BookSummary;

// captionOf is a plain function pointer, so a caption can depend on nothing but the book it is
// given; lambdas passed here must not capture.
static View coverRail(LibraryModel& library, SectionHeader header, const std::vector<Book>& books,
                      const core::Id& current, std::optional<std::string> (*captionOf)(const Book&)) {
  const auto entry = [&](const Book& book) {
    const bool isCurrent = book.id == current;
    // The book whose page is open says so instead of showing its usual caption.
    const auto caption = isCurrent ? "This book" : captionOf(book);
    const auto author = firstAuthor(book);
    const View line = If(caption, [&](const std::string& text) {
      return Text(text)
          .font(Caption, isCurrent ? Weight::semibold : Weight::regular)
          .color(isCurrent ? QvlColor::accent : QvlColor::inkSecondary);
    });
    // The spoken text joins title, author and caption, as in "Title, Author, Book 2", and leaves
    // out what is missing. The current book gets an empty action, since its page is already open.
    const View shown =
        RailBook{.book = book,
                 .lines = line,
                 .spoken = displayTitle(book) + (author ? ", " + *author : "") +
                           (isCurrent ? ", this book"
                            : caption ? ", " + *caption
                                      : ""),
                 .open = isCurrent ? Action() : [&library, id = book.id] { library.navigation.openBook(id); }};
    // The context menu is left off for the current book and on a phone. The id is set on either
    // form, so entries keep their identity.
    return (isCurrent || qvlPhone ? shown : shown.contextMenu(BookMenu(library, {book.id.text()}))).id(book.id.text());
  };
  return VStack({.gap = 16, .align = Leading}, {std::move(header), Rail(24, 0, {ForEach(books, entry)})});
}

View SeriesRail(LibraryModel& library, const model::BookPage& page) {
  if (!page.book.metadata.series) return {};
  const std::string name = page.book.metadata.series->name;
  // The header's action copies the name and the id, because it may run after the page data has
  // been replaced.
  return coverRail(library,
                   {.title = "More in " + name,
                    .viewAll = [&library, name, id = page.series_id] { library.navigation.openSeries(name, id); }},
                   page.series, page.book.id, [](const Book& book) -> std::optional<std::string> {
                     const auto& series = book.metadata.series;
                     // A series entry without an index gets no caption; with index 2 it reads
                     // "Book 2".
                     if (!series || !series->index) return {};
                     return "Book " + core::number_text(*series->index);
                   });
}

// Takes the first author alone, even for a book with several. No current book is named, so entries
// are captioned by their year of publication where one is found.
View AuthorRail(LibraryModel& library, const model::BookPage& page) {
  const auto name = firstAuthor(page.book);
  if (!name) return {};
  // The id is looked up in the page's author links by name and passed on beside that name.
  const Action all = [&library, name, id = authorID(page.author_links, *name)] {
    library.navigation.openAuthor(*name, id);
  };
  return coverRail(library, {.title = "More by " + *name, .viewAll = all}, page.by_author, {},
                   [](const Book& book) { return model::leading_year(book.metadata.published); });
}

}  // namespace app
