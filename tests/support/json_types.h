#pragma once

#include <random>
#include <span>
#include <string>

#include "core/json/codec.h"

namespace support {

// Every record and union with a JSON form whose source is linked into this program. From a static library only those
// sources come along that something refers to: link it whole to see all.
std::span<const json::Listed* const> listed_json_types();

// A random text that the type reads, walked out of its tables.
std::string random_json(const json::Type& type, std::mt19937_64& random);

// Random values of the type survive being written and read, and are written the same again. Gives what went wrong, or
// nothing.
std::string round_trip_fault(const json::Listed& listed, std::mt19937_64& random);

}  // namespace support
