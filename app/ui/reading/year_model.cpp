/*
 * Loads one calendar year of reading and stores changes of its goal. Results of a load go through
 * refresh_ into `year` or `error`; a stored goal is reported to refresh_ as a change.
 */
#include "app/ui/reading/year_model.h"

#include "app/ui/design/texts.h"
#include "app/ui/reading/board_model.h"
#include "core/base/time.h"
#include "core/interface/reading.h"

namespace app {

// The year is that of the reader's local day, so it turns at local midnight.
static int currentYear(const LibraryModel& library) {
  return int(std::chrono::year_month_day(core::local_day(library.surroundings.clock.unix_ms())).year());
}

ReadingYearModel::ReadingYearModel(LibraryModel& owner, std::optional<int> shown)
    : library(owner),
      shownYear(shown.value_or(currentYear(owner))),
      refresh_([this] { return library.clients.reading_year->readingYear(shownYear); },
               [this](core::Result<model::ReadingYear> found) {
                 if (!found) return void(error = readable(found.error()));
                 year = std::move(*found);
                 error = std::nullopt;
               }) {}

void ReadingYearModel::setGoal(std::optional<std::uint32_t> books, Action stored) {
  // A second call during a save is dropped, and its `stored` never runs.
  if (isSaving.peek()) return;
  isSaving = true;
  job_.run(library.clients.reading_year->setReadingGoal(shownYear, books),
           [this, stored = std::move(stored)](const core::Result<void>& done) {
             // Cleared before the result is looked at, so that a failed save can be tried again.
             isSaving = false;
             if (!done) return void(error = firstIssue(done.error()));
             refresh_.changing()();
             // Runs only after success; a failure leaves through `error` above.
             stored();
           });
}

void showReadingGoal(LibraryModel& library) {
  // Must come first, since the model uses this client without a check.
  if (!library.clients.reading_year) return;
  const auto year = std::make_shared<ReadingYearModel>(library);
  year->load();
  library.get<ReadingBoardModel>().goal = year;
}

}  // namespace app
