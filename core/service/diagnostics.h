#pragma once
#include <filesystem>
#include <string_view>

namespace service {

// Packs the log files and the text `about` into a ZIP archive. Gives the number of log files in it.
int write_diagnostics(const std::filesystem::path& logs, const std::filesystem::path& archive, std::string_view about);

}  // namespace service
