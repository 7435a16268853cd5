/*
 * Lays out the top of the phone pages: cover, heading and actions for a library book, or just the
 * actions for a work. For a book, the shelf button writes through the library's edits; for a work,
 * it writes through the work's RateReadModel. Both fill the same PhoneShelfSheet, so the button
 * itself does not know which kind it serves. The progress action is made once and shared by the
 * sheet and the progress line.
 */
#include "app/ui/book/community.h"
#include "app/ui/book/phone/views.h"
#include "app/ui/book/read_button.h"
#include "app/ui/book/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/social/rate_read.h"
#include "core/model/social/texts.h"

namespace app {
namespace {

// Without the reading_year client the action is empty, and progress() tests for that before it
// draws a button. The percent is taken when the action is built, not when it is pressed.
Action progressUpdate(BookPageModel& page, const model::BookSummary& book) {
  if (!page.library.clients.reading_year) return {};
  return [&library = page.library, subject = subjectOf(book), percent = page.percent()] {
    library.get<ProgressUpdates>().open = std::make_shared<ProgressUpdateModel>(library, subject, percent);
  };
}

View shelfButton(BookPageModel& page, const model::BookSummary& book, const Action& update) {
  const auto select = [&edits = page.library.edits, id = book.id](auto status) { edits.setReadingStatus(id, status); };
  PhoneShelfSheet sheet{page.library, subjectOf(book), {}, page.reading->status, select, update};
  // The options follow the order of the board's columns.
  for (const model::BoardColumn& column : model::reading_columns()) sheet.options.push_back(column.status);
  return PhoneShelfButton{std::move(sheet)};
}

// Shows nothing unless the status is reading. Without a progress line, a full "Update Progress"
// button stands alone if the action exists; with a line, a short "Update" stands beside it, or
// below it at large text sizes.
View progress(BookPageModel& page, const Action& update) {
  if (page.reading->status != model::Shelf::reading) return {};
  const auto button = [&](const View& label) { return Button(label, update).with(qvlPill()); };
  const View line = HeroProgress(page);
  if (!line) return If(update, [&] { return button(Label("Update Progress", "chart.line.uptrend.xyaxis")); });
  const View change = If(update, [&] { return button("Update").label("Update progress").fixed(); });
  return (qvlLargeText() ? VStack({line, change}) : HStack({.gap = 12}, {line, change}))
      .limit({.max_w = phoneActionWidth});
}

// The subject must have a work, since it is dereferenced at once.
View workShelfButton(LibraryModel& library, const PageSubject& subject) {
  RateReadModel& work = library.get<RateRead>().of(*subject.work);
  const auto shelves = model::shelf_options();
  // The sheet's status type allows none, but the options given here are all real shelves, so the
  // dereference relies on being called with one of them.
  const auto select = [&work](std::optional<model::Shelf> shelf) { work.setShelf(*shelf); };
  PhoneShelfSheet sheet{library, subject, {shelves.begin(), shelves.end()}, work.shelf(), select};
  return PhoneShelfButton{std::move(sheet), work.isSaving()};
}

}  // namespace

View PhoneBookHero(BookPageModel& page, const model::BookPage& data) {
  LibraryModel& library = page.library;
  const model::BookSummary& book = data.book;
  const Action update = progressUpdate(page, book);
  // Built ahead of the stack so that its emptiness can be tested: without a rating control, no
  // padding is left behind at the end.
  const View rating = RatingControl(library, book.work_id, book.id);
  return VStack({.gap = 16},
                {HeroCover({.book = book.id, .title = displayTitle(book), .author = firstAuthor(book)}, false)
                     .padding(Bottom, 8),
                 VStack({BookHeading(library, data)}).textAlign(Center),
                 ReadButton{&library, book.id, bool(page.percent()), page.isFinished()},
                 If(library.clients.reading, [&] { return shelfButton(page, book, update); }),
                 BuyButton(library, book.work_id), progress(page, update),
                 If(rating, [&] { return rating.padding(Top, 8); })})
      .fillWidth()
      .padding(Top, 24);
}

// The subject must have a work. The rating is tied to a library book if the covers know one for
// that work, and otherwise goes without a book.
View PhoneWorkActions(LibraryModel& library, const PageSubject& subject) {
  const core::Id& work = *subject.work;
  return VStack(
      {.gap = 16},
      {If(library.clients.social && library.clients.rate_read, [&] { return workShelfButton(library, subject); }),
       BuyButton(library, work),
       RatingControl(library, work, library.covers ? library.covers->bookOf(work) : std::nullopt)});
}

}  // namespace app
