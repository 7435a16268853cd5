#include "core/sync/validate.h"

namespace core::sync {

Refusal check_new_reading_session(const json::Value&) { return {}; }

}  // namespace core::sync
