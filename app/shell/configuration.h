#pragma once
#include <filesystem>

#include "core/service/core.h"

namespace shell {

std::filesystem::path data_folder();  // the reader's own, unless another is asked for

// With trimmed addresses. Throws what to tell the person who started a program that was built without https ones.
service::Configuration checked(service::Configuration);

}  // namespace shell
