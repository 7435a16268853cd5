/*
 * Puts the name of a field, or a limit in bytes, into the message of an OpError, so that the
 * checks of different entities word the same refusal alike.
 */
#include "core/sync/errors.h"

namespace core::sync {

OpError bad_value(std::string_view field, std::string_view reason) {
  return {"bad value for " + std::string(field) + ": " + std::string(reason)};
}

OpError fixed_at_create(std::string_view field) { return {"field " + std::string(field) + " is fixed at create"}; }

OpError use_set_ops(std::string_view field) {
  return {std::string(field) + " is a set field; use add_to_set / remove_from_set"};
}

OpError too_large(std::uint64_t limit) { return {"op value is larger than " + std::to_string(limit) + " bytes"}; }

}  // namespace core::sync
