/*
 * Declares the widgets' views and the table that lists each kind with its texts, sizes and view.
 */
#pragma once
#include "app/ui/widgets/pieces.h"
#include "app/ui/widgets/timelines.h"

namespace widgets {

View CurrentlyReadingView(const ReadingEntry&, const Stage&);
View DailyHighlightView(const HighlightEntry&, const Stage&);
View ReadingGoalView(const GoalEntry&, const Stage&);

struct WidgetKind {
  std::string id, name, description;
  std::vector<WidgetFamily> families;
  // Takes the whole Entries, so that views of different entry types share one signature.
  View (*view)(const Entries&, const Stage&);
};
const std::vector<WidgetKind>& widgetKinds();  // in the gallery's order

}  // namespace widgets
