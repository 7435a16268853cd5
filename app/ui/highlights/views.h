#pragma once
// The screens of highlights. Each part is in the file of its name.

#include "app/ui/design/looks.h"
#include "app/ui/highlights/review_model.h"

namespace app {

// window.cpp: the list, and the selected one beside it
struct HighlightsView {
  HighlightsModel& model;
  View body() const;
};
View HighlightsTools(HighlightsModel&);

// row.cpp
struct HighlightRow {
  HighlightsModel* model;
  model::Highlight highlight;
  View body() const;
  bool operator==(const HighlightRow&) const = default;
};
View HighlightMenuItems(HighlightsModel&, const model::Highlight&);
View HighlightsExportMenu(HighlightsModel&, const View& label = Label("Export", "square.and.arrow.down.on.square"));
Action showHighlightsOf(LibraryModel&, const core::Id& book);

// In the inspector: the first of a book. Nothing while it has none.
View BookHighlightsSection(LibraryModel&, const core::Id& book);

// detail.cpp. Give it the highlight's id.
struct HighlightDetailView {
  HighlightsModel& model;
  model::Highlight highlight;
  State<std::string> newTag{}, typedNote{};
  State<bool> noteFocused{false}, confirmDelete{false};
  View body() const;
};

// sheets.cpp
Modifier HighlightsChrome(HighlightsModel&);  // the sheets, the import's bar and the alert of errors
Modifier highlightErrors(HighlightsModel&);   // only that alert

// review.cpp
struct DailyReviewView {
  ReviewModel& model;
  View body() const;
};
View DailyReviewTools(ReviewModel&);

}  // namespace app
