/*
 * Records of how far a book has been read, declared for JSON. BookReading sums up one book: a
 * single progress, a list of them in sources, and the latest event. Times and statuses are kept as
 * plain strings, unparsed.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/json/record.h"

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
  // A bare count: of the events themselves, only last_event is carried here.
  std::uint64_t log_count = 0;
  std::optional<ReadingEvent> last_event;
};
JSON_DECLARE(BookReading);

}  // namespace model
