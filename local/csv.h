#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Comma-separated values as in RFC 4180.
namespace local {

struct CsvRow {
  std::size_t line = 0;  // where it begins, from 1
  std::vector<std::string> cells = {};
  bool is_cut = false;  // the file ends inside quotes
};
std::vector<CsvRow> read_csv(std::string_view text);  // without empty lines
std::string csv_line(const std::vector<std::string>& cells);

}  // namespace local
