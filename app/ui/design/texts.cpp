#include "app/ui/design/texts.h"

#include <cstdio>

#include "core/model/book_texts.h"

namespace app {

std::string displayTitle(const model::BookSummary& book) {
  return book.metadata.title.empty() ? "Processing…" : book.metadata.title;
}

std::string authorLine(const model::BookSummary& book) {
  std::string line;
  for (const model::Author& author : book.metadata.authors) line += (line.empty() ? "" : ", ") + author.name;
  return line;
}

std::string seriesText(const model::BookSummary& book) {
  return book.metadata.series ? model::series_label(*book.metadata.series) : "";
}

std::string counted(std::uint64_t count, std::string_view noun) {
  return std::to_string(count) + ' ' + std::string(noun) + (count == 1 ? "" : "s");
}

std::string sizeText(std::uint64_t bytes) {
  static constexpr const char* units[] = {"bytes", "KB", "MB", "GB", "TB"};
  double size = double(bytes);
  std::size_t unit = 0;
  for (; size >= 999.5 && unit + 1 < std::size(units); ++unit) size /= 1000;
  char text[32];
  std::snprintf(text, sizeof text, unit < 2 ? "%.0f %s" : "%.1f %s", size, units[unit]);
  return text;
}

}  // namespace app
