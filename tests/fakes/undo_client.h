/*
 * Declares an undo client for tests that works on a FakeLibrary and keeps its pending removals in
 * memory. An entry pairs the toast that was shown with a function that puts the removed things
 * back. Entries are kept under 64-bit numbers, the same type by which undo and commitUndo are told
 * which one is meant.
 */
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

  core::Call<model::UndoToast> deleteBooksUndoable(std::vector<Id> ids, bool assistive) override;
  core::Call<model::UndoToast> deleteHighlightUndoable(Id id, bool assistive) override;
  core::Call<std::optional<model::UndoToast>> setReadingStatusUndoable(Id id, std::optional<model::Shelf> status,
                                                                       bool assistive) override;
  core::Call<model::UndoToast> removeFromCollectionUndoable(std::vector<Id> ids, std::string collection,
                                                            bool assistive) override;
  core::Call<model::UndoToast> removeTagUndoable(Id id, std::string tag, bool assistive) override;
  core::Call<model::UndoToast> deleteShelfUndoable(Id id, bool assistive) override;

  std::optional<model::UndoToast> currentUndo() override;
  core::Call<std::optional<model::UndoAction>> undo(std::uint64_t id) override;
  core::Call<model::UndoCommit> commitUndo(std::uint64_t id) override;
  core::Call<std::vector<model::UndoFailure>> commitAllUndo() override;

  // Empty unless a test sets it, so commits are not told to fail by default.
  std::optional<model::OptimisticFailure> commit_failure;  // of every commit

 private:
  struct Entry {
    model::UndoToast toast;
    // Takes no arguments, so whatever is needed to put things back has to be captured in it
    // beforehand.
    std::function<void()> restore;
  };

  model::UndoToast offer(model::UndoAction action, bool assistive, std::function<void()> restore);
  model::UndoCommit commit(std::uint64_t id);

  // Held by reference, so the library must outlive this client.
  FakeLibrary& library_;
  std::map<std::uint64_t, Entry> entries_;
  std::uint64_t last_ = 0;
};

}  // namespace fakes
