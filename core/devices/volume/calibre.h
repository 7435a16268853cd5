#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/library/book.h"

// The files that calibre leaves on a reader. We only read them; what cannot be read is not there.
namespace devices {

std::optional<std::string> calibre_store_uuid(std::string_view drive_info);

struct CalibreEntry {
  std::optional<std::uint64_t> size;  // of the file that it speaks of
  model::BookMetadata metadata;
};
std::map<std::string, CalibreEntry> parse_calibre_cache(std::string_view cache);  // by path

}  // namespace devices
