/*
 * Words a reading year for display, from the books finished, the goal and the pace. The pace is
 * taken as given and not worked out here.
 */
#include "core/model/reading/year.h"

#include <algorithm>

#include "core/base/words.h"

namespace model {

std::string summary(const ReadingYear& year) {
  const std::size_t read = year.finished.size();
  return year.goal ? std::to_string(read) + " of " + core::counted(*year.goal, "book") : core::counted(read, "book");
}

std::optional<std::uint32_t> goal_percent(const ReadingYear& year) {
  if (!year.goal) return {};
  // A goal of 0 counts as 1, which avoids a division by zero. 3 of 12 books give 25, and 13 of 12
  // are held at 100.
  return static_cast<std::uint32_t>(std::min<std::size_t>(year.finished.size() * 100 / std::max(*year.goal, 1u), 100));
}

std::optional<std::string> pace_text(const GoalPace& pace) {
  const std::string books = core::counted(pace.books, "book");
  switch (pace.kind) {
    case GoalPace::no_goal: return {};
    case GoalPace::met: return "Goal reached";
    case GoalPace::ahead: return books + " ahead of schedule";
    case GoalPace::on_track: return "On track";
    case GoalPace::behind: return books + " behind schedule";
    case GoalPace::missed: return "Finished " + books + " short";
  }
  // Reached only by a value outside the enum.
  return {};
}

}  // namespace model
