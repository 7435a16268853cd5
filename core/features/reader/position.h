#pragma once
#include <cstdint>
#include <optional>

#include "core/features/reader/session.h"

// Where the reader stands in an open book. Written every 15 seconds at most; what is held back in between is the
// session's pending place. Saving is one of the reader's own changes, so no two run at once.
namespace features {

// `force`: now, though the last time is less than 15 seconds ago. A place that can't be stored stays pending.
model::SaveOutcome save_reader_position(service::Account& account, const core::Clock& clock,
                                        const ReaderSession& session, const model::PagePosition& position, bool force);
model::SaveOutcome flush_reader_position(service::Account& account, const core::Clock& clock,
                                         const ReaderSession& session);  // stores the pending place, if any

model::ResumePlan reader_resume(const service::Account& account, const ReaderSession& session,
                                std::optional<std::uint32_t> pages);

}  // namespace features
