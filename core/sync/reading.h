#pragma once
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/json/value.h"
#include "core/model/reading/reads.h"
#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"
#include "core/sync/errors.h"

// The reading of a book stands in fields of the book, one of them for each source that reports progress, and in a log
// of events. Times are UTC: "2026-05-01T10:00:00Z".
namespace core::sync {

inline constexpr std::string_view manual_source = "manual";  // progress that the user typed in

std::string progress_field(std::string_view source);
bool is_progress_field(std::string_view name);
// A word that this version doesn't know is no status. Who copies a status copies its value.
std::optional<model::Shelf> read_status(const json::Value& value);
model::BookReading read_reading(const model::EntityState& state);  // without the log
model::BookPersonal read_personal(const json::Value& shelved_on, const json::Value& private_note);
std::expected<std::optional<std::string>, OpError> clean_note(const std::optional<std::string>& note);

// Does new progress also belong into the log? `events` are the book's, the newest first.
bool is_worth_logging(const model::ReadingProgress& progress, std::span<const model::ReadingEvent> events);

// What progress changes by itself. A status that the user set later stays, unlike one that such a change has set, which
// `is_automatic` tells.
struct AutoAction {
  std::optional<model::Shelf> status;
  bool asks_to_mark_read = false;
  bool operator==(const AutoAction&) const = default;
};
AutoAction auto_action(const model::EntityState& book, bool is_automatic, const model::ReadingProgress& progress,
                       bool marks_finished_read);
std::string auto_origin(std::string_view source);  // of the events of such changes

// Values for creating entities "reading_event".
json::Value progress_event(const model::Id& book, const model::ReadingProgress& progress);
json::Value status_event(const model::Id& book, std::optional<model::Shelf> status, std::string_view at,
                         std::string_view source, std::optional<double> percent = {},
                         const std::optional<std::string>& origin = {});
std::optional<model::ReadingEvent> read_event(std::string_view id, const model::EntityState& state);

}  // namespace core::sync
