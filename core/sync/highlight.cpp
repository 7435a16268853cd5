#include "core/sync/validate.h"

namespace core::sync {

Refusal check_highlight_field(std::string_view, const json::Value&) { return {}; }
Refusal check_new_highlight(const json::Value&) { return {}; }

}  // namespace core::sync
