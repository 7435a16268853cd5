#pragma once
#include "core/features/context.h"

namespace features {

// After a sync that went well: fetches missing thumbnails, a few, without waiting for them.
void start_prefetch(const Context& context);

}  // namespace features
