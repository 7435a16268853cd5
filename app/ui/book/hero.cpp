/*
 * Puts together the top of a book's page: cover, heading, reading progress and actions. `BookHero`
 * builds the parts and hands them to `PageHero`, which gets `wide` to lay them out. The heading
 * and the cover take plain values, while the menus work on the `BookPageModel` and keep a
 * reference to it, so the model must outlive the view.
 */
#include "app/ui/book/community.h"
#include "app/ui/book/read_button.h"
#include "app/ui/book/views.h"
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/author_links.h"
#include "app/ui/library/hero_target.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"

namespace app {

// Takes the cover by value and overrides its size and width, so the caller's own stays as it was.
// A phone gets 176 whatever `wide` says; elsewhere it is 232 when wide and 168 when not.
View HeroCover(BookCover cover, bool wide) {
  cover.size = interface::CoverSize::cover;
  cover.width = qvlPhone ? 176 : wide ? 232 : 168;
  return View(cover).with(HeroTarget{3});
}

View HeroHeading(LibraryModel& library, const std::optional<std::string>& series, const std::string& title,
                 const std::vector<std::string>& authors, const std::vector<model::AuthorLink>& links) {
  // The series line and the authors take no room when missing; the title is the one part that is
  // always there. Capitals are made for display here, so callers pass the series line as it is
  // written.
  return Group(
      {If(series,
          [](const std::string& line) {
            return Text(core::upper(line)).font(Caption, Weight::semibold).tracking(1).color(QvlColor::accent);
          }),
       Text(title).serif(Display).color(QvlColor::ink).fixed(false, true).heading(), If(!authors.empty(), [&] {
         return AuthorLinks(library.navigation, authors, links).serif(Heading, Weight::regular).fixed(false, true);
       })});
}

View BookHeading(LibraryModel& library, const model::BookPage& data) {
  const model::BookSummary& book = data.book;
  std::string facts;
  // Facts are picked by the text of their label and keep the order of `data.facts`: "Published"
  // with 1887 and "File" with EPUB give "1887  ·  EPUB". If a label is reworded where the facts
  // are made, it must be changed here too, or the fact drops out of the line.
  for (const auto& [label, value] : data.facts)
    if (label == "Published" || label == "File") facts += (facts.empty() ? "" : "  ·  ") + value;
  // The lock appears only when there is a note to explain it, and the note serves as both tooltip
  // and label, since the icon alone does not give the reason.
  const View protection = If(model::protection_note(book), [](std::string_view why) {
    return Icon("lock.fill", IconSize::small).tooltip(std::string(why)).label(std::string(why));
  });
  const auto& series = book.metadata.series;
  return Group({HeroHeading(library, series ? std::optional(model::series_line(*series)) : std::nullopt,
                            displayTitle(book), model::author_names(book.metadata), data.author_links),
                HStack({CommunityRating(library, book.work_id, facts), protection})
                    .font(Subheadline)
                    .color(QvlColor::inkSecondary)
                    .combine()});
}

View HeroProgress(BookPageModel& page) {
  // Past this line `percent()` and `progress` are read without another check, so a book with a
  // percentage must also have a progress. A book that has left the reading shelf shows no line,
  // even if a percentage is still known.
  if (!page.percent() || page.reading->status != model::Shelf::reading) return {};
  return ProgressLine{*page.percent(), model::progress_label(*page.reading->progress)};
}

static View shelfMenu(BookPageModel& page) {
  // Empty for a book on no shelf. The button then invites with a plus, and no entry gets a
  // checkmark, because the test below asks for a status before it compares.
  const std::optional<model::Shelf> status = page.reading->status;
  const std::string title(status ? model::reading_title(status) : "Add to Shelf");
  return Menu(Label(title, status ? "bookmark.fill" : "plus"),
              ForEach(model::reading_columns(),
                      [&](const model::BoardColumn& column) {
                        const std::string name(model::reading_title(column.status));
                        return Button(
                            status && column.status == status ? Label(name, "checkmark") : Text(name),
                            [&page, to = column.status] { page.library.edits.setReadingStatus(page.bookID, to); });
                      }))
      .with(qvlPill())
      .fixed()
      .label("Reading status: " + title)
      .tooltip("Reading status");
}

static View moreMenu(BookPageModel& page, bool linked) {
  const View unlink = Button(Label("Not This Book", "link.badge.plus"), [&page] {
                        page.unlink();
                      }).tooltip("Matched to the wrong catalog record: unlink it and use the file's own details");
  // Reads `page.data` without a check, so the menu can be built only once the book is loaded. The
  // divider after these entries depends on there being any, so the menu never opens with a bare
  // line.
  const View community = CommunityMenuItems(page.library, page.data->book.work_id, displayTitle(page.data->book));
  return Menu(Icon("ellipsis"),
              {community, If(community, Divider),
               Button(Label("Edit Details…", "pencil"), [&page] { page.library.editing.editDetails(page.bookID); }),
               Button(Label("Show in Library", "books.vertical"),
                      [&page] { page.library.navigation.revealBook(core::Id(page.bookID)); }),
               If(linked, [&] { return Group({Divider(), unlink}); })})
      .label("More actions")
      .with(qvlPill())
      .fixed();
}

View BookHero(BookPageModel& page, const model::BookPage& data, bool wide) {
  LibraryModel& library = page.library;
  const model::BookSummary& book = data.book;
  // Built once and then used twice, as the test and as the content, so the row and its spacing go
  // away together when there is no progress.
  const View progress = HeroProgress(page);
  // The first group is about reading and shelves. The shelf menu is left out without a reading
  // client, which its changes concern.
  const View first = Group({ReadButton{&library, book.id, bool(page.percent()), page.isFinished()},
                            If(library.clients.reading, [&] { return shelfMenu(page); }),
                            WorkShelvesButton(library, subjectOf(book))});
  // A book without `sources` counts as not linked, and its menu then has no entry to undo a match.
  const View second = Group({BuyButton(library, book.work_id), RatingControl(library, book.work_id, book.id),
                             SendMenu(library, book.id), moreMenu(page, data.sources && data.sources->linked)});
  return PageHero(wide, HeroCover({.book = book.id, .title = displayTitle(book), .author = firstAuthor(book)}, wide),
                  {BookHeading(library, data), If(progress, [&] { return progress.limit({.max_w = 320}); }),
                   HeroActions(wide, first, second).padding(Top, 8)});
}

}  // namespace app
