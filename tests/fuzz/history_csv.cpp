// Any bytes as a reading history: nothing crashes, what is taken keeps its limits, and cells survive being written.
#include "core/model/social/history_csv.h"

#include <cstdlib>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/csv.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(reinterpret_cast<const char*>(data), size);
  // The line break in front makes an empty first line, which must not count as a row, since at(0)
  // has to be the written one. Rows of a single cell are not compared.
  for (const model::CsvRow& row : model::read_csv(text))
    if (row.cells.size() > 1 && model::read_csv("\n" + model::csv_line(row.cells)).at(0).cells != row.cells)
      std::abort();

  // With the empty header the input has to bring its own. The other two name the columns, so that
  // random cells reach the parsing of ratings, dates and shelves.
  for (const char* header : {"", "Title,Exclusive Shelf,My Rating,Date Read,Bookshelves,My Review,Author,ISBN\n",
                             "Title,Dates Read,Read Count,Read Status,Star Rating\n"}) {
    const auto history = model::parse_history(header + text, model::ImportFormat::auto_);
    if (!history) continue;
    for (const model::ImportRow& row : history->rows) {
      if (row.title.empty() || !core::is_utf8(row.title) || row.reads.size() > 50 || row.tags.size() > 30) std::abort();
      // Half stars from 2 to 10 are one to five whole stars.
      if (row.half_stars && (*row.half_stars < 2 || *row.half_stars > 10)) std::abort();
      for (const model::ImportRead& read : row.reads)
        if (read.finished && !core::is_day(*read.finished)) std::abort();
    }
  }
  return 0;
}
