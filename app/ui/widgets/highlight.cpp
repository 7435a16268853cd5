/*
 * Shows a highlight from the day's review, or how the review stands when there is no highlight.
 * DailyHighlightView chooses: no day gives the signed-out view, a day with a highlight goes to
 * passage, and one without goes to status. Once there is a day, the whole widget is a single link.
 */
#include "app/ui/widgets/views.h"

namespace widgets {

using namespace WidgetPalette;

// day.highlight must be present, as it is dereferenced unchecked; DailyHighlightView tests it
// first.
static View passage(const model::WidgetReviewDay& day, WidgetFamily family, bool hidden) {
  const model::WidgetHighlight& highlight = *day.highlight;
  // Medium is as low as small, 170, but sets the passage in a larger style, hence 4 lines against
  // 5; large is 382 high and takes 10. The day's status and the authors are left out of small, and
  // the note appears in large alone.
  const bool small = family == WidgetFamily::small, large = family == WidgetFamily::large;
  const auto aside = [](const std::string& words, TextStyle style, int lines) {
    return Text(words).font(style).color(inkSecondary).lines(lines);
  };
  return VStack({.gap = small ? 6.0 : 10.0, .align = Leading},
                {HStack({WidgetHeader(small ? "Highlight" : "Daily Highlight", "quote.opening"), Spacer(4),
                         If(!small, [&] { return aside(day.status, Caption2, 1); })}),
                 Text(highlight.text)
                     .serif(large   ? Title3
                            : small ? Footnote
                                    : Callout)
                     .lines(large   ? 10
                            : small ? 5
                                    : 4)
                     .shrink(0.85)
                     .redacted(hidden),
                 If(large && highlight.note, [&] { return aside(*highlight.note, Callout, 3).redacted(hidden); }),
                 Spacer(),
                 VStack({.gap = 1, .align = Leading}, {Text(highlight.title).font(Caption, Weight::semibold).lines(1),
                                                       If(!small && !highlight.authors.empty(),
                                                          [&] { return aside(highlight.authors, Caption, 1); })})})
      .fill(TopLeading);
}

static View status(const model::WidgetReviewDay& day) {
  return VStack({.gap = 4, .align = Leading},
                {WidgetHeader("Daily Highlight", "quote.opening"), Spacer(8),
                 Icon(day.total > 0 ? "checkmark.circle" : "text.quote").font(Title2).color(accent),
                 Text(day.status).font(Subheadline, Weight::medium)})
      .fill(Leading);
}

View DailyHighlightView(const HighlightEntry& entry, const Stage& stage) {
  if (!entry.day) return widgetBackground(stage, WidgetSignedOut("quote.opening"));
  // Both must hold: the screen is locked and the privacy setting covers highlights. On an unlocked
  // screen nothing is redacted.
  const bool hidden = stage.isLocked && hides_highlights(entry.privacy);
  const View content = entry.day->highlight ? passage(*entry.day, stage.family, hidden) : status(*entry.day);
  return WidgetLink(stage, entry.day->link, widgetBackground(stage, content).combine());
}

}  // namespace widgets
