#pragma once
#include <filesystem>
#include <memory>

#include "app/ui/widgets/host.h"
#include "core/base/clock.h"

namespace widgets {

// This computer's desktop, watching "Widgets" in a data folder that is there. `deserted` runs when the reader closes
// the gallery while no widget stands.
std::unique_ptr<WidgetHost> makeHost(const std::filesystem::path& data_folder, const core::Clock&,
                                     view::Action deserted);

}  // namespace widgets
