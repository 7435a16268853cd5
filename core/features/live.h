#pragma once
#include <memory>

#include "core/interface/live.h"
#include "core/service/core.h"

namespace features {

std::unique_ptr<interface::LiveClient> make_live(service::Core& core);

}  // namespace features
