#pragma once
#include <cstdint>
#include <string>

#include "core/formats/bytes.h"

// The compression of text records.
namespace formats::palmdoc {

std::string decompress(ByteView record, std::uint64_t most);
std::string decompress_start(ByteView record);  // never fails: the text up to the first fault
std::string compress(ByteView text);            // never fails, and decompresses to the same text

}  // namespace formats::palmdoc
