/*
 * Sends changes of books and shelves to the clients and brings the window's state into line once
 * the answer is there. A deletion of books enters at requestDelete, which either runs it or parks
 * the list in pendingDeletion until confirmDelete takes it up; both ways end in deleteBooks. Where
 * an undo client exists, deletions, removals from a collection and reading statuses go through it,
 * and its toast carries a restore step that reloads. After a failure the lists and the selection
 * stay as they were, since local changes are made on the success path.
 */
#include "app/ui/library/edits.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/model.h"
#include "app/ui/library/phone_navigator.h"
#include "core/interface/reading.h"

namespace app {

// Two keys delete a whole library, and a few seconds to undo that are soon over.
static bool asksToDelete(const LibraryModel& library, std::size_t count) { return !library.clients.undo || count > 20; }

// Sorting brings equal ids together so that unique can drop them, and the threshold then counts
// distinct books: with undo, 21 ids of which two are equal make 20 and are deleted without a
// question.
void Edits::requestDelete(Books books) {
  std::ranges::sort(books);
  books.erase(std::ranges::unique(books).begin(), books.end());
  if (asksToDelete(library_, books.size()))
    pendingDeletion = std::move(books);
  else
    deleteBooks(std::move(books));
}

// Takes the same decision as requestDelete, so the ellipsis announces a question: with undo, 20
// gives none and 21 does. The count must be free of duplicates for the two to agree.
std::string Edits::deleteLabel(std::size_t count) const {
  return (count == 1 ? "Delete from Library" : "Delete " + std::to_string(count) + " Books from Library") +
         (asksToDelete(library_, count) ? "…" : "");
}

std::string Edits::deletionTitle() const {
  // The size test also guards front(), which needs a list that isn't empty. If the core doesn't
  // find the book, the title falls through to “Delete 1 Book?”.
  if (pendingDeletion->size() == 1)
    if (const auto book = library_.clients.core->book(pendingDeletion->front()))
      return "Delete “" + displayTitle(*book) + "”?";
  return "Delete " + std::to_string(pendingDeletion->size()) + (pendingDeletion->size() == 1 ? " Book?" : " Books?");
}

void Edits::confirmDelete() {
  // The list is copied out before the property is emptied. A second yes then finds an empty list,
  // and deleteBooks returns at once.
  Books books = pendingDeletion.peek();
  pendingDeletion = Books();
  deleteBooks(std::move(books));
}

void Edits::deleteBooks(Books books) {
  if (books.empty()) return;
  // Holds its own copy of the ids, since it runs when the answer comes and deleteBooks may have
  // returned by then.
  const auto deleted = [this, books] {
    library_.editing.drop(books);
    library_.navigation.closePagesOf(books);
    Ids selected = library_.browse.selectedBooks.peek();
    for (const core::Id& book : books) selected.erase(book.text());
    library_.browse.selectedBooks = selected;
    library_.reload();
  };
  if (!library_.clients.undo)
    return job_.run(library_.clients.core->deleteBooks(books), [=, this](const core::Result<std::uint32_t>& done) {
      if (!done) return library_.account.presentError(done.error());
      deleted();
    });
  job_.run(library_.clients.undo->deleteBooksUndoable(books, library_.toasts.isAssistive()),
           [=, this](const core::Result<model::UndoToast>& toast) {
             if (!toast) return library_.account.presentError(toast.error());
             // Read before deleted() below, which drops the editing of these books. A form with
             // unsaved changes for one of them is kept in the restore closure; otherwise typed is
             // null and undo just reloads.
             const auto edited = library_.editing.editor.peek();
             const bool isGone = edited && edited->isDirty() && std::ranges::count(books, edited->book.peek().id);
             const auto restore = [this, typed = isGone ? edited : nullptr](const auto&) {
               library_.reload();
               if (typed)
                 library_.editing.leave([this, typed](bool mayLeave) {
                   if (!mayLeave) return;
                   library_.editing.editor = typed;  // stored as that of any book that was left
                   library_.editing.follow();
                 });
             };
             // While it becomes final, the book is there again, and lists that are read then have it.
             library_.toasts.show(*toast, {.restore = restore, .committed = [this] { library_.reload(); }});
             deleted();
           });
}

void Edits::setCollection(const std::string& collection, const Books& books, bool present) {
  const auto changed = [this] {
    library_.reload(LibraryModel::bookList | LibraryModel::facets | LibraryModel::pending);
  };
  // Adding goes straight to the core, without a toast; a removal does so too when there is no undo
  // client.
  if (present || !library_.clients.undo)
    return job_.run(library_.clients.core->setCollection(books, collection, present),
                    [=, this](const core::Result<void>& done) {
                      if (!done) return library_.account.presentError(done.error());
                      changed();
                    });
  job_.run(library_.clients.undo->removeFromCollectionUndoable(books, collection, library_.toasts.isAssistive()),
           [=, this](const core::Result<model::UndoToast>& toast) {
             if (!toast) return library_.account.presentError(toast.error());
             library_.toasts.show(*toast, {.restore = [this](const auto&) { library_.reload(); }});
             changed();
           });
}

void Edits::addTag(const std::string& tag, const core::Id& id) {
  job_.run(library_.clients.core->setTag({id}, tag, true), [this](const core::Result<void>& done) {
    if (!done) return library_.account.presentError(done.error());
    library_.reload(LibraryModel::bookList | LibraryModel::facets | LibraryModel::pending);
  });
}

void Edits::setGenreHidden(const std::string& genre, bool hidden, const core::Id& book) {
  job_.run(library_.clients.core->setGenreHidden(book, genre, hidden),
           [this](const core::Result<model::BookSummary>& done) {
             if (!done) return library_.account.presentError(done.error());
             library_.reload(LibraryModel::bookList | LibraryModel::facets | LibraryModel::pending);
           });
}

void Edits::setReadingStatus(const core::Id& book, std::optional<model::Shelf> status, Action ended) {
  // Generic because the two clients answer with different result types. It calls ended before it
  // looks at the result, so a failure reaches the caller too, and tests it first because it is
  // empty by default.
  const auto answered = [this, ended = std::move(ended)](const auto& done) {
    if (ended) ended();
    if (!done) return library_.toasts.failure(model::optimistic_failure("change the reading status", done.error()));
    library_.reload(LibraryModel::bookList | LibraryModel::pending);
  };
  if (!library_.clients.undo) return job_.run(library_.clients.reading->setReadingStatus(book, status), answered);
  job_.run(library_.clients.undo->setReadingStatusUndoable(book, status, library_.toasts.isAssistive()),
           [=, this](const core::Result<std::optional<model::UndoToast>>& toast) {
             // Two tests: whether the call succeeded, and whether it brought a toast. A success
             // without one still reaches answered and reloads.
             if (toast && *toast)
               library_.toasts.show(**toast, {.restore = [this](const auto&) { library_.reload(); }});
             answered(toast);
           });
}

void Edits::createShelf(const std::string& name, const std::string& query,
                        std::function<void(std::optional<core::CoreError>)> ended) {
  job_.run(library_.clients.core->createShelf(name, query, library_.browse.sort.peek()),
           [this, ended = std::move(ended)](const core::Result<model::SmartShelf>& shelf) {
             // On failure the query stays as typed and no shelf is added. ended is called without
             // a test for empty, so the caller must pass a function.
             if (!shelf) return ended(shelf.error());
             // The shelf joins the local list before goTo selects it, so it is listed without
             // waiting for the reload below.
             library_.browse.shelves.edit([&](auto& shelves) { shelves.push_back(*shelf); });
             library_.browse.query = "";  // the shelf's own says it all
             library_.navigation.goTo({SidebarItem::shelf, shelf->id.text()});
             library_.reload(LibraryModel::shelfList);
             ended({});
           });
}

void Edits::deleteShelf(const core::Id& shelf) {
  const auto deleted = [this, shelf] {
    const SidebarItem item{SidebarItem::shelf, shelf.text()};
    // The selection falls back to the default item if it was this shelf. Undo brings the shelf
    // back into the list but does not select it again.
    if (library_.navigation.selection.peek() == item) library_.navigation.selection = SidebarItem{};
    if (PhoneNavigator* const phone = library_.navigation.phone) phone->removeBooks(item);
    library_.reload(LibraryModel::shelfList);
  };
  if (!library_.clients.undo)
    return job_.run(library_.clients.core->deleteShelf(shelf), [=, this](const core::Result<void>& done) {
      if (!done) return library_.account.presentError(done.error());
      deleted();
    });
  job_.run(library_.clients.undo->deleteShelfUndoable(shelf, library_.toasts.isAssistive()),
           [=, this](const core::Result<model::UndoToast>& toast) {
             if (!toast) return library_.account.presentError(toast.error());
             library_.toasts.show(*toast,
                                  {.restore = [this](const auto&) { library_.reload(LibraryModel::shelfList); }});
             deleted();
           });
}

}  // namespace app
