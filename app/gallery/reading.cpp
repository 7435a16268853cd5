// The year of reading, and the sheets for goal, progress and shelf.
#include "app/gallery/gallery.h"
#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/views.h"
#include "app/ui/reading/year.h"

namespace gallery {
namespace {

// Puts the content of a sheet on a card in the page, so it can be seen without opening it.
View asSheet(const View& content) {
  return content.background(QvlColor::paper, QvlShape::card)
      .border(QvlColor::rule, 1, QvlShape::card)
      .limit({.max_w = 440});
}

// Stores the year in the sample service and in the returned model. A second call with the same
// number replaces the stored year, so the callers use 2025, 2024 and 2023. Without a goal the pace
// is no_goal.
std::shared_ptr<ReadingYearModel> sampleYear(Gallery& gallery, int number, std::optional<std::uint32_t> goal) {
  model::ReadingYear& year =
      gallery.fakes.reading_year.years[number] = {.year = number,
                                                  .goal = goal,
                                                  .pace = {goal ? model::GoalPace::ahead : model::GoalPace::no_goal, 2},
                                                  .by_month = {2, 1, 0, 3, 1, 2},
                                                  .reading_now = 2,
                                                  .want_to_read = 14,
                                                  .read_all_time = 131};
  // Stops at nine books to agree with by_month, where 2 + 1 + 0 + 3 + 1 + 2 is 9. A smaller
  // library gives fewer.
  for (const model::BookSummary& book : gallery.fakes.library.books)
    if (year.finished.size() < 9)
      year.finished.push_back({book.id, true, book.metadata.title, std::to_string(number) + "-06-12"});
  const auto model = std::make_shared<ReadingYearModel>(*gallery.library, number);
  // Copied in directly, so the model has its year without waiting for a load.
  model->year = year;
  return model;
}

// The card and the goal sheet hold the same year model, so both work on one goal.
struct YearCard {
  State<std::shared_ptr<ReadingYearModel>> year;
  State<bool> editing{false};
  View body() const {
    return View(ReadingYearCard{year, [this] { editing = true; }, [] {}})
        .limit({.max_w = 440})
        .sheet(editing.bind(), [this] { return ReadingGoalSheet{year}; }, {.width = 440});
  }
};

}  // namespace

// The first and last examples share one model.
View Years(Gallery& gallery) {
  const auto year = sampleYear(gallery, 2025, 14);
  return examples({{"With a goal", YearCard{year}},
                   {"Without a goal", YearCard{sampleYear(gallery, 2024, {})}},
                   {"Finished books", View(PhoneYearView{year}).limit({.max_w = 440}).frame(Ideal, 360)}});
}

View GoalSheet(Gallery& gallery) {
  return examples({{"Goal", asSheet(ReadingGoalSheet{sampleYear(gallery, 2023, 14)})}});
}

// Needs at least one book in the sample library. The callback stores nothing and answers with the
// profile_required error, so the sheet can be seen handling a refusal.
View ProgressSheet(Gallery& gallery) {
  const auto update = std::make_shared<ProgressUpdateModel>(
      *gallery.library, subjectOf(gallery.fakes.library.books.front()), 42, [](auto...) -> core::Call<void> {
        return core::Result<void>(std::unexpect, core::CoreError::profile_required());
      });
  return examples({{"Progress", asSheet(ProgressUpdateSheet{update})}});
}

View ShelfSheet(Gallery& gallery) {
  PhoneShelfSheet sheet{.library = *gallery.library,
                        .subject = subjectOf(gallery.fakes.library.books.front()),
                        .current = model::Shelf::reading,
                        .select = [](auto) {},
                        .updateProgress = [] {}};
  // Columns without a status stand for no shelf to choose, so they are left out.
  for (const model::BoardColumn& column : model::reading_columns())
    if (column.status) sheet.options.push_back(column.status);
  return examples({{"Shelf", asSheet(sheet)}});
}

}  // namespace gallery
