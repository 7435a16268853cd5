#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/devices/book.h"

// The collections of a Kindle that mounts as a disk. We only read them.
namespace kindle::collections {

constexpr std::string_view path = "system/collections.json";

// A collection names a book by its ASIN, or by a digest of the path that it has for the Kindle itself.
struct BookKey {
  std::string path;
  std::optional<std::string> asin;
  std::string device_key;
};

// By name, each with the keys of its books in the order given. A damaged file has none.
std::vector<model::DeviceCollection> read(std::string_view file, const std::vector<BookKey>& books);

std::string sha1_hex(std::string_view bytes);

}  // namespace kindle::collections
