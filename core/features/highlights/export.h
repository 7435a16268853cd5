#pragma once
#include <optional>

#include "core/features/context.h"
#include "core/interface/highlights.h"

namespace features {

// The file that the service makes of all highlights, or of those of one book.
interface::HighlightExportFile export_highlights(const Context& context, interface::HighlightExportFormat format,
                                                 const std::optional<core::Id>& book, const core::Stop& stop);

}  // namespace features
