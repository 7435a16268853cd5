#pragma once
// What each widget shows at a moment. Without a snapshot an entry stays as it begins: signed out.

#include <map>

#include "core/model/widgets/snapshot.h"
#include "view/style.h"

namespace widgets {

using Snapshot = std::optional<model::WidgetSnapshot>;
using Covers = std::map<std::string, view::Picture>;  // by their names in the snapshot

inline constexpr std::size_t mostBooks = 3;  // that a widget has room for

struct ReadingEntry {
  std::optional<std::vector<model::WidgetBook>> books;
  std::size_t count = 0;  // of all that are in progress
  Covers covers;
  model::LockScreenPrivacy privacy = model::LockScreenPrivacy::hide_all;
  std::size_t more(std::size_t showing) const;
  bool operator==(const ReadingEntry&) const = default;
};

struct HighlightEntry {
  std::optional<model::WidgetReviewDay> day;
  model::LockScreenPrivacy privacy = model::LockScreenPrivacy::hide_all;
  bool operator==(const HighlightEntry&) const = default;
};

struct GoalEntry {
  std::optional<model::WidgetGoal> goal;
  model::LockScreenPrivacy privacy = model::LockScreenPrivacy::hide_all;
  bool operator==(const GoalEntry&) const = default;
};

struct Entries {
  ReadingEntry reading;
  HighlightEntry highlight;
  GoalEntry goal;
  bool operator==(const Entries&) const = default;
};

// Moments are milliseconds since 1970.
Entries entriesAt(const Snapshot&, Covers, std::uint64_t now);
std::optional<std::uint64_t> nextTurn(const Snapshot&, std::uint64_t now);  // when another review day begins

Entries previews(Entries);  // for the gallery: samples where the reader has nothing to show

}  // namespace widgets
