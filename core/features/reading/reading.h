#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "core/model/reading/status.h"
#include "core/service/account.h"
#include "core/sync/session.h"

// Reading status and progress of the library's books. Each change and its line in the reading log are recorded
// together.
namespace features {

// What the reader has with a work, by its id or that of a copy: the same answer for all of them. Of several copies,
// that whose status was set last takes the edits, unless one was asked for. Copies that are `leaving` speak, too, as
// do those that are hidden while their deletion can be undone; but where the last one leaves a work that was never
// finished, its status goes with it.
core::sync::Standing standing(const service::Account& account, const core::Id& id,
                              std::span<const core::Id> leaving = {});
// Also of a deleted copy. Without a match, the id itself.
core::Id work_of(const service::Account& account, const core::Id& id);

// The work that a finished book without a match leaves when it is deleted. No catalog knows it.
core::Id work_left_by(const core::Id& book);

// What is shown of the book, and of its work on a shelf. Throws "That book isn't in your library."
model::BookReading book_reading(const service::Account& account, const core::Id& book);
std::string source_name(const service::Account& account, const model::ReadingProgress& progress);  // "Kobo Libra"

// A start or finish at this moment, as it is stored. Reads and years go by the day that it begins with, so that must be
// the one on which the reader's calendar stands, not that of UTC.
std::string reading_time(const std::string& utc);
// When a book is finished that is marked as read now. Who has come to its end on an e-reader may say so days later, and
// of many books at once.
std::string end_of_read(const service::Account& account, const core::Clock& clock, const core::sync::Standing& book);

// All reads of the work but that which its fields tell of.
std::vector<model::ReadingSession> sessions_of(const service::Account& account, const core::sync::Standing& work);

// What else a change of the status brings with it: the dates that its work on a shelf had until now, and the session of
// the read that it ends, of which it gives the id. Edits that leave the status correct the day of the read that stands.
std::optional<core::Id> complete(const service::Account& account, core::sync::Edits& edits,
                                 const core::sync::Standing& before, std::string_view now);

// Also of a work on a shelf without a copy. Nothing: it was so already.
std::optional<service::StatusChange> set_reading_status(service::Account& account, const core::Clock& clock,
                                                        const core::Id& id, std::optional<model::Shelf> status);
// Brings status, start and finish back, and takes the change out of the reading log.
void undo_status_change(service::Account& account, const core::Id& id, const service::StatusChange& change);

void mark_as_read(service::Account& account, const core::Clock& clock, const core::Id& book);  // today
void mark_read_on(service::Account& account, const core::Clock& clock, const core::Id& book,
                  const std::optional<std::string>& day);  // without one it is not known
void set_manual_progress(service::Account& account, const core::Clock& clock, const core::Id& book,
                         std::uint8_t percent);

// Into all copies, and the work on a shelf if it has one: so two texts that are written apart meet, and no old one
// stays.
core::sync::Edits note_edits(const service::Account& account, const core::Id& work,
                             const std::optional<std::string>& note);

// A book was deleted before the service knew its work: what it has left is that work's.
core::sync::Edits settle_match(const service::Account& account, const core::Id& book);

// A work was finished on two computers before either heard of the other. This is the day that gave way to the other
// one: its read becomes a session, unless it is the same read.
core::sync::Edits lost_read(const service::Account& account, const model::SyncOp& finish,
                            const std::optional<std::string>& started_at);

// Where books are deleted, or were deleted elsewhere: what only they say of their works, these say themselves from then
// on, so that `standing` stays what it is. Done again, it changes nothing.
core::sync::Edits leave_with_works(const service::Account& account, std::span<const core::Id> leaving);

// A finished book without a match was deleted, and the work that it has left stands by itself. If it is among what has
// come, as a file or from a reading history, that takes up all that was said of it.
void take_up_left_works(const service::Account& account, std::span<const core::Id> come);

void undo_auto_change(service::Account& account, const core::Id& change);
bool marks_read_on_finish(const service::Account& account);  // the reader's setting

}  // namespace features
