#pragma once
#include <string>
#include <utility>

#include "core/base/error.h"
#include "core/base/ids.h"

namespace features {

// What the reader typed or chose in this field cannot be taken: throw invalid("name", "Give the shelf a name.");
inline core::Failure invalid(std::string field, std::string message) {
  return core::Failure(core::CoreError::invalid({{std::move(field), std::move(message)}}));
}

// The value that a check has let pass, or its issues thrown.
template <class T>
T valid(core::Result<T> checked) {
  if (!checked) throw core::Failure(checked.error());
  return *std::move(checked);
}
template <class T>
T valid(std::string field, std::expected<T, std::string> checked) {
  if (!checked) throw invalid(std::move(field), checked.error());
  return *std::move(checked);
}
inline core::Id valid(const std::string& field, const core::Id& id) {
  if (!id) throw invalid(field, field + " must be a UUID");
  return id;
}

}  // namespace features
