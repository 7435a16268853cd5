#pragma once
#include <optional>
#include <string>

#include "core/features/asking.h"
#include "core/model/social/reviews.h"

namespace features {

// Tells the library where a work stands that the service has shelved. Never fails: the service has accepted it.
void shelve_locally(const Asking& service, const model::ReadingStatus& status,
                    const std::optional<core::Id>& book = {});

}  // namespace features
