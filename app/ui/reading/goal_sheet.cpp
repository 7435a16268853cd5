/*
 * Lets the reader set, change or remove the number of books to read in the shown year. A pick
 * lives in the sheet until Save or Remove Goal passes it to the model, together with the action
 * that closes the sheet. While the model is saving, Save is disabled and the sheet stays open.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/work_tile.h"
#include "app/ui/reading/views.h"
#include "app/ui/reading/year.h"

namespace app {

View ReadingGoalSheet::body() const {
  // Empty both when the year has not been loaded and when it has no goal; Remove Goal is then not
  // offered.
  const auto stored = *model->year ? model->year->goal : std::nullopt;
  // The pick comes first, then the stored goal, then 12. With 20 stored the sheet starts at 20,
  // and one step up makes it 21.
  const auto goal = std::uint32_t(chosen.get().value_or(stored.value_or(12)));
  const Action close = dismiss;
  const View stepper = Stepper(Text(counted(goal, "book")).serif(Title).equalDigits(),
                               {[goal] { return double(goal); }, [this](double books) { chosen = books; }}, 1, 999);
  return ReadingSheet(
             "Reading Goal",
             {FormField("Books to read in " + std::to_string(model->shownYear), stepper.tag("goal")),
              // On the desktop nothing else shows it.
              If(*model->year,
                 [](const model::ReadingYear& year) {
                   return DetailText(
                       lineOf({counted(year.finished.size(), "book") + " read so far", pace_text(year.pace)}));
                 }),
              Text("Your goal syncs to all your devices. Books count when you mark them read with a date in this year.")
                  .font(Caption)
                  .color(QvlColor::inkSecondary)
                  .fixed(false, true),
              If(*model->error, IssueLabel)},
             {If(stored,
                 [&] {
                   // An empty goal means removal; the stepper cannot express it, as it starts at
                   // 1.
                   return Button("Remove Goal", [this, close] { model->setGoal({}, close); }, ButtonRole::destructive);
                 }),
              Spacer(), Button("Cancel", close, ButtonRole::cancel),
              Button(
                  "Save", [this, goal, close] { model->setGoal(goal, close); }, ButtonRole::standard)
                  .disabled(model->isSaving)})
      .keepOpen(model->isSaving);
}

}  // namespace app
