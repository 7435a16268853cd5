/*
 * Makes each change to the library at once and keeps a closure that can reverse it. The `Undoable`
 * methods change library_, then call `offer`, which stores the closure in entries_ under a new,
 * rising id and returns the toast. From there an entry leaves in one of two ways: `undo` runs its
 * closure, or `commit` drops it and so makes the change final, unless commit_failure is set. As
 * entries_ is ordered by id, its first entry is the oldest and its last the newest.
 */
#include "tests/fakes/undo_client.h"

namespace fakes {

core::Call<model::UndoToast> FakeUndoClient::deleteBooksUndoable(std::vector<Id> ids, bool assistive) {
  return library_.later("deleteBooksUndoable", [&] {
    std::vector<model::BookSummary> gone;
    model::BooksDeleted action;
    // Goes through the books and not the ids, so an id given twice counts once and unknown ids are
    // skipped. Books, ids and titles are gathered before the erase below, while they are still
    // there.
    for (const model::BookSummary& book : library_.books) {
      if (!std::ranges::count(ids, book.id)) continue;
      gone.push_back(book);
      action.books.push_back(book.id);
      action.titles.push_back(book.metadata.title);
    }
    // Fails only if none of the ids matched, and before anything is changed or offered.
    if (gone.empty()) throw core::Failure(core::ErrorCategory::not_found, "That book is no longer in your library.");
    std::erase_if(library_.books, [&](const auto& book) { return std::ranges::count(ids, book.id) > 0; });
    // Captures by value, since the closure runs after these locals are gone. Restored books go to
    // the end of the list, not to their old positions.
    return offer(action, assistive,
                 [=, this] { library_.books.insert(library_.books.end(), gone.begin(), gone.end()); });
  });
}

core::Call<model::UndoToast> FakeUndoClient::deleteHighlightUndoable(Id id, bool assistive) {
  return library_.later("deleteHighlightUndoable", [&] {
    // Plain `auto` makes a copy. It is needed twice: std::erase must not compare against an
    // element of the vector it is shifting, and the closure needs the highlight after it has left
    // the library.
    const auto gone = FakeLibrary::find(library_.highlights, id, "That highlight isn't in your library.");
    std::erase(library_.highlights, gone);
    return offer(model::HighlightDeleted{id}, assistive, [=, this] { library_.highlights.push_back(gone); });
  });
}

core::Call<std::optional<model::UndoToast>> FakeUndoClient::setReadingStatusUndoable(Id id,
                                                                                     std::optional<model::Shelf> status,
                                                                                     bool assistive) {
  return library_.later("setReadingStatusUndoable", [&]() -> std::optional<model::UndoToast> {
    const std::string title = library_.book(id).metadata.title;
    // Copies the whole reading record, so undo puts back everything in it and not just the status.
    const auto before = library_.reading[id];
    // Setting the same status makes no toast and no entry, so the toast before it stays the newest
    // and can still be undone.
    if (before.status == status) return {};
    library_.reading[id].status = status;
    return offer(model::ReadingStatusChanged{id, title, before.status, status}, assistive,
                 [=, this] { library_.reading[id] = before; });
  });
}

core::Call<model::UndoToast> FakeUndoClient::removeFromCollectionUndoable(std::vector<Id> ids, std::string collection,
                                                                          bool assistive) {
  return library_.later("removeFromCollectionUndoable", [&] {
    std::vector<Id> members;
    for (const Id& id : ids)
      if (std::erase(library_.book(id).collections, collection)) members.push_back(id);
    return offer(model::RemovedFromCollection{members, collection}, assistive, [=, this] {
      for (const Id& id : members) library_.book(id).collections.push_back(collection);
    });
  });
}

core::Call<model::UndoToast> FakeUndoClient::removeTagUndoable(Id id, std::string tag, bool assistive) {
  return library_.later("removeTagUndoable", [&] {
    // Remembered for the closure: if the book never had the tag, the toast is still offered, but
    // undoing it adds nothing.
    const bool was_there = std::erase(library_.book(id).metadata.tags, tag) > 0;
    return offer(model::TagRemoved{id, tag}, assistive, [=, this] {
      if (was_there) library_.book(id).metadata.tags.push_back(tag);
    });
  });
}

core::Call<model::UndoToast> FakeUndoClient::deleteShelfUndoable(Id id, bool assistive) {
  return library_.later("deleteShelfUndoable", [&] {
    const auto gone = FakeLibrary::find(library_.shelves, id, "That shelf is gone.");
    std::erase(library_.shelves, gone);
    // The action and the closure each hold their own copy of the shelf. Undo puts it at the end of
    // the list.
    return offer(model::ShelfDeleted{gone}, assistive, [=, this] { library_.shelves.push_back(gone); });
  });
}

// Only looks: the entry stays open and can still be undone or committed.
std::optional<model::UndoToast> FakeUndoClient::currentUndo() {
  return entries_.empty() ? std::nullopt : std::optional(entries_.rbegin()->second.toast);
}

core::Call<std::optional<model::UndoAction>> FakeUndoClient::undo(std::uint64_t id) {
  return library_.later("undo", [&]() -> std::optional<model::UndoAction> {
    // With entries 1 and 2 open, undo(1) returns nothing and leaves both. After undo(2), entry 1
    // is the newest and can be undone. Going backwards this way, each closure meets the state that
    // its own change left behind.
    if (entries_.empty() || entries_.rbegin()->first != id) return {};  // only the newest
    // Taken out before the closure runs, so the same id can't be undone twice.
    const Entry entry = entries_.extract(id).mapped();
    entry.restore();
    return entry.toast.action;
  });
}

core::Call<model::UndoCommit> FakeUndoClient::commitUndo(std::uint64_t id) {
  return library_.later("commitUndo", [&] { return commit(id); });
}

core::Call<std::vector<model::UndoFailure>> FakeUndoClient::commitAllUndo() {
  return library_.later("commitAllUndo", [&] {
    std::vector<model::UndoFailure> failures;
    // Oldest first. `commit` removes the entry even when it fails, so the loop always ends.
    while (!entries_.empty()) {
      // Copied beforehand, because `commit` destroys the entry that holds it.
      const model::UndoAction action = entries_.begin()->second.toast.action;
      const auto result = commit(entries_.begin()->first);
      if (result.failure) failures.push_back({action, result.failure->message});
    }
    return failures;
  });
}

model::UndoToast FakeUndoClient::offer(model::UndoAction action, bool assistive, std::function<void()> restore) {
  // The message is made from `action` here, before the move below empties it.
  model::UndoToast toast{
      .id = ++last_, .message = model::undo_message(action), .window = model::undo_window(assistive)};
  toast.action = std::move(action);
  // Runs before the new entry is stored, so a toast lists the older open ids but not its own.
  // Those entries stay open.
  for (const auto& [id, entry] : entries_) toast.superseded.push_back(id);
  entries_[toast.id] = {toast, std::move(restore)};
  return toast;
}

model::UndoCommit FakeUndoClient::commit(std::uint64_t id) {
  auto taken = entries_.extract(id);
  // An id that was already undone or committed gives an empty result, not an error.
  if (taken.empty()) return {};
  if (!commit_failure) return {.action = taken.mapped().toast.action};
  // A failed commit takes the change back, so the library again holds what was removed or altered,
  // and the failure is returned with the action. commit_failure isn't reset, so later commits fail
  // too until the test clears it.
  taken.mapped().restore();
  return {taken.mapped().toast.action, commit_failure};
}

}  // namespace fakes
