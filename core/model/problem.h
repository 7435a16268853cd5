#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/base/error.h"
#include "core/json/record.h"

namespace core {
JSON_DECLARE(ErrorCategory);
}

namespace model {

// What the service says about a request that it refused.
struct Problem {
  std::string type, title;
  std::uint16_t status = 0;
  std::optional<std::string> detail, instance;
  core::ErrorCategory category{};
  std::optional<std::string> request_id;
};
JSON_DECLARE(Problem);

}  // namespace model
