#pragma once
#include <filesystem>
#include <optional>

namespace cache {

std::filesystem::path database_in(const std::filesystem::path& folder);

// Notes that the library in this folder is damaged. False when that is known already, or cannot be noted.
bool note_damage(const std::filesystem::path& folder);

// Sets a library with such a note aside and begins another with what only this computer knows, as far as it can be
// read: edits that wait for the service, smart shelves, notes and stored files. Gives the folder in which the old one
// is kept; nothing without a note. The library must not be open.
std::optional<std::filesystem::path> salvage(const std::filesystem::path& folder);

}  // namespace cache
