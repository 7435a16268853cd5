#include "core/cache/projection.h"

namespace cache {

void project_highlight(core::Database&, std::string_view) {}

void record_review(core::Database&, std::string_view, std::string_view, const json::Value&) {}

}  // namespace cache
