#include "core/sync/validate.h"

namespace core::sync {

Refusal check_collection_field(std::string_view, const json::Value&) { return {}; }

}  // namespace core::sync
