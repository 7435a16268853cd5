#include "core/sync/validate.h"

namespace core::sync {

Refusal check_reading_field(std::string_view, const json::Value&) { return {}; }
Refusal check_new_reading_event(const json::Value&) { return {}; }

}  // namespace core::sync
