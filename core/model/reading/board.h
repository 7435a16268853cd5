#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/reading/status.h"

// How the reader stands with the books of the library.
namespace model {

enum class BoardSort { recent_activity, title, author };

// A book of the library, or a work on one of its reading shelves without a copy.
struct BoardCard {
  Id id;  // of the book, else of the work
  std::optional<Id> work_id;
  bool in_library = true;
  std::string title;
  std::vector<std::string> authors;
  std::optional<Shelf> status;
  std::optional<std::uint8_t> percent;
  bool approximate = false;
  std::optional<std::string> progress_label, source_name;  // where it was read: "Kobo Libra"
  std::optional<std::string> last_activity;                // a time
  bool operator==(const BoardCard&) const = default;
};
std::string accessibility_label(const BoardCard& card);

struct BoardColumn {
  std::optional<Shelf> status;  // its title is reading_title(status)
  std::vector<BoardCard> cards;
  bool operator==(const BoardColumn&) const = default;
};
std::vector<BoardColumn> reading_columns();  // all, in their order, without cards

// The progress that one program or e-reader has reported.
struct ReadingSource {
  ReadingProgress progress;
  std::string name;
  bool operator==(const ReadingSource&) const = default;
};
struct BookReadingInfo {
  std::optional<Shelf> status;
  std::optional<std::string> started_at, finished_at;
  std::vector<ReadingSource> sources;
  std::optional<ReadingProgress> progress;  // the one that its card shows
  bool operator==(const BookReadingInfo&) const = default;
};

// Whether its reading has begun anew since a device was at its end.
bool is_read_again(const auto& reading, const ReadingProgress& place) {
  return place.reached_end && reading.status == Shelf::reading && reading.started_at > place.updated_at;
}

struct ReadingTimelineItem {
  std::string at, label;
  std::optional<double> percent;
  bool operator==(const ReadingTimelineItem&) const = default;
};

}  // namespace model
