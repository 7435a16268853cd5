/*
 * Names the fields that progress, events and a book's reading state have in JSON, and words a
 * status or progress for the reader.
 */
#include "core/model/reading/status.h"

#include <algorithm>

#include "core/base/enumeration.h"
#include "core/json/codec.h"
#include "core/json/value.h"

namespace model {

JSON_RECORD(ReadingProgress, F(percent), F(furthest_percent), F(position), F(scheme), F(approximate, dflt),
            F(reached_end, dflt), F(source), F(source_kind), F(updated_at))
JSON_RECORD(ReadingEvent, F(id), F(book_id), F(at), F(kind), F(source), F(percent), F(approximate, dflt),
            F(status, tolerant), F(origin))
JSON_RECORD(BookReading, F(status, tolerant), F(started_at), F(finished_at), F(progress), F(sources, dflt),
            F(log_count, dflt), F(last_event))
JSON_RECORD(MarkReadPrompt, F(book_id), F(title), F(device_name), F(message))

std::string status_word(std::optional<Shelf> status) { return status ? *json::to_value(*status).text() : "none"; }

std::string_view reading_title(std::optional<Shelf> status) {
  // Picked by the status, so the titles must keep the order of Shelf.
  constexpr std::string_view titles[] = {"Want to Read", "Currently Reading", "Read", "Did Not Finish"};
  return status ? core::row_of(titles, *status) : "No status";
}

std::string progress_label(const ReadingProgress& progress) {
  // An end with the source "manual" is shown as a percentage instead.
  if (progress.reached_end && progress.source != "manual") return "Reached the end";
  // The comparison comes first so that a negative value or NaN becomes 0 and NaN never reaches the
  // cast. The cast drops the fraction: 99.9 shows as 99%.
  const int percent = progress.percent > 0 ? static_cast<int>(std::min(progress.percent, 100.0)) : 0;
  return (progress.approximate ? "about " : "") + std::to_string(percent) + "%";
}

}  // namespace model
