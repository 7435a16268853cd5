#pragma once
#include "app/refresh.h"
#include "app/ui/library/model.h"
#include "core/model/reading/year.h"

namespace app {

// One calendar year of reading, and its goal. Needs a client for reading years.
class ReadingYearModel {
 public:
  explicit ReadingYearModel(LibraryModel&, std::optional<int> year = {});  // none: the current one

  LibraryModel& library;
  const int shownYear;
  Prop<std::optional<model::ReadingYear>> year{};  // stays when a later load fails
  Prop<std::optional<std::string>> error{};        // of the last load or change of the goal
  Prop<bool> isSaving{false};

  void load() { refresh_.run(); }
  void setGoal(std::optional<std::uint32_t> books, Action stored);

 private:
  Refresh refresh_;
  Job job_;
};

void showReadingGoal(LibraryModel&);  // of this year, over the reading board

}  // namespace app
