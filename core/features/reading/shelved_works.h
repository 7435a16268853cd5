#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/reading/status.h"
#include "core/service/account.h"

// Works on the reader's shelves, with or without a copy in the library.
namespace features {

// Does the id stand for a work on a shelf, not for a book of the library?
bool is_shelved_only(const service::Account& account, const core::Id& id);

// Puts a work on a reading shelf, or takes it off: its copy, else the work itself. `day` is when it was finished, for
// the status "read"; without one it is not known. Gives the copy.
std::optional<core::Id> shelve_work(service::Account& account, const core::Clock& clock, const core::Id& work,
                                    std::optional<model::Shelf> status, const std::optional<std::string>& day,
                                    const model::WorkSnapshot& about);

// A book of the library, or a work on a reading shelf without a copy, with what is shown of its reading.
struct ReadingEntry {
  core::Id id;  // of the book, else of the work
  std::optional<core::Id> work_id;
  bool in_library = true;
  std::string title, sort_title;
  std::vector<std::string> authors;
  model::BookReading reading;
  std::vector<model::ReadingSession> told;     // by each of several copies
  std::optional<std::uint64_t> status_ms;      // when the reader set the status; an import is none
  std::optional<std::uint64_t> own_status_ms;  // and that of this copy
};
// At least the works on the shelf and those that were finished in the year, each with all of its copies.
struct ReadingPart {
  model::Shelf shelf{};
  int year = 0;
};
std::vector<ReadingEntry> reading_entries(const service::Account& account,
                                          std::optional<ReadingPart> part = {});  // books by title, then works
// One for each work: of several copies, the one that was read last.
std::vector<ReadingEntry> reading_works(const service::Account& account, std::optional<ReadingPart> part = {});

}  // namespace features
