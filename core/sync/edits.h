#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/reading/my_shelf.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"
#include "core/sync/collection.h"

// What the user does, as edits for Cache::record. What would change nothing is left out. `now` is a time as
// core::utc_text gives it.
namespace core::sync {

using Edits = std::vector<model::SyncOp>;

// A status that stands before a read: the next one begins or is wished for.
bool is_to_read(std::optional<model::Shelf> status);

// Marked as read today, though no place came to the end: this was no read if the status changes again.
bool is_slip(const model::BookReading& reading, std::string_view now);

// Reading of a book. `reading` is what is shown of it.
Edits set_status(const Id& book, const model::BookReading& reading, std::optional<model::Shelf> status,
                 std::string_view now);
Edits mark_read(const Id& book, std::string_view now);
Edits mark_read_on(const Id& book, const model::BookReading& reading, const std::optional<std::string>& day,
                   std::string_view now);  // without a day it is not known
model::ReadingProgress manual_progress(double percent, std::string_view now);
model::SyncOp set_progress(const Id& book, const model::ReadingProgress& progress);

// Reading of a work without a copy; `work` is its state, if it has one. `finished` counts for the status "read" only:
// a time, or null for an unknown one; without it, now.
Edits set_work_status(const Id& id, const std::optional<model::EntityState>& work, std::optional<model::Shelf> status,
                      const std::optional<std::optional<std::string>>& finished,
                      const std::optional<model::WorkSnapshot>& snapshot, std::string_view now);

// An entity with its state, for the elements of its sets.
struct Entity {
  std::string_view kind;
  Id id;
  const model::EntityState& state;
};
Edits set_member(const Entity& entity, std::string_view set, std::string_view element, bool is_member);
Edits rename_member(const Entity& entity, std::string_view set, std::string_view from, std::string_view to);

Edits change_collection(const Id& id, const std::optional<Collection>& before, const model::ShelfSettings& settings);

}  // namespace core::sync
