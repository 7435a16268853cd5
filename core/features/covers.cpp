/*
 * Prefetching here returns at once and leaves the context it is given untouched.
 */
#include "core/features/covers.h"

namespace features {

void start_prefetch(const Context&) {}

}  // namespace features
