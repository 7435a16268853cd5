#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/book.h"
#include "core/model/reading.h"
#include "core/service/account.h"

// Works on the reader's shelves, with or without a copy in the library.
namespace features {

std::optional<core::Id> library_copy_of(const service::Account& account, const core::Id& work);

// Does the id stand for a work on a shelf, not for a book of the library?
bool is_shelved_only(const service::Account& account, const core::Id& id);

struct ShelvedWork {
  core::Id id;
  model::WorkSnapshot about;
  model::BookReading reading;
  std::uint64_t status_ms = 0;  // when its status was set
};
// Those that none of the library's books is a copy of.
std::vector<ShelvedWork> shelved_only(const service::Account& account, const std::vector<model::BookSummary>& books);

// Puts a work on a reading shelf, or takes it off: its copy, else the work itself. `day` is when it was finished, for
// the status "read". Gives the copy.
std::optional<core::Id> shelve_work(service::Account& account, const core::Clock& clock, const core::Id& work,
                                    const std::optional<std::string>& status, const std::optional<std::string>& day,
                                    const model::WorkSnapshot& about);

}  // namespace features
