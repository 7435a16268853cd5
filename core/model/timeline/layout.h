#pragma once
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/model/timeline/cards.h"

// Which rows make which card, and where suggestions stand between them.
namespace model {

enum class TimelineFilter { all, reviews, quotes, progress, clubs };
struct TimelineFilterOption {
  TimelineFilter filter{};
  std::string_view label;
};
std::span<const TimelineFilterOption> timeline_filters();

using TimelineSlot = std::variant<TimelineEntry, FeedSuggestionCard>;
std::string slot_id(const TimelineSlot& slot);  // "e:" or "s:", and the card's id

// `me` is the reader's handle, or empty.
std::vector<TimelineSlot> timeline_layout(std::span<const TimelineRow> rows,
                                          std::span<const FeedSuggestionCard> suggestions,
                                          const std::set<std::string>& dismissed, TimelineFilter filter,
                                          std::string_view me, core::Day today);

}  // namespace model
