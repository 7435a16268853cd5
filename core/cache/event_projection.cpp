#include "core/cache/projection.h"

namespace cache {

void project_reading_event(core::Database&, std::string_view) {}

}  // namespace cache
