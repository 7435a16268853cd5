/*
 * Reads a widget snapshot and picks its review day for a given moment.
 */
#include "core/model/widgets/snapshot.h"

#include "core/base/time.h"

namespace model {

std::optional<WidgetSnapshot> decode_widget_snapshot(std::string_view bytes) {
  WidgetSnapshot snapshot;
  json::Error unread;
  if (!json::decode(bytes, snapshot, unread) || snapshot.version != widget_snapshot_version) return {};
  return snapshot;
}

std::optional<WidgetReviewDay> review_day_at(const WidgetSnapshot& snapshot, std::uint64_t moment) {
  if (snapshot.review.empty()) return {};
  const WidgetReviewDay* current = &snapshot.review.front();
  // Runs to the end, so a later entry that has begun replaces an earlier one. An unreadable start
  // counts as 0, thus as begun.
  for (const WidgetReviewDay& day : snapshot.review)
    if (core::parse_time(day.starts_at).value_or(0) <= moment) current = &day;
  return *current;
}

}  // namespace model
