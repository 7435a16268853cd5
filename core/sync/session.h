#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/lists.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"
#include "core/sync/edits.h"
#include "core/sync/reading.h"

// Each time that a work was read.
namespace core::sync {

// What the reader has with a work. A book without a match counts as a work of its own.
struct Standing {
  Id work;
  std::optional<Id> copy;        // in the library. It takes the edits, else the work itself does
  model::EntityState own, said;  // of whichever takes the edits, and of all copies and the work together
  model::BookReading reading = read_reading(said);
  bool is_over = false;                     // the last copy has left, unfinished
  std::vector<model::ReadingSession> told;  // by the fields of each copy and of the work

  // As it is stored, also a word that this version doesn't know.
  const json::Value& status() const;
  std::string_view entity() const { return copy ? "book" : "shelved_work"; }
  const Id& id() const { return copy ? *copy : work; }
  model::SyncOp set(std::string_view field, json::Value value) const;
};

std::optional<model::ReadingSession> read_session(const model::Id& id, const model::EntityState& state);
model::SyncOp create_session(const model::ReadingSession& session);

// An e-reader, calibre and a list that was kept by hand seldom agree on the day.
bool is_one_read(std::string_view time, std::string_view other);

// The finished read that the fields of a copy, or of the work itself, tell of, as a session. What is shown of a work
// comes from one of them; the others' reads are among its sessions until one with that id is stored, or deleted.
std::optional<model::ReadingSession> told_read(const model::EntityState& state, const Id& work,
                                               const std::optional<Id>& copy);
// It was corrected or taken away, or its work tells of it now: no computer counts it again.
model::SyncOp spend_told(const model::ReadingSession& read);
using IsStored = std::function<bool(const Id& session)>;
void forget_spent(model::EntityState& state, const IsStored& is_stored);
void add_told(std::vector<model::ReadingSession>& sessions, const std::vector<model::ReadingSession>& told,
              const model::BookReading& shown, const IsStored& is_stored);

// The work's reads, the newest first. One that only the work's own status and times tell of is among them.
std::vector<model::WorkRead> reads(std::vector<model::ReadingSession> sessions, const model::BookReading& reading);

Edits set_status(const Standing& before, std::optional<model::Shelf> status, std::string_view now);

// The reading fields tell of one read only. Where edits give them to another one, that which stood there stays as a
// session, which these edits then make; gives its id. A slip goes.
std::optional<Id> keep_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions,
                            std::string_view now);

// Where edits correct the finish of the read that the fields tell of, its session follows.
void correct_read(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions);
// Where they say that a read has no known day, it gets a session if others have one: the fields tell of it only alone.
void keep_undated(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions);
// Where they give the fields of the copy that takes them to another read, that which only these told of is stored.
void keep_told(Edits& edits, const Standing& before, const std::vector<model::ReadingSession>& sessions);
// They take the read that ended on this day away, or correct it: so they do wherever else it was told of.
void forget_told(Edits& edits, const Standing& before, const std::optional<std::string>& day,
                 const std::vector<model::ReadingSession>& sessions);
// Whichever takes edits of the reading fields tells all from then on that another copy told until now.
void take_over(Edits& edits, const Standing& before);

// What a session that comes changes in the reading fields of its work.
Edits after_adding(const model::ReadingSession& session, const Standing& work,
                   const std::vector<model::ReadingSession>& others);
// Removes a read, that of the fields if it has no session.
Edits remove_read(const model::WorkRead& read, const Standing& work,
                  const std::vector<model::ReadingSession>& sessions);

}  // namespace core::sync
