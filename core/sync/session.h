#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/lists.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"
#include "core/sync/edits.h"
#include "core/sync/shelved.h"

// Each time that a work was read.
namespace core::sync {

// Where the reading of a work stands. A book without a match counts as a work of its own.
struct Standing {
  Id work;
  std::optional<Id> copy;            // in the library. It takes the edits, else the work itself does
  model::EntityState book, shelved;  // either may be empty; `book` is what all copies say together
  model::BookReading reading = merged_reading(book, shelved);
  model::EntityState own = book;  // of the copy alone

  // As it is stored, also a word that this version doesn't know.
  const json::Value& status() const;
  std::string_view entity() const { return copy ? "book" : "shelved_work"; }
  const Id& id() const { return copy ? *copy : work; }
  model::SyncOp set(std::string_view field, json::Value value) const;
};

std::optional<model::ReadingSession> read_session(const model::Id& id, const model::EntityState& state);
model::SyncOp create_session(const model::ReadingSession& session);

// The work's reads, the newest first. One that only the work's own status and times tell of is among them.
std::vector<model::WorkRead> reads(std::vector<model::ReadingSession> sessions, const model::BookReading& reading);

Edits set_status(const Standing& before, std::optional<model::Shelf> status, std::string_view now);

// The reading fields tell of one read only. Where edits give them to another one, that which stood there stays as a
// session, which these edits then make; gives its id. A slip goes.
std::optional<Id> keep_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions,
                            std::string_view now);

// Where edits correct the finish of the read that the fields tell of, its session follows.
void correct_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions);
// A copy whose reading fields are edited tells all that its work on a shelf, or another copy, told until then.
void take_over(Edits& edits, const Standing& before);

// What a session that comes changes in the reading fields of its work.
Edits after_adding(const model::ReadingSession& session, const Standing& work,
                   const std::vector<model::ReadingSession>& others);
// Removes a read, that of the fields if it has no session.
Edits remove_read(const model::WorkRead& read, const Standing& work,
                  const std::vector<model::ReadingSession>& sessions);

}  // namespace core::sync
