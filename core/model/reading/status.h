#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/json/record.h"
#include "core/model/refs.h"

namespace model {

struct ReadingProgress {
  double percent = 0;
  std::optional<double> furthest_percent;
  std::optional<std::string> position, scheme;
  bool approximate = false, reached_end = false;
  std::string source;
  std::optional<std::string> source_kind;
  std::string updated_at;
};
JSON_DECLARE(ReadingProgress);

struct ReadingEvent {
  std::string id, book_id, at, kind, source;
  std::optional<double> percent;
  bool approximate = false;
  std::optional<Shelf> status;
  std::optional<std::string> origin;
};
JSON_DECLARE(ReadingEvent);

struct BookReading {
  std::optional<Shelf> status;
  std::optional<std::string> started_at, finished_at;
  std::optional<ReadingProgress> progress;
  std::vector<ReadingProgress> sources;
  std::uint64_t log_count = 0;
  std::optional<ReadingEvent> last_event;
};
JSON_DECLARE(BookReading);

// What a later version may have written besides is no status here. It stays stored until the reader chooses another.
std::string status_word(std::optional<Shelf> status);         // as it is stored: "want_to_read"; else "none"
std::string_view reading_title(std::optional<Shelf> status);  // "Want to Read", "No status"
std::string progress_label(const ReadingProgress& progress);  // "42%", "about 42 %", "Reached the end"

// A status that progress in a book has changed by itself. It can be taken back.
struct ReadingAutoChange {
  Id id, book_id;
  std::string title;
  std::optional<Shelf> from_status;
  Shelf to_status{};
  std::string device_name, message;
  bool operator==(const ReadingAutoChange&) const = default;
};

// An offer to mark a book as read whose end was reached.
struct MarkReadPrompt {
  Id book_id;
  std::string title, device_name, message;
};
JSON_DECLARE(MarkReadPrompt);

}  // namespace model
