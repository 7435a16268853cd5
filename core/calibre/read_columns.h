#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/calibre/library.h"

namespace calibre {

// The reader's own columns that tell which books were read, and when.
struct ReadColumns {
  std::optional<std::string> read, date;  // labels

  static ReadColumns guess(const std::vector<Column>& columns);
};

struct Read {
  std::optional<std::string> day;  // YYYY-MM-DD in local time
};

std::optional<Read> read(const Book& book, const ReadColumns& columns);  // nothing when it does not count as read

}  // namespace calibre
