#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/api_client/client.h"
#include "core/model/social/inbox.h"

// Reading histories that the service takes over from other services.
namespace api_client {

RequestFor<model::ImportSummary> import_status(const core::Id& import);
// `after` is a page's `resume`, or the `next_cursor` of one that is not the last.
RequestFor<model::ImportedRowPage> import_rows(const core::Id& import, std::optional<std::uint32_t> limit,
                                               std::optional<model::ImportOutcome> outcome,
                                               const std::optional<std::string>& after);

}  // namespace api_client
