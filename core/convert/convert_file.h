#pragma once
#include <filesystem>
#include <string>

#include "core/convert/pipeline.h"

namespace convert {

// Converts a file of the library. Throws FileError when it cannot be read, else as the converters.
std::string convert_file(const std::filesystem::path& path, const model::BookFormat& from, const model::BookFormat& to,
                         const Progress& progress, const core::Stop& stop);

}  // namespace convert
