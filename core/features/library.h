#pragma once
#include <memory>

#include "core/base/workers.h"
#include "core/features/service_call.h"
#include "core/interface/library.h"

namespace features {

std::unique_ptr<interface::CoreClient> make_library(core::Workers& workers, const ServiceCall& service);

}  // namespace features
