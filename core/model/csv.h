#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Comma-separated values as in RFC 4180.
namespace model {

struct CsvRow {
  std::size_t line = 0;  // where it begins, from 1
  std::vector<std::string> cells = {};
  bool is_cut = false;  // the file ends inside quotes
};

// Row by row, without empty lines and a byte-order mark. The text outlives it.
class CsvReader {
 public:
  static constexpr std::size_t most_cells = 4'096;  // of a row; further ones are passed over

  explicit CsvReader(std::string_view text);
  bool next(CsvRow& row);  // false: the text has ended

 private:
  std::string cell(bool& is_cut);
  std::string_view take(std::size_t bytes);

  std::string_view rest_;
  std::size_t line_ = 1;
};

std::vector<CsvRow> read_csv(std::string_view text);
std::string csv_line(const std::vector<std::string>& cells);

}  // namespace model
