#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace shell {

inline constexpr std::string_view program_id = "app.quarrendel.Quarrendel";
inline constexpr std::string_view program_build = "1";

std::filesystem::path log_folder();  // in the user's data folder

// From here on the core's log is written, to its files and to the system's log. A failure only shows in the latter.
void start_system_log(bool verbose);

// What a report about a fault should say about this computer.
std::string about_text(bool verbose, std::uint64_t unix_ms);

// Writes the log files and the text above into a ZIP archive in a temporary folder of its own, for the user to keep.
// The folder goes with the last holder of the path.
std::shared_ptr<const std::string> export_diagnostics(bool verbose, std::uint64_t unix_ms);

}  // namespace shell
