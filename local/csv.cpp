/*
 * Reads CSV in one pass over the bytes, with a flag for being inside quotes, and writes cells with
 * quotes around those that hold a comma, a quote or a line break.
 */
#include "local/csv.h"

namespace local {

std::vector<CsvRow> read_csv(std::string_view text) {
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  std::vector<CsvRow> rows;
  for (std::size_t at = 0, line = 1; at < text.size();) {
    CsvRow row{line, {""}};
    bool is_quoted = false;
    for (bool begins_cell = true; at < text.size();) {
      const char letter = text[at++], next = at < text.size() ? text[at] : '\0';
      line += letter == '\n';
      if (!is_quoted && letter == '\n') break;
      if (letter == '"' && is_quoted && next == '"')
        row.cells.back() += text[at++];
      else if (letter == '"' && (is_quoted || begins_cell))
        is_quoted = !is_quoted;
      else if (!is_quoted && letter == ',')
        row.cells.emplace_back();
      else if (is_quoted || letter != '\r')
        row.cells.back() += letter;
      // Only a quote at the start of a cell opens quoting, so 5"x keeps its quote as a letter.
      begins_cell = !is_quoted && letter == ',';
    }
    row.is_cut = is_quoted;
    if (row.cells.size() > 1 || !row.cells[0].empty()) rows.push_back(std::move(row));
  }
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

}  // namespace local
