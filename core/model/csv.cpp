/*
 * Reads comma-separated text one row at a time and writes single lines of it. The reader holds a
 * view of what is left; `next` skips empty lines, then calls `cell` until no comma follows.
 */
#include "core/model/csv.h"

#include <algorithm>

namespace model {

CsvReader::CsvReader(std::string_view text) : rest_(text) {
  if (rest_.starts_with("\xEF\xBB\xBF")) rest_.remove_prefix(3);
}

// Reading goes through here so that `line_` also counts line breaks inside quotes. A length of
// npos takes all that is left.
std::string_view CsvReader::take(std::size_t bytes) {
  const std::string_view taken = rest_.substr(0, bytes);
  rest_.remove_prefix(taken.size());
  line_ += std::ranges::count(taken, '\n');
  return taken;
}

std::string CsvReader::cell(bool& is_cut) {
  std::string cell;
  // Each turn reads one quoted stretch: "a""b" is read as a, then as b with a quote put before it.
  // If no closing quote is left to take, the row is cut.
  for (bool is_first = true; rest_.starts_with('"'); is_first = false) {
    if (!is_first) cell += '"';  // it was doubled
    take(1);
    cell += take(rest_.find('"'));
    is_cut = take(1).empty();
  }
  const auto end = std::ranges::find_if(rest_, [](char c) { return c == ',' || c == '\n' || c == '\r'; });
  cell += take(end - rest_.begin());
  return cell;
}

bool CsvReader::next(CsvRow& row) {
  take(rest_.find_first_not_of("\r\n"));
  if (rest_.empty()) return false;
  row = {line_};
  do {
    std::string text = cell(row.is_cut);
    // Cells over the limit are still parsed, or the next row would begin in the middle of this
    // one.
    if (row.cells.size() < most_cells) row.cells.push_back(std::move(text));
  } while (take(1) == ",");
  return true;
}

std::vector<CsvRow> read_csv(std::string_view text) {
  std::vector<CsvRow> rows;
  CsvReader reader(text);
  for (CsvRow row; reader.next(row);) rows.push_back(std::move(row));
  return rows;
}

std::string csv_line(const std::vector<std::string>& cells) {
  std::string line;
  for (const std::string& cell : cells) {
    if (&cell != cells.data()) line += ',';
    const bool needs_quotes = cell.find_first_of(",\"\r\n") != cell.npos;
    if (needs_quotes) line += '"';
    for (const char letter : cell) line.append(letter == '"' ? 2 : 1, letter);
    if (needs_quotes) line += '"';
  }
  return line + "\r\n";
}

}  // namespace model
