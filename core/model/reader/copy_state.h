#pragma once
#include <optional>
#include <string>

#include "core/json/record.h"
#include "core/model/library/storage.h"

namespace model {

// How far the reading copy of a library file is.
struct CopyState {
  std::optional<std::string> file;  // the BLAKE3 hash of the file that it is made of
  ArtefactStatus status{};
  std::optional<std::string> reason;   // why there is none
  std::optional<std::string> version;  // the hash of a copy that is ready
};
JSON_DECLARE(CopyState);

}  // namespace model
