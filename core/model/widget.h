/*
 * Holds the data a home or lock screen widget shows, as one WidgetSnapshot that is carried as
 * JSON. Most texts are stored ready to show.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

namespace model {

enum class LockScreenPrivacy { show_all, hide_highlights, hide_all };
JSON_DECLARE(LockScreenPrivacy);

struct WidgetBook {
  Id id;
  std::string title, authors;
  std::optional<std::uint8_t> percent;
  std::optional<std::string> progress, cover;
  std::string link, accessibility_label;
};
JSON_DECLARE(WidgetBook);

struct WidgetHighlight {
  Id id;
  std::string text;
  std::optional<std::string> note;
  std::string title, authors, accessibility_label;
};
JSON_DECLARE(WidgetHighlight);

struct WidgetReviewDay {
  std::string starts_at;
  std::optional<WidgetHighlight> highlight;
  std::uint32_t remaining = 0, total = 0;
  std::string status, link;
};
JSON_DECLARE(WidgetReviewDay);

struct WidgetGoal {
  std::int32_t year = 0;
  std::uint32_t read = 0;
  std::optional<std::uint32_t> target;
  std::optional<std::uint8_t> percent;
  std::string summary;
  std::optional<std::string> pace;
  std::string link, accessibility_label;
};
JSON_DECLARE(WidgetGoal);

// The root of the document. Its version is compared on reading, and a snapshot with another number
// is refused whole.
struct WidgetSnapshot {
  std::uint32_t version = 0;
  std::string generated_at;
  LockScreenPrivacy lock_screen{};
  std::vector<WidgetBook> reading;
  std::uint32_t reading_count = 0;
  // Should be in ascending order of starts_at, since review_day_at takes the last entry that has
  // begun.
  std::vector<WidgetReviewDay> review;
  WidgetGoal goal;
};
JSON_DECLARE(WidgetSnapshot);

}  // namespace model
