#pragma once
#include <tuple>

#include "core/model/sync/ops.h"

namespace core::sync {

// The last writer wins: the greater stamp, and of equal ones the greater operation id. Stamps and ids sort like their
// texts, so a database may compare those.
inline bool is_newer(const model::FieldState& candidate, const model::FieldState& current) {
  return std::tie(candidate.hlc, candidate.op_id) > std::tie(current.hlc, current.op_id);
}

}  // namespace core::sync
