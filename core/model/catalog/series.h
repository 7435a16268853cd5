#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/catalog/work.h"

// A series of the catalog, with what the library holds of it.
namespace model {

bool is_main_position(std::optional<double> position);  // else a shorter work: 0, 1.5

struct SeriesEntry {
  Id work_id;
  std::string title;
  std::optional<double> position;
  std::optional<std::string> position_label, year;
  std::vector<std::string> authors;
  std::optional<Id> library_book_id;
  std::optional<Shelf> status;
  std::optional<float> rating;  // in stars
  std::uint32_t rating_count = 0;
  bool is_main = true, pending = false;
  bool operator==(const SeriesEntry&) const = default;
};

enum class NextUpKind { start, next, continue_ };
struct NextUp {
  Id work_id;
  std::string label;
  NextUpKind kind{};
  bool operator==(const NextUp&) const = default;
};

struct SeriesPage {
  Id id;
  std::string name;
  std::vector<AuthorLink> author_links;
  std::vector<std::string> description;  // paragraphs
  std::vector<SeriesEntry> entries;      // in the order of reading
  std::string books_line;
  std::vector<std::uint32_t> gaps;  // numbers that the catalog lacks; the first 1,000
  std::optional<std::string> gaps_line, progress_line;
  std::optional<NextUp> next_up;
  std::optional<std::string> attribution;
  std::optional<std::uint32_t> total;
  std::uint32_t owned_count = 0, read_count = 0;
  float progress = 0;
  bool pending = false;
  bool operator==(const SeriesPage&) const = default;
};
SeriesPage merge_series(const CatalogSeries& series, std::span<const OwnedCopy> copies);

// Where one book stands in its series.
struct SeriesBlock {
  Id series_id;
  std::string name, headline;
  std::optional<SeriesEntry> previous, next;
  std::optional<std::string> progress_line;
  float progress = 0;
  std::optional<NextUp> next_up;  // unless it is this book or `next`
  std::optional<SeriesEntry> next_up_entry;
  std::string see_all;
  bool operator==(const SeriesBlock&) const = default;
};
std::optional<SeriesBlock> series_block(const SeriesPage& page, const std::optional<Id>& work,
                                        const std::optional<Id>& book);

// Whether the live event "catalog.updated" is about a series' page.
bool series_update_affects(std::string_view kind, const Id& id, const Id& series, std::span<const Id> works);

}  // namespace model
