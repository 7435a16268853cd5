#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "core/devices/volume/files.h"

// The beginning of a MOBI or AZW3 file up to the end of its record 0, which is all that tells what book it is. Nothing
// for another kind of file, and for a head of more than 1 MiB. A failed read is an error.
namespace kindle {

using ReadPiece = std::function<std::string(std::uint32_t offset, std::uint32_t at_most)>;
std::optional<std::string> read_mobi_head(std::uint64_t size, const ReadPiece& read);
std::optional<std::string> read_mobi_head(devices::ReaderFiles& storage, std::string_view path, std::uint64_t size,
                                          const core::Stop& stop);

}  // namespace kindle
