#pragma once
#include <optional>
#include <string>

#include "core/service/account.h"
#include "core/sync/edits.h"

namespace features {

// What progress in a book changes by itself: a book that is opened is being read, and at its end it is read, or the
// reader is asked.
struct AutoStatus {
  core::sync::Edits edits;  // to be recorded together with the progress; `tell` the reader after that
  std::optional<service::AutoChange> change;
  std::optional<model::MarkReadPrompt> prompt;
};

// `device_name` is where it was read, `title` that of the book.
AutoStatus auto_status(service::Account& account, const core::Clock& clock, const core::Id& book,
                       const std::string& title, const model::ReadingProgress& progress,
                       const std::string& device_name);
void tell(service::Account& account, const AutoStatus& status);

}  // namespace features
