#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/base/time.h"
#include "core/model/reads.h"
#include "core/service/account.h"

// Each time that a work was read, and the reader's private notes. All of it stands with the work's copy in the library,
// else with the work itself.
namespace features {

model::WorkReads work_reads(const service::Account& account, const core::Id& work);

struct NewRead {
  std::optional<std::string> started_on, finished_on;  // days, as they were typed
  std::optional<core::Id> edition;
  model::WorkSnapshot about;  // kept with a work that stands on no shelf yet
};
model::WorkReads add_read(service::Account& account, const core::Clock& clock, const core::Id& work,
                          const NewRead& read);
model::WorkReads remove_read(service::Account& account, const core::Id& work, const core::Id& session);
model::WorkReads set_work_note(service::Account& account, const core::Id& work, const std::optional<std::string>& note);

model::BookPersonal book_personal(const service::Account& account, const core::Id& book);
model::BookPersonal set_book_note(service::Account& account, const core::Id& book,
                                  const std::optional<std::string>& note);

}  // namespace features
