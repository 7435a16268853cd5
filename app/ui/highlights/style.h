#pragma once
// The small views and texts that all screens of highlights share.

#include "app/ui/design/highlight_colours.h"
#include "app/ui/highlights/model.h"

namespace app {

// Tinted as by a marker. Of a highlight without a passage, its note.
View HighlightPassage(const model::Highlight&, TextStyle, Weight = Weight::automatic, int lines = 0);
View HighlightEyebrow(const std::string& text, Color = QvlColor::inkSecondary);
View HighlightNoteBox(const std::string& note);
View HighlightRail(double gap, Views);  // scrolls sideways
View HighlightCover(const model::Highlight&, const HighlightsModel::Source&, double width);
View HighlightsNoMatch(HighlightsModel&);  // in place of an empty list

struct HighlightFilterChips {
  HighlightsModel& model;
  bool showsFavourites = true;
  View body() const;
};

// When and where dates are read.
struct DateFrame {
  std::int64_t now = 0;                         // milliseconds since 1970
  std::string zone{};                           // empty: this computer's
  static DateFrame of(const HighlightsModel&);  // within a body
};

// These give an empty text for what is absent or cannot be read.
std::string highlightDateLabel(const model::Highlight&, const DateFrame&);     // "Mar 2", "Mar 2, 2025"
std::string highlightRelativeDate(const model::Highlight&, const DateFrame&);  // "3 days ago"
std::string relativeDate(const std::optional<std::string>& time, const DateFrame&);
std::string highlightPlace(const model::Highlight&);  // "Page 12"
std::string highlightChapter(const model::Highlight&);

std::string highlightMetaLine(const model::Highlight&, const DateFrame&, bool includeDate);  // "42% · note · #sea"
std::string sourceLine(const model::Highlight&, const HighlightsModel::Source&);             // "Emma · Chapter 3"
std::string colourDisplayName(const std::optional<std::string>& colour);
std::string dotted(std::vector<std::string> parts);  // those that are not empty, with " · " between

}  // namespace app
