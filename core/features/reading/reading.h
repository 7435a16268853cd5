#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/model/reading/status.h"
#include "core/service/account.h"

// Reading status and progress of the library's books. Each change and its line in the reading log are recorded
// together.
namespace features {

// What is shown of the book, and of its work on a shelf. Throws "That book isn't in your library."
model::BookReading book_reading(const service::Account& account, const core::Id& book);
std::string source_name(const service::Account& account, const model::ReadingProgress& progress);  // "Kobo Libra"

// A start or finish at this moment, as it is stored. Reads and years go by the day that it begins with, so that must be
// the one on which the reader's calendar stands, not that of UTC.
std::string reading_time(const std::string& utc);

// Also of a work on a shelf without a copy. Nothing: it was so already.
std::optional<service::StatusChange> set_reading_status(service::Account& account, const core::Clock& clock,
                                                        const core::Id& id, const std::optional<std::string>& status);
// Brings status, start and finish back, and takes the change out of the reading log.
void undo_status_change(service::Account& account, const core::Id& id, const service::StatusChange& change);

void mark_as_read(service::Account& account, const core::Clock& clock, const core::Id& book);
void mark_read_on(service::Account& account, const core::Clock& clock, const core::Id& book,
                  const std::optional<std::string>& day);  // without a day the finish stays as it is
void set_manual_progress(service::Account& account, const core::Clock& clock, const core::Id& book,
                         std::uint8_t percent);

void undo_auto_change(service::Account& account, const core::Id& change);
bool marks_read_on_finish(const service::Account& account);  // the reader's setting

}  // namespace features
