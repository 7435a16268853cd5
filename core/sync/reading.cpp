#include <algorithm>
#include <iterator>

#include "core/sync/validate.h"

namespace core::sync {

bool is_reading_field(std::string_view field) {
  constexpr std::string_view fields[] = {"reading_status", "started_at",   "finished_at", "shelved_on",
                                         "edition",        "read_edition", "private_note"};
  return std::ranges::find(fields, field) != std::end(fields) || field.starts_with("reading_progress_");
}
Refusal check_reading_field(std::string_view, const json::Value&) { return {}; }
Refusal check_new_reading_event(const json::Value&) { return {}; }

}  // namespace core::sync
