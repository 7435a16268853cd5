#pragma once
#include <functional>

#include "core/interface/undo.h"
#include "tests/fakes/library.h"

namespace fakes {

// A commit that is told to fail puts back what was removed, as undo does.
class FakeUndoClient final : public interface::UndoClient {
  using Id = core::Id;

 public:
  explicit FakeUndoClient(FakeLibrary& library) : library_(library) {}

  core::Call<model::UndoToast> deleteBooksUndoable(std::vector<Id> ids, bool assistive) override {
    return library_.later("deleteBooksUndoable", [&] {
      std::vector<model::BookSummary> gone;
      model::BooksDeleted action;
      for (const model::BookSummary& book : library_.books) {
        if (!std::ranges::count(ids, book.id)) continue;
        gone.push_back(book);
        action.books.push_back(book.id);
        action.titles.push_back(book.metadata.title);
      }
      if (gone.empty()) throw core::Failure(core::ErrorCategory::not_found, "That book is no longer in your library.");
      std::erase_if(library_.books, [&](const auto& book) { return std::ranges::count(ids, book.id) > 0; });
      return offer(action, assistive,
                   [=, this] { library_.books.insert(library_.books.end(), gone.begin(), gone.end()); });
    });
  }
  core::Call<model::UndoToast> deleteHighlightUndoable(Id id, bool assistive) override {
    return library_.later("deleteHighlightUndoable", [&] {
      const auto gone = FakeLibrary::find(library_.highlights, id, "highlight " + id.text() + " not found");
      std::erase(library_.highlights, gone);
      return offer(model::HighlightDeleted{id}, assistive, [=, this] { library_.highlights.push_back(gone); });
    });
  }
  core::Call<std::optional<model::UndoToast>> setReadingStatusUndoable(Id id, std::optional<std::string> status,
                                                                       bool assistive) override {
    return library_.later("setReadingStatusUndoable", [&]() -> std::optional<model::UndoToast> {
      const std::string title = library_.book(id).metadata.title;
      const auto before = library_.reading[id];
      if (before.status == status) return {};
      library_.reading[id].status = status;
      return offer(model::ReadingStatusChanged{id, title, before.status, status}, assistive,
                   [=, this] { library_.reading[id] = before; });
    });
  }
  core::Call<model::UndoToast> removeFromCollectionUndoable(std::vector<Id> ids, std::string collection,
                                                            bool assistive) override {
    return library_.later("removeFromCollectionUndoable", [&] {
      std::vector<Id> members;
      for (const Id& id : ids)
        if (std::erase(library_.book(id).collections, collection)) members.push_back(id);
      return offer(model::RemovedFromCollection{members, collection}, assistive, [=, this] {
        for (const Id& id : members) library_.book(id).collections.push_back(collection);
      });
    });
  }
  core::Call<model::UndoToast> removeTagUndoable(Id id, std::string tag, bool assistive) override {
    return library_.later("removeTagUndoable", [&] {
      const bool was_there = std::erase(library_.book(id).metadata.tags, tag) > 0;
      return offer(model::TagRemoved{id, tag}, assistive, [=, this] {
        if (was_there) library_.book(id).metadata.tags.push_back(tag);
      });
    });
  }
  core::Call<model::UndoToast> deleteShelfUndoable(Id id, bool assistive) override {
    return library_.later("deleteShelfUndoable", [&] {
      const auto gone = FakeLibrary::find(library_.shelves, id, "That shelf is gone.");
      std::erase(library_.shelves, gone);
      return offer(model::ShelfDeleted{gone}, assistive, [=, this] { library_.shelves.push_back(gone); });
    });
  }

  std::optional<model::UndoToast> currentUndo() override {
    return entries_.empty() ? std::nullopt : std::optional(entries_.rbegin()->second.toast);
  }
  core::Call<std::optional<model::UndoAction>> undo(std::uint64_t id) override {
    return library_.later("undo", [&]() -> std::optional<model::UndoAction> {
      if (entries_.empty() || entries_.rbegin()->first != id) return {};  // only the newest
      const Entry entry = entries_.extract(id).mapped();
      entry.restore();
      return entry.toast.action;
    });
  }
  core::Call<model::UndoCommit> commitUndo(std::uint64_t id) override {
    return library_.later("commitUndo", [&] { return commit(id); });
  }
  core::Call<std::vector<model::UndoFailure>> commitAllUndo() override {
    return library_.later("commitAllUndo", [&] {
      std::vector<model::UndoFailure> failures;
      while (!entries_.empty()) {
        const model::UndoAction action = entries_.begin()->second.toast.action;
        const auto result = commit(entries_.begin()->first);
        if (result.failure) failures.push_back({action, result.failure->message});
      }
      return failures;
    });
  }

  std::optional<model::OptimisticFailure> commit_failure;  // of every commit

 private:
  struct Entry {
    model::UndoToast toast;
    std::function<void()> restore;
  };

  model::UndoToast offer(model::UndoAction action, bool assistive, std::function<void()> restore) {
    model::UndoToast toast{
        .id = ++last_, .message = model::undo_message(action), .window = model::undo_window(assistive)};
    toast.action = std::move(action);
    for (const auto& [id, entry] : entries_) toast.superseded.push_back(id);
    entries_[toast.id] = {toast, std::move(restore)};
    return toast;
  }
  model::UndoCommit commit(std::uint64_t id) {
    auto taken = entries_.extract(id);
    if (taken.empty()) return {};
    if (!commit_failure) return {.action = taken.mapped().toast.action};
    taken.mapped().restore();
    return {taken.mapped().toast.action, commit_failure};
  }

  FakeLibrary& library_;
  std::map<std::uint64_t, Entry> entries_;
  std::uint64_t last_ = 0;
};

}  // namespace fakes
