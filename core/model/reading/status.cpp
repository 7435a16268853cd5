#include "core/model/reading/status.h"

#include <algorithm>
#include <utility>

#include "core/json/codec.h"

namespace model {

JSON_RECORD(ReadingProgress, F(percent), F(furthest_percent), F(position), F(scheme), F(approximate, dflt),
            F(reached_end, dflt), F(source), F(source_kind), F(updated_at))
JSON_RECORD(ReadingEvent, F(id), F(book_id), F(at), F(kind), F(source), F(percent), F(approximate, dflt), F(status),
            F(origin))
JSON_RECORD(BookReading, F(status), F(started_at), F(finished_at), F(progress), F(sources, dflt), F(log_count, dflt),
            F(last_event))
JSON_RECORD(MarkReadPrompt, F(book_id), F(title), F(device_name), F(message))

std::string_view reading_title(const std::optional<std::string>& status) {
  constexpr std::pair<std::string_view, std::string_view> titles[] = {{"want_to_read", "Want to Read"},
                                                                      {"reading", "Currently Reading"},
                                                                      {"read", "Read"},
                                                                      {"abandoned", "Did Not Finish"}};
  for (const auto& [known, title] : titles)
    if (status == known) return title;
  return "No status";
}

std::string progress_label(const ReadingProgress& progress) {
  if (progress.reached_end && progress.source != "manual") return "Reached the end";
  const int percent = progress.percent > 0 ? static_cast<int>(std::min(progress.percent, 100.0)) : 0;
  return (progress.approximate ? "about " : "") + std::to_string(percent) + "%";
}

}  // namespace model
