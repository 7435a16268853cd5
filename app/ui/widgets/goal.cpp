/*
 * Draws the year's reading goal: a ring that fills with the percentage, the number of books read
 * inside it and a caption below. ReadingGoalView settles whether the figures must be hidden and
 * tells ring, which then leaves out the arc.
 */
#include <algorithm>

#include "app/ui/widgets/views.h"

namespace widgets {

using namespace WidgetPalette;

static View ring(const model::WidgetGoal& goal, bool hidden) {
  // 130 percent gives 1.3 and is capped to a full circle; a missing percentage counts as 0.
  // Without a target, or while hidden, the fraction is 0 and only the track is drawn.
  const double fraction = goal.target && !hidden ? std::min(goal.percent.value_or(0) / 100.0, 1.0) : 0;
  const std::string below = goal.target ? "of " + std::to_string(*goal.target) : goal.read == 1 ? "book" : "books";
  return ZStack({Stroked(circle(), track, {.width = 8}),
                 If(fraction > 0, [&] { return Stroked(arc(0, fraction), accent, {.width = 8, .round = true}); }),
                 VStack({.gap = 0}, {Text(std::to_string(goal.read)).font(Title2, Weight::semibold).equalDigits(),
                                     Text(below).font(Caption2).color(inkSecondary)})})
      .frame(76, 76);
}

View ReadingGoalView(const GoalEntry& entry, const Stage& stage) {
  if (!entry.goal) return widgetBackground(stage, WidgetSignedOut("target"));
  const model::WidgetGoal& goal = *entry.goal;
  const bool hidden = stage.isLocked && hides_books(entry.privacy);
  // The pace goes before the summary, which is used only when there is a target.
  const std::string caption = goal.pace.value_or(goal.target ? goal.summary : "No goal set");
  const View content =
      VStack({.gap = 6, .align = Leading},
             {WidgetHeader(std::to_string(goal.year) + " Goal", "target"), Spacer(), ring(goal, hidden).fillWidth(),
              Spacer(), Text(caption).font(Caption).color(inkSecondary).lines(1).fillWidth()})
          .redacted(hidden);
  return WidgetLink(stage, goal.link, spokenAs(goal.accessibility_label, hidden, widgetBackground(stage, content)));
}

}  // namespace widgets
