#pragma once
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/base/stop.h"
#include "core/model/library/book.h"
#include "core/model/library/calibre.h"

namespace calibre {

using Column = model::CalibreColumn;
using CustomValue = std::variant<bool, double, std::string, std::vector<std::string>>;

struct BookFile {
  model::BookFormat format;
  std::filesystem::path path;
  std::uint64_t size = 0;
};

struct Book {
  std::int64_t id = 0;
  std::optional<std::string> uuid;
  model::BookMetadata metadata;               // without unknown authors
  std::optional<int> rating;                  // 1 to 10
  std::vector<BookFile> files;                // the best to import first
  std::map<std::string, CustomValue> values;  // by the column's label
};

struct Library {
  std::filesystem::path folder;
  std::optional<std::string> id;
  std::vector<Column> columns;
  std::vector<Book> books;  // by id
};

// Reads a library as it is now, from a copy of its database in `scratch`, and changes nothing of it.
Library open(const std::filesystem::path& folder, const std::filesystem::path& scratch, const core::Stop& stop);

}  // namespace calibre
