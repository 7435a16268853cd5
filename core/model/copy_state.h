/*
 * Declares a JSON record of a copy's status; file, reason and version may be absent.
 */
#pragma once
#include <optional>
#include <string>

#include "core/json/record.h"

namespace model {

struct CopyState {
  std::optional<std::string> file;
  std::string status;
  std::optional<std::string> reason, version;
};
JSON_DECLARE(CopyState);

}  // namespace model
