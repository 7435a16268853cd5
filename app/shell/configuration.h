#pragma once
#include <string>
#include <string_view>

#include "core/service/core.h"

namespace shell {

// The addresses of this build, trimmed; plain http only to this computer and only in a local run. Throws what to tell
// the person who started the program.
service::Configuration configure(std::string_view api_base, std::string_view issuer, std::filesystem::path data_folder);

}  // namespace shell
