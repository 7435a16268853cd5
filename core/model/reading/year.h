#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

namespace model {

struct FinishedBook {
  Id id;  // of the book, else of the work
  bool in_library = true;
  std::string title, finished_on;
  bool operator==(const FinishedBook&) const = default;
};

// Where the reader stands against the year's goal, and by how many books.
struct GoalPace {
  enum Kind { no_goal, met, ahead, on_track, behind, missed };
  Kind kind = no_goal;
  std::uint32_t books = 0;
  bool operator==(const GoalPace&) const = default;
};

struct ReadingYear {
  int year = 0;
  std::optional<std::uint32_t> goal;
  GoalPace pace;
  std::array<std::uint32_t, 12> by_month{};
  std::vector<FinishedBook> finished;  // in the year, newest first; a book read twice stands there twice
  std::uint32_t reading_now = 0, want_to_read = 0, read_all_time = 0;
  bool operator==(const ReadingYear&) const = default;
};

std::string summary(const ReadingYear& year);                        // "3 of 12 books"
std::optional<std::uint32_t> goal_percent(const ReadingYear& year);  // at most 100
std::optional<std::string> pace_text(const GoalPace& pace);          // "1 book behind schedule"

}  // namespace model
