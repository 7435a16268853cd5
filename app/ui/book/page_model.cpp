/*
 * Holds the state of one book's page and carries out the changes made on it. load() runs a request
 * whose answer goes to take(), which starts the highlight preview, reads the reading status and
 * publishes the page through properties. Changes are posted with a weak pointer to the model, and
 * success leads to a reload of the library rather than an edit of the data held here. A change of
 * the link also keeps isLinking raised until the next page answer arrives.
 */
#include "app/ui/book/page_model.h"

#include <algorithm>

#include "app/ui/library/posts.h"
#include "app/ui/reader/place.h"
#include "app/ui/reading/reads_model.h"
#include "core/interface/book_page.h"
#include "core/interface/highlights.h"
#include "core/interface/reading.h"
#include "core/model/undo.h"

namespace app {

using interface::BookPageClient;

BookPageModel::BookPageModel(LibraryModel& owner, core::Id book)
    : library(owner),
      bookID(std::move(book)),
      page_([this] { return library.clients.book_page->bookPage(bookID, library.clients.social); },
            [this](core::Result<model::BookPage> page) { take(std::move(page)); }),
      highlights_(
          [this] { return library.clients.highlights->highlights({.book_id = bookID, .limit = highlightPreview}); },
          [this](const core::Result<std::vector<model::Highlight>>& first) {
            // A failed request empties the preview instead of showing an error.
            highlights = first ? *first : std::vector<model::Highlight>();
          }) {}

// Clamps first and then cuts off the fraction: 42.9 gives 42 and 120 gives 100. Without progress
// there is no value, which differs from 0.
std::optional<int> BookPageModel::percent() const {
  return reading->progress.transform([](const auto& now) { return int(std::clamp(now.percent, 0.0, 100.0)); });
}

bool BookPageModel::isFinished() const { return app::isFinished(*reading); }

void BookPageModel::take(core::Result<model::BookPage> page) {
  // The first answer after a successful link change ends the linking state, even if that answer is
  // an error; otherwise the link buttons would stay locked.
  if (std::exchange(is_link_changed_, false)) isLinking = false;
  if (!page) {
    error = page.error();
    // Deleted on another device. Closing may end this model.
    if (page.error().category == core::ErrorCategory::not_found && data.peek())
      library.navigation.closePagesOf({bookID});
    return;
  }
  if (page->highlight_count && library.clients.highlights) highlights_.run();
  // If the reading request fails, the earlier status is kept and the page is still published.
  if (library.clients.reading)
    if (const auto now = library.clients.reading->bookReading(bookID)) reading = *now;
  data = std::move(*page);
  error = std::nullopt;
}

void BookPageModel::resetToCatalog(const std::string& field) {
  changeField(library.clients.book_page->resetFieldToCatalog(bookID, field));
}

void BookPageModel::useFileValue(const std::string& field) {
  changeField(library.clients.book_page->useFileValue(bookID, field));
}

// What is changed here arrives though the page closes.
void BookPageModel::changeField(core::Call<model::BookSummary> change) {
  // Runs with the answer to the post. The page's own data is not touched, since the reload brings
  // the new values.
  const auto changed = [](BookPageModel* page, const core::Result<model::BookSummary>& book) {
    book ? page->library.reload() : page->linkError.set(book.error());
  };
  library.get<Posts>().run(weak_from_this(), std::move(change), changed);
}

void BookPageModel::confirmSuggestion() { link(&BookPageClient::confirmLinkSuggestion); }
void BookPageModel::rejectSuggestion() { link(&BookPageClient::rejectLinkSuggestion); }
void BookPageModel::unlink() { link(&BookPageClient::unlinkBook); }

// The three link changes differ in the client method passed in. A second one is refused while
// isLinking is set, and the book's note is saved before the change is posted.
void BookPageModel::link(core::Call<void> (BookPageClient::*change)(core::Id)) {
  if (isLinking.peek()) return;
  isLinking = true;
  library.get<AllReads>().saveNoteOf(bookID);
  library.get<Posts>().run(weak_from_this(), (library.clients.book_page->*change)(bookID),
                           [](BookPageModel* page, const core::Result<void>& done) { page->linked(done); });
}

void BookPageModel::linked(const core::Result<void>& done) {
  if (!done) {
    // A failure unlocks the buttons at once, because no new page is awaited. A cancelled request
    // ends here without a message.
    isLinking = false;
    if (done.error().is_cancelled()) return;
    linkError = done.error();  // stands among the details, far from most buttons
    return library.toasts.failure(model::optimistic_failure("change the match", done.error()));
  }
  linkError = std::nullopt;
  // Must be set before the reload, so that the next answer finds it. Until then isLinking stays
  // true and the old link cannot be changed twice.
  is_link_changed_ = true;
  page_.changing()();  // an answer that is on its way has the old link
  library.reload();
}

}  // namespace app
