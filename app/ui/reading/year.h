#pragma once
#include "app/ui/reading/year_model.h"

namespace app {

// The goal, the months and some counts. Its owner loads the model.
struct ReadingYearCard {
  std::shared_ptr<ReadingYearModel> model;
  Action editGoal, open{};  // without the second there is no way to the finished books
  View body() const;
};

// The books finished in the year.
struct PhoneYearView {
  std::shared_ptr<ReadingYearModel> model;
  View body() const;
};

// goal_sheet.cpp
struct ReadingGoalSheet {
  std::shared_ptr<ReadingYearModel> model;
  State<std::optional<double>> chosen{};  // none: the goal that stands
  View body() const;
};

}  // namespace app
