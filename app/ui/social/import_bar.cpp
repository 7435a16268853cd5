/*
 * Draws the bar that tells of an import outside its sheet. It reads the summary in ImportModel and
 * keeps nothing itself; its buttons open the sheet or dismiss the bar.
 */
#include "app/ui/design/looks.h"
#include "app/ui/social/import.h"
#include "core/model/social/import_texts.h"

namespace app {

static std::string statusLine(const model::ImportSummary& summary) {
  if (model::is_active(summary))
    return model::import_paused_text(summary).value_or(model::import_progress_line(summary));
  // The bar has room for one line, so the first count stands for them all. Without counts it gives
  // the reason, and without that an empty text.
  const std::vector<std::string> lines = model::import_count_lines(summary);
  return lines.empty() ? summary.reason.value_or("") : lines[0];
}

View ReadingImportBar::body() const {
  // Has to come first: showsBanner() is false without a summary, which the next line reads
  // untested.
  if (!import.showsBanner()) return {};
  const model::ImportSummary& summary = **import.summary;
  const bool isActive = model::is_active(summary), hasFailed = summary.state == model::ImportState::failed;
  const View top = HStack(
      {Icon(hasFailed ? "exclamationmark.triangle" : "square.and.arrow.down").silent(),
       Text(model::import_headline(summary)).weight(Weight::semibold).lines(1), Spacer(), If(!isActive, [&] {
         // Only an ended import can be dismissed, as showsBanner() ignores a dismissal while one
         // is active.
         return Button(Icon("xmark"), [this] { import.dismissBanner(); }).buttonLook(PlainButton).label("Dismiss");
       })});
  const View open = Text(isActive ? "Show Import" : "See What Was Imported").weight(Weight::semibold);
  const View bar =
      VStack({.gap = 6, .align = Leading},
             {top, If(import.isRunning(), [&] { return ProgressBar(import.progress()).tint(QvlColor::accent); }),
              Text(statusLine(summary)).fixed(false, true),
              Button(open.color(QvlColor::accent), [this] { import.open(); }).buttonLook(PlainButton)});
  return SidebarBar(bar, "Reading history import", "reading-import-bar");
}

}  // namespace app
