#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/calibre/library.h"

namespace calibre {

using ReadColumns = model::CalibreReadColumns;
ReadColumns guess_read_columns(const std::vector<Column>& columns);

struct Read {
  std::optional<std::string> day;  // YYYY-MM-DD in local time
};

std::optional<Read> read(const Book& book, const ReadColumns& columns);  // nothing when it does not count as read

}  // namespace calibre
