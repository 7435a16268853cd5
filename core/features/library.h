/*
 * Declares the factory for the library client, which callers see only through its interface.
 */
#pragma once
#include <memory>

#include "core/features/service_call.h"
#include "core/interface/library.h"
#include "core/service/core.h"

namespace features {

std::unique_ptr<interface::CoreClient> make_library(service::Core& core, const ServiceCall& service);

}  // namespace features
