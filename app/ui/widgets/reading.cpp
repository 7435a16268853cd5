/*
 * Shows the books in progress, arranged by size: small has the first book, large a list, and
 * medium one wide book or several columns. CurrentlyReadingView deals with a missing and an empty
 * list before it makes Layouts, whose small and single arrangements count on a first book. Where
 * one book fills the widget the whole of it is a link; in columns and rows each book has its own.
 */
#include "app/ui/widgets/views.h"

namespace widgets {
namespace {

using namespace WidgetPalette;
using Book = model::WidgetBook;

View header() { return WidgetHeader("Currently Reading", "book"); }

View nothingInProgress() {
  return VStack({.gap = 4, .align = Leading},
                {header(), Spacer(8), Text("No book in progress").font(Subheadline, Weight::medium),
                 Text("Start one in Quarrendel.").font(Caption).color(inkSecondary)})
      .fill(Leading);
}

// The arrangements of one book or more.
struct Layouts {
  // Only references are held to the entry and the stage, so a Layouts must not outlive them. books
  // and hidden are worked out from these two and so must be declared after them. entry.books has
  // to be present, as it is dereferenced here.
  const ReadingEntry& entry;
  const Stage& stage;
  const std::vector<Book>& books = *entry.books;
  const bool hidden = stage.isLocked && hides_books(entry.privacy);

  View cover(const Book& book, double width) const {
    // A book without a cover name, or whose picture is not decoded yet, comes out as null, and
    // WidgetCover then falls back on a letter of the title.
    const auto found = entry.covers.find(book.cover.value_or(""));
    return WidgetCover(found == entry.covers.end() ? nullptr : found->second, book.title, width, hidden);
  }
  View title(const Book& book, TextStyle style, int lines) const {
    return Text(book.title).font(style, Weight::semibold).lines(lines).redacted(hidden);
  }
  View authors(const Book& book) const {
    if (book.authors.empty()) return {};
    return Text(book.authors).font(Caption).color(inkSecondary).lines(1).redacted(hidden);
  }
  View progress(const Book& book, TextStyle style) const {
    // 45 percent gives the bar 0.45. While hidden it gets 0 and shows only its track, since
    // redacting the words alone would leave the progress to be read from the bar.
    return VStack({.gap = 3, .align = Leading},
                  {If(book.percent, [&](int percent) { return WidgetProgressBar(hidden ? 0 : percent / 100.0); }),
                   If(book.progress, [&](const std::string& words) {
                     return Text(words).font(style).equalDigits().color(inkSecondary).lines(1).redacted(hidden);
                   })});
  }
  View link(const Book& book, View content) const {
    return WidgetLink(stage, book.link, spokenAs(book.accessibility_label, hidden, content));
  }
  View whole(const Book& book, View content) const {
    // The background is inside the link, so the margin answers a tap too.
    return link(book, widgetBackground(stage, content.fill(Leading)));
  }

  View small() const {
    const Book& book = books.front();
    // A count of 0 from entry.more(1) leaves the badge out.
    const View badge = If(entry.more(1), [&] {
      return Text("+" + std::to_string(entry.more(1))).font(Caption2, Weight::semibold).color(inkSecondary);
    });
    return whole(
        book, VStack({.gap = 6, .align = Leading}, {HStack({.align = Top}, {cover(book, 44), Spacer(4), badge}),
                                                    Spacer(), title(book, Subheadline, 2), progress(book, Caption2)}));
  }

  View single() const {
    const Book& book = books.front();
    return whole(book, HStack({.gap = 14}, {cover(book, 84), VStack({.gap = 4, .align = Leading},
                                                                    {header(), Spacer(), title(book, Headline, 2),
                                                                     authors(book), progress(book, Caption)})}));
  }

  View columns() const {
    Views thirds;
    // Goes over all the slots, not just the books: with two books the slots from index 2 on get a
    // clear filler, so that the columns keep their width instead of spreading over the free room.
    for (std::size_t i = 0; i < mostBooks; ++i) {
      if (i >= books.size()) {
        thirds.push_back(Filled(rectangle(), Clear).frame(Ideal, 1));
        continue;
      }
      const Book& book = books[i];
      thirds.push_back(link(book, VStack({.gap = 5, .align = Leading},
                                         {cover(book, 58), title(book, Caption, 1), progress(book, Caption2)})
                                      .fillWidth(Leading)));
    }
    // Here the background is outside the links, since the margin belongs to no single book.
    return widgetBackground(stage, HStack({.gap = 12, .align = Top}, thirds).fill());
  }

  View rows() const {
    Views lines{header()};
    // first() may not be asked for more than the span holds, hence the min.
    for (const Book& book : std::span(books).first(std::min(mostBooks, books.size())))
      lines.push_back(link(
          book, HStack({.gap = 12},
                       {cover(book, 50), VStack({.gap = 3, .align = Leading},
                                                {title(book, Subheadline, 2), authors(book), progress(book, Caption)})})
                    .fillWidth(Leading)));
    lines.push_back(Spacer());
    // The count stands below the spacer, at the foot of the widget, and is left out when it is 0.
    if (const std::size_t more = entry.more(mostBooks))
      lines.push_back(Text(std::to_string(more) + " more in progress").font(Caption).color(inkSecondary));
    return widgetBackground(stage, VStack({.gap = 12, .align = Leading}, lines).fill(TopLeading));
  }
};

}  // namespace

View CurrentlyReadingView(const ReadingEntry& entry, const Stage& stage) {
  if (!entry.books) return widgetBackground(stage, WidgetSignedOut("book"));
  if (entry.books->empty()) return widgetBackground(stage, nothingInProgress());
  const Layouts layouts{entry, stage};
  if (stage.family == WidgetFamily::small) return layouts.small();
  if (stage.family == WidgetFamily::large) return layouts.rows();
  return entry.books->size() == 1 ? layouts.single() : layouts.columns();
}

}  // namespace widgets
