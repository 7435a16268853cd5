#pragma once
#include <cstdint>
#include <string>

#include "core/formats/pdf/lexer.h"

namespace formats::pdf {

constexpr std::uint64_t decoded_bytes = 268'435'456;  // a fair allowance

// The decoded bytes. What all filters together put out is taken from `allowance`, also when they fail.
std::string stream_data(const Stream& stream, std::uint64_t& allowance);

}  // namespace formats::pdf
