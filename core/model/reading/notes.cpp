#include "core/model/reading/notes.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "core/base/text.h"

namespace model {

std::string joined_notes(const std::string& newer, const std::string& older) {
  if (older.contains(newer)) return older;
  std::string both = newer, gap = "\n\n";
  for (std::size_t at = 0; at < older.size();) {
    const std::size_t end = std::min(older.find('\n', at), older.size());
    const std::string line(core::trim(std::string_view(older).substr(at, end - at)));
    if (!both.contains(line)) both += std::exchange(gap, "\n") + line;
    at = end + 1;
  }
  return both;
}

}  // namespace model
