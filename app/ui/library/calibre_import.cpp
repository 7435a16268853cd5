/*
 * Runs an import from calibre and draws its bar below the sidebar. The model's `state` ties both
 * together: `read` and `start` put progress in it while their job runs, and the bar takes its
 * fraction, summary, button and failures from it. An import goes from a found or chosen folder
 * through `read`, which asks what the calibre library holds, to `start`, which brings the books.
 * Both refuse to begin while `state` holds progress, so `read` has to clear it before it hands
 * over to `start`.
 */
#include "app/ui/library/calibre_import.h"

#include <algorithm>
#include <filesystem>
#include <ranges>

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/leave_question.h"

namespace app {

using interface::CalibreImportReport;
using interface::CalibreProgress;

// Opens two layers, the optional and the variant in it. Null means that there is no import or that
// its outcome is of another kind, so callers test the pointer.
template <class T>
static const T* stateAs(const CalibreImportModel& model) {
  return *model.state ? std::get_if<T>(&**model.state) : nullptr;
}

static std::string progressLine(const CalibreProgress& progress) {
  if (progress.total == 0) return "Reading your calibre library…";
  // Counts the book in work, not those finished, and stops at the total: of 5, 0 done reads "1 of
  // 5" and 5 done still "5 of 5". The return above keeps `total - 1` from being taken of zero.
  const std::string count =
      std::to_string(std::min(progress.done, progress.total - 1) + 1) + " of " + std::to_string(progress.total);
  using enum interface::CalibreStage;
  switch (progress.stage) {
    case uploading: return "Uploading " + count + (progress.title ? " · " + *progress.title : "");
    case applying: return "Adding calibre’s details · " + count;
    case ratings: return "Bringing your ratings…";
    case done: break;
  }
  return "Finishing…";
}

static std::string reportLine(const CalibreImportReport& report) {
  // Widened before the addition, so that the sum can't overflow a narrower counter.
  const std::uint64_t added = std::uint64_t(report.added) + report.matched;
  std::string line = added == 0 && report.skipped > 0 ? "Everything was already here."
                                                      : "Added " + counted(added, "book") + " from calibre.";
  if (report.skipped > 0) line += " Changes to books that came before aren’t brought.";
  if (report.no_file > 0) line += ' ' + counted(report.no_file, "book has", "books have") + " no readable file there.";
  if (report.marked_read > 0) line += ' ' + counted(report.marked_read, "book") + " on your Read shelf.";
  if (report.ratings_added > 0) line += ' ' + counted(report.ratings_added, "rating") + ", private.";
  if (report.ratings_waiting > 0)
    line += ' ' + counted(report.ratings_waiting, "more rating") + " will fit within the hour: import again then.";
  if (report.ratings_note) line += ' ' + *report.ratings_note;
  if (!report.failed.empty()) line += ' ' + counted(report.failed.size(), "book") + " couldn’t be added.";
  return line;
}

CalibreImportModel::CalibreImportModel(LibraryModel& library)
    : library_(library), client_(*library.clients.calibre), refresh_(library.surroundings.after) {
  library.get<LeaveQuestion>().addWork([this]() -> std::optional<Unsaved> {
    if (!isRunning()) return {};
    return Unsaved{"The rest of your calibre library comes when you import it again.", {}, importWords};
  });
}

bool CalibreImportModel::isRunning() const { return stateAs<CalibreProgress>(*this); }

double CalibreImportModel::fraction() const {
  const auto* const progress = stateAs<CalibreProgress>(*this);
  // 3 of 12 gives 0.25. A total of zero, as while the library is still being read, gives 0 instead
  // of a division by zero.
  return progress && progress->total > 0 ? double(progress->done) / progress->total : 0;
}

std::string CalibreImportModel::summary() const {
  if (const auto* const progress = stateAs<CalibreProgress>(*this)) return progressLine(*progress);
  if (const auto* const report = stateAs<CalibreImportReport>(*this)) return reportLine(*report);
  if (const auto* const error = stateAs<core::CoreError>(*this)) return readable(*error);
  // The three other kinds have returned above, so a state that is still set here is Stopped.
  return *state ? "Import stopped. Books already added stay; import again to continue." : "";
}

void CalibreImportModel::importFromCalibre() {
  if (isRunning()) return;
  const auto found = client_.findCalibreLibraries();
  // With `false`, `read` asks for another folder when this library has nothing new. A folder that
  // the reader picked is passed with `true` and goes on regardless.
  if (!found.empty() && client_.canRead(found.front().path)) return read(found.front().path, false);
  chooseFolder([this](const std::string& path) { read(path, true); });
}

void CalibreImportModel::chooseFolder(std::function<void(const std::string&)> chosen, const std::string& title) {
  const auto found = client_.findCalibreLibraries();
  library_.surroundings.desktop.openFiles(
      {.title = title, .folder = true, .name = found.empty() ? client_.home() : found.front().path},
      [alive = library_.weak_from_this(), chosen = std::move(chosen)](const std::vector<std::string>& folders) {
        // The dialog may be answered after the library is gone, and then the lock fails. When it
        // succeeds, it keeps the library alive while `chosen` runs.
        const auto library = alive.lock();
        if (library && library->account.isReady() && !folders.empty()) chosen(folders.front());
      });
}

void CalibreImportModel::begin(const std::string& path) {
  // The empty part adds a closing separator where there is none, and `parent_path` takes it off
  // again: "/books/Calibre" and "/books/Calibre/" both give "Calibre". Without this the second
  // would give an empty name.
  libraryName = (std::filesystem::path(path) / "").parent_path().filename().string();
  // From here on `isRunning` is true, before the job has reported anything, so a second import
  // can't slip in.
  state = CalibreProgress{};
}

void CalibreImportModel::read(const std::string& path, bool isWanted) {
  if (isRunning()) return;
  begin(path);  // on a slow disk it takes a while
  job_.run(client_.calibreLibraryInfo(path), [=, this](const core::Result<interface::CalibreLibraryInfo>& info) {
    // Books that were refused last time don't count as new. With 10 importable, 7 imported and 3
    // refused, 10 < 10 is false and the reader is asked; with none refused, 7 < 10 begins. A path
    // not met before counts as 0 refused.
    const bool begins = info && (isWanted || info->imported + refused_[path] < info->importable);
    if (!begins) library_.reload(LibraryModel::models);  // what waits for the import's end goes on
    if (!info && info.error().is_cancelled()) return void(state = Stopped{});
    // Must come before `start` and before the folder question: both lead to a check of
    // `isRunning`, which would still see the progress that `begin` set and return without doing
    // anything.
    state = std::nullopt;
    if (!info) return library_.account.presentError(info.error());
    if (!begins)
      return chooseFolder([this](const std::string& other) { read(other, true); },
                          "“" + *libraryName +
                              "” has no new books. Choose another calibre library, or the same again for its ratings.");
    // Ratings need a reader profile. Without one the report says so.
    start(path, info->read_columns, library_.clients.social && info->rated > 0);
  });
}

void CalibreImportModel::start(const std::string& path, const model::CalibreReadColumns& columns, bool ratings) {
  if (isRunning() || !library_.account.isReady()) return;
  begin(path);
  // Each report replaces the state, but the timer is started only if it isn't running. Otherwise a
  // steady stream of reports would keep putting the refresh off.
  const auto report = job_.report<CalibreProgress>([this](const CalibreProgress& progress) {
    state = progress;
    // A book that was added comes into the library with a sync.
    if (!refresh_.isRunning())
      refresh_.start(Imports::refreshPause, [this] { library_.sync.background(Imports::refreshPause, [] {}); });
  });
  const auto ended = [this, path](core::Result<CalibreImportReport> end) {
    refresh_.cancel();
    // Read before the next line moves the report away. An import that added 0 and failed on 3
    // keeps 3; one that added something resets the number to 0. After an error or a stop the
    // earlier number stays.
    if (end) refused_[path] = end->added + end->matched == 0 ? end->failed.size() : 0;
    // Cancelling arrives as an error too, but is kept apart as Stopped, so that the summary tells
    // how to continue instead of showing a failure.
    state = end ? Outcome(*std::move(end)) : end.error().is_cancelled() ? Outcome(Stopped{}) : Outcome(end.error());
    // Also after an error or a stop, since books added until then stay.
    if (library_.account.isReady()) library_.sync.settleInBackground();
  };
  job_.run(client_.importCalibreLibrary(path, columns, ratings, report), ended);
}

// Leaves `state` alone: it becomes Stopped when the job ends with a cancelled error, in `read` or
// in `start`.
void CalibreImportModel::cancel() { job_.cancel(); }

void CalibreImportModel::dismiss() {
  // Clearing the state of a running import would make `isRunning` false and let another begin
  // beside it.
  if (!isRunning()) state = std::nullopt;
}

static View Failures(const std::vector<interface::CalibreFailure>& failed) {
  constexpr std::size_t most = 50;
  // Lists the first 50 at most, while the summary counts them all.
  const View rows = ForEach(failed | std::views::take(most), [](const interface::CalibreFailure& book) {
    // Isolated, or a title that runs from right to left would turn the message round.
    return Text("\u2068" + book.title + "\u2069: " + book.message)
        .font(Caption2)
        .fixed(false, true)
        .label(book.title + ": " + book.message);
  });
  const View list = VStack({.gap = 4, .align = Leading}, {rows}).fillWidth(Leading);
  return Scroll(list).limit({.max_h = 140}).fixed(false, true);  // so that the sidebar keeps its room
}

View CalibreImportBar::body() const {
  if (!*model.state) return {};
  const bool isRunning = model.isRunning();
  const char* const name = isRunning ? "Stop Import" : "Dismiss";
  // The press keeps to what the button said when it was made, since `isRunning` is copied into it.
  const View end = Button(Icon(isRunning ? "xmark.circle" : "xmark"),
                          [this, isRunning] { isRunning ? model.cancel() : model.dismiss(); })
                       .buttonLook(PlainButton)
                       .label(name)
                       .tooltip(name);
  const View top = HStack(
      {Icon("books.vertical").silent(),
       Text("calibre: " + *model.libraryName).weight(Weight::semibold).lines(qvlLargeText() ? 2 : 1), Spacer(), end});
  const auto* const report = stateAs<CalibreImportReport>(model);
  const View bar = VStack(
      {.gap = 6, .align = Leading},
      {top, If(isRunning, [this] { return ProgressBar(model.fraction()).tint(QvlColor::accent).label("Imported"); }),
       Text(model.summary()).equalDigits().lines(isRunning ? 2 : 0).fixed(false, true).tag("calibre-import-summary"),
       If(report && !report->failed.empty(),
          [&] { return Disclosure("What couldn’t be added", showsFailures.bind(), Failures(report->failed)); })});
  return SidebarBar(bar, "Import from calibre", "calibre-import-bar");
}

}  // namespace app
