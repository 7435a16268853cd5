/*
 * Holds the table of widget kinds that the gallery lists and that saved places are matched
 * against. Each view function takes its own part out of the shared Entries.
 */
#include "app/ui/widgets/views.h"

namespace widgets {

// The list is static because placed widgets and gallery buttons keep references to its elements.
const std::vector<WidgetKind>& widgetKinds() {
  using enum WidgetFamily;
  // The ids are written to the places file; a changed one no longer matches there, and restore()
  // passes over that widget.
  static const std::string prefix = "app.quarrendel.Quarrendel.widget.";
  static const std::vector<WidgetKind> kinds{
      {prefix + "currently-reading",
       "Currently Reading",
       "Your books in progress.",
       {small, medium, large},
       [](const Entries& all, const Stage& stage) { return CurrentlyReadingView(all.reading, stage); }},
      {prefix + "daily-highlight",
       "Daily Highlight",
       "A highlight from today's review.",
       {small, medium, large},
       [](const Entries& all, const Stage& stage) { return DailyHighlightView(all.highlight, stage); }},
      {prefix + "reading-goal",
       "Reading Goal",
       "This year's books against your goal.",
       {small},
       [](const Entries& all, const Stage& stage) { return ReadingGoalView(all.goal, stage); }},
  };
  return kinds;
}

}  // namespace widgets
