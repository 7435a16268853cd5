#include "core/sync/validate.h"

namespace core::sync {

Refusal check_shelved_work_field(std::string_view, const json::Value&) { return {}; }

}  // namespace core::sync
