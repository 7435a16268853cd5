#pragma once
#include <filesystem>
#include <string>
#include <string_view>

#include "core/features/asking.h"

// All that the service holds of a reader's social life, as one file.
namespace features {

std::string export_social_data(const Asking& service);
void save_social_data(const std::filesystem::path& path, std::string_view bytes);  // a failure leaves an older file

}  // namespace features
