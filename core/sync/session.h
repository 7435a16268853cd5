#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/lists.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"

// Each time that a work was read.
namespace core::sync {

std::optional<model::ReadingSession> read_session(const model::Id& id, const model::EntityState& state);
model::SyncOp create_session(const model::ReadingSession& session);

// The work's reads, the newest first. One that only the work's own status and times tell of is among them.
std::vector<model::WorkRead> reads(std::vector<model::ReadingSession> sessions, const model::BookReading& reading);

// What a session that comes or goes changes in the reading fields of its work: of the copy in the library, else of the
// shelved work.
std::vector<model::SyncOp> after_adding(const model::ReadingSession& session, const model::BookReading& reading,
                                        const std::optional<std::string>& read_edition, std::string_view entity,
                                        std::string_view id);
std::vector<model::SyncOp> after_removing(const model::ReadingSession& session, const model::BookReading& reading,
                                          const std::vector<model::ReadingSession>& sessions, std::string_view entity,
                                          std::string_view id);

}  // namespace core::sync
