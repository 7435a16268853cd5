/*
 * Draws a passage with its source beneath and an accent bar at its leading edge. A spoiler is
 * replaced by a notice, and the source becomes a button when there is an action to open the work.
 */
#include "app/ui/social/quote_block.h"

#include "app/ui/design/texts.h"

namespace app {

View QuoteBlock::body() const {
  const View passage =
      spoiler ? Label("This passage is a spoiler", "eye.slash").font(Subheadline).color(QvlColor::inkSecondary)
              : If(text, [](const std::string& words) {
                  return Text(inQuotes(words)).serif(Quote).italic().color(QvlColor::ink).fixed(false, true);
                });
  // The service's attributions bring their dash and their place with them.
  std::vector<Run> source{{.text = attribution.starts_with("—") ? attribution : "— " + attribution}};
  // Avoids naming the place twice: "Emma" with "p. 12" becomes "— Emma · p. 12", while "— Emma, p.
  // 12" stays as it is.
  if (location && !attribution.contains(*location))
    source.push_back({.text = " · " + *location, .color = QvlColor::inkSecondary});
  const View from = Text(std::move(source)).font(Caption, Weight::medium).color(QvlColor::inkSecondary);
  return VStack({.gap = 12, .align = Leading},
                {passage, openWork ? Button(from, openWork).buttonLook(PlainButton) : from})
      .textAlign(Leading)
      .padding(Leading, 16)
      .overlay(Filled(capsule(), QvlColor::accent.opacity(0.75)).frame(3), Leading, false);
}

}  // namespace app
