#pragma once
#include <string>
#include <utility>

#include "core/base/error.h"

namespace features {

// What the reader typed or chose in this field cannot be taken: throw invalid("name", "Give the shelf a name.");
inline core::Failure invalid(std::string field, std::string message) {
  return core::Failure(core::CoreError::invalid({{std::move(field), std::move(message)}}));
}

}  // namespace features
