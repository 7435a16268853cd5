/*
 * Tells at the foot of the sidebar how importing and syncing stand. SyncStatusBar picks one state
 * from the import, the sync run and the pending counts, and bar() gives it its shape. Changes that
 * the service refused get a bar of their own above that one. The buttons call back into the
 * library's models to cancel or to retry.
 */
#include "app/ui/design/texts.h"
#include "app/ui/window/views.h"

namespace app {

static std::string progressText(const std::optional<model::Progress>& progress) {
  if (!progress) return "Syncing…";
  using Phase = model::Progress::Phase;
  const char* text = "";
  switch (progress->phase) {
    case Phase::pushing: text = "Sending changes"; break;
    case Phase::pulling: text = "Fetching changes"; break;
    case Phase::hashing: text = "Hashing"; break;
    case Phase::uploading: text = "Uploading"; break;
    case Phase::finishing: text = "Finishing"; break;
    case Phase::scanning: text = "Reading device"; break;
    case Phase::transferring: text = "Copying"; break;
    case Phase::converting: text = "Converting"; break;
    case Phase::downloading: text = "Downloading"; break;
    case Phase::done: text = "Done"; break;
  }
  // A missing total and a total of 0 both leave the phase alone, as in "Hashing"; with 3 done of
  // 12 it reads "Hashing 3/12".
  if (!progress->total.value_or(0)) return text;
  return std::string(text) + ' ' + std::to_string(progress->done) + '/' + std::to_string(*progress->total);
}

// An icon or progress, what it means, and perhaps a button. A long text takes a second line, but no number alone.
static View bar(const View& icon, const std::string& text, const View& button = {}) {
  std::string shown = text;
  // No-break spaces hold "3 of 12" together when the line wraps; 4 is the length of " of ". The
  // label below gets the text without them.
  if (const std::size_t of = text.find(" of "); of != text.npos) shown.replace(of, 4, "\u00A0of\u00A0");
  return HStack({.gap = 8}, {icon, Text(shown).equalDigits().lines(qvlLargeText() ? 0 : 3).fillWidth(Leading), button})
      .font(Caption)
      .color(QvlColor::inkSecondary)
      .padding(Horizontal, 20)
      .padding(Vertical, 6)
      .limit({.min_h = 36})
      .combine()
      .label(text);
}

static View stopButton(const char* name, Action stop) {
  return Button(Icon("xmark.circle"), std::move(stop)).buttonLook(PlainButton).label(name).tooltip(name);
}

// What the service refused stays here until the reader tries again.
static View refused(LibraryModel& library, const model::PendingSummary& pending) {
  const std::string why = pending.last_error.value_or("");
  return bar(Icon("exclamationmark.icloud").color(QvlColor::orange).silent(),
             counted(pending.parked, "change") + " couldn't be synced",
             Button("Try Again", [&library] { library.sync.retryParked(); }).controlSize(ControlSize::mini))
      .tooltip(why)
      .hint(why);
}

View SyncStatusBar::body() const {
  SyncRuns& sync = library.sync;
  const model::PendingSummary& pending = sync.pending;
  const auto& importing = library.imports.importing.get();
  // The first state that applies wins, in the order import, running sync, failure, queued changes.
  // With parked changes and nothing else to tell, this stays empty, so "Up to date" never stands
  // below a refusal.
  View now;
  // The percentage of the current book counts as a part of one: 2 done and 50 percent of the next,
  // out of 4, fill 2.5 / 4 = 0.625. A total of 0 is divided as 1.
  if (importing)
    now = bar(ProgressBar((double(importing->done) + importing->percent / 100.0) /
                          double(std::max<std::size_t>(importing->total, 1)))
                  .frame(60),
              "Importing " + std::to_string(importing->done) + " of " + std::to_string(importing->total) +
                  (importing->waits ? " · waiting for the service" : ""),
              stopButton("Cancel Import", [this] { library.imports.cancel(); }));
  else if (sync.isSyncing)
    now = bar(Spinner().controlSize(ControlSize::small).silent(), progressText(sync.progress),
              stopButton("Cancel", [this] { library.sync.cancel(); }));
  else if (sync.hasFailed)
    now = bar(Icon("exclamationmark.icloud").color(QvlColor::orange).silent(),
              pending.queued > 0 ? "Couldn't sync " + counted(pending.queued, "change") : "Couldn't sync");
  else if (pending.queued > 0)
    now = bar(Icon("icloud.and.arrow.up").silent(), counted(pending.queued, "change") + " to sync");
  else if (pending.parked == 0)
    now = bar(Icon("checkmark.icloud").silent(), "Up to date");
  return VStack({.gap = 0}, {If(pending.parked > 0, [&] { return refused(library, pending); }), now});
}

}  // namespace app
