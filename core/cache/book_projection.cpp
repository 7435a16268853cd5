#include "core/cache/projection.h"

namespace cache {

void project_book(core::Database&, std::string_view) {}

}  // namespace cache
