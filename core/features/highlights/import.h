#pragma once
#include <string>
#include <string_view>

#include "core/features/context.h"
#include "core/interface/highlights.h"
#include "core/model/highlights/import.h"

// The service takes in a file of highlights, as a job of its own. Nothing of the job is kept here.
namespace features {

model::HighlightImport start_highlight_import(const Context& context, std::string bytes, std::string_view filename,
                                              const core::Stop& stop);

// Follows the job for ten minutes at most. What it has brought is synced before this returns.
model::HighlightImport wait_for_highlight_import(const Context& context, const core::Id& id,
                                                 const interface::HighlightsClient::ImportReport& report,
                                                 const core::Stop& stop);

}  // namespace features
