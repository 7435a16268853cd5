#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/devices/volume/files.h"
#include "core/formats/mobi.h"

// The beginning of a MOBI or AZW3 file up to the end of its record 0, which is all that tells what book it is. Nothing
// for another kind of file, and for a head of more than 1 MiB. A failed read is an error.
namespace kindle {

std::optional<std::string> read_mobi_head(std::uint64_t size, const formats::mobi::ReadPiece& read);
std::optional<std::string> read_mobi_head(devices::ReaderFiles& storage, std::string_view path, std::uint64_t size,
                                          const core::Stop& stop);

}  // namespace kindle
