#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/api_client/client.h"
#include "core/model/social/imports.h"

// Reading histories that the service takes over from other services.
namespace api_client {

RequestFor<model::ImportSummary> start_import(std::string csv, model::ImportFormat format, model::Audience audience);
RequestFor<model::Page<model::ImportSummary>> latest_imports();
RequestFor<model::ImportSummary> import_status(const core::Id& import);
// `after` is a page's `resume`, or the `next_cursor` of one that is not the last.
RequestFor<model::ImportedRowPage> import_rows(const core::Id& import, std::optional<std::uint32_t> limit,
                                               std::optional<model::ImportOutcome> outcome,
                                               const std::optional<std::string>& after);
// Without a work the row is left out.
RequestFor<model::ImportedRow> fix_import_row(const core::Id& import, const core::Id& row,
                                              const std::optional<core::Id>& work);
RequestFor<model::ImportSummary> set_import_audience(const core::Id& import, model::Audience audience);
RequestFor<model::ImportSummary> retry_import(const core::Id& import);
RequestFor<model::PublishResult> publish_import(const core::Id& import, model::Audience audience);
RequestFor<model::UndoneImport> undo_import(const core::Id& import);
Request delete_import(const core::Id& import);

}  // namespace api_client
