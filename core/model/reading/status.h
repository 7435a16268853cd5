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
  std::optional<std::string> status, origin;
};
JSON_DECLARE(ReadingEvent);

struct BookReading {
  std::optional<std::string> status, started_at, finished_at;
  std::optional<ReadingProgress> progress;
  std::vector<ReadingProgress> sources;
  std::uint64_t log_count = 0;
  std::optional<ReadingEvent> last_event;
};
JSON_DECLARE(BookReading);

// Reading statuses are "want_to_read", "reading", "read" and "abandoned". No status, and any other text, is "No
// status".
std::string_view reading_title(const std::optional<std::string>& status);
std::string progress_label(const ReadingProgress& progress);  // "42%", "about 42 %", "Reached the end"

// A status that progress in a book has changed by itself. It can be taken back.
struct ReadingAutoChange {
  Id id, book_id;
  std::string title;
  std::optional<std::string> from_status;
  std::string to_status, device_name, message;
  bool operator==(const ReadingAutoChange&) const = default;
};

// An offer to mark a book as read whose end was reached.
struct MarkReadPrompt {
  Id book_id;
  std::string title, device_name, message;
};
JSON_DECLARE(MarkReadPrompt);

}  // namespace model
