#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace core::sync {

// Why an operation, or a value for a field, is refused. Here are those that several kinds of entity give.
struct OpError {
  std::string message;
  bool operator==(const OpError&) const = default;
};
using Refusal = std::optional<OpError>;  // nothing: it is good

OpError bad_value(std::string_view field, std::string_view reason);
OpError fixed_at_create(std::string_view field);
OpError use_set_ops(std::string_view field);
OpError too_large(std::uint64_t limit);  // in bytes

}  // namespace core::sync
