#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/base/error.h"
#include "core/model/library/lists.h"

// What the user removed or changed and can take back for a moment.
namespace model {

struct BooksDeleted {
  std::vector<Id> books;
  std::vector<std::string> titles;
  bool operator==(const BooksDeleted&) const = default;
};
struct HighlightDeleted {
  Id highlight;
  bool operator==(const HighlightDeleted&) const = default;
};
struct ReadingStatusChanged {
  Id book;  // or a work without a copy in the library
  std::string title;
  std::optional<Shelf> previous, current;
  bool operator==(const ReadingStatusChanged&) const = default;
};
struct RemovedFromCollection {
  std::vector<Id> books;
  std::string collection;
  bool operator==(const RemovedFromCollection&) const = default;
};
struct TagRemoved {
  Id book;
  std::string tag;
  bool operator==(const TagRemoved&) const = default;
};
struct ShelfDeleted {
  SmartShelf shelf;
  bool operator==(const ShelfDeleted&) const = default;
};
using UndoAction =
    std::variant<BooksDeleted, HighlightDeleted, ReadingStatusChanged, RemovedFromCollection, TagRemoved, ShelfDeleted>;
std::string undo_message(const UndoAction& action);  // "Deleted “Emma”"

std::chrono::milliseconds undo_window(bool assistive);  // longer for those who use assistive technology

// An offer to undo.
struct UndoToast {
  std::uint64_t id = 0;
  UndoAction action;
  std::string message;
  std::chrono::milliseconds window{};     // that is left
  std::vector<std::uint64_t> superseded;  // earlier offers, to be committed now
  bool operator==(const UndoToast&) const = default;
};

struct OptimisticFailure {  // of a change that was shown before it was made
  std::string message;
  bool retryable = false;
  bool operator==(const OptimisticFailure&) const = default;
};
// `wish` is what was to be done: "delete the highlight".
OptimisticFailure optimistic_failure(std::string_view wish, const core::CoreError& error);
OptimisticFailure undo_failure(const UndoAction& action, const core::CoreError& error);

struct UndoCommit {
  std::optional<UndoAction> action;  // absent: there was nothing to commit
  std::optional<OptimisticFailure> failure;
  bool operator==(const UndoCommit&) const = default;
};
struct UndoFailure {
  UndoAction action;
  std::string message;
  bool operator==(const UndoFailure&) const = default;
};

}  // namespace model
