/*
 * Takes an import from the chosen file to its finished rows. readFile() previews the file,
 * upload() sends it, and show() puts an import on view, whether it comes from the upload, a lookup
 * or a retry. follow() then takes reports round after round while it runs, and loadRows() fetches
 * rows when it does not. Three runners keep the calls apart: reading_ for the preview, looking_
 * for finding an import, watching_ for following it and loading its rows. Changes run through
 * change(), one at a time, guarded by isWorking.
 */
#include "app/ui/social/import_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/calibre_import.h"
#include "app/ui/library/posts.h"
#include "core/model/social/import_texts.h"

namespace app {

using core::Result;
using model::ImportedRow;
using model::ImportOutcome;
using model::ImportState;
using model::ImportSummary;

constexpr char keptDismissed[] = "import.dismissedBar";

// The ratings that calibre brings are told by its own bar.
static const interface::CalibreImportReport* calibreReport(LibraryModel& library) {
  // Tested before CalibreImportModel is asked for, here and in isFromCalibre().
  if (!library.clients.calibre) return nullptr;
  const auto& state = library.get<CalibreImportModel>().state.peek();
  return state ? std::get_if<interface::CalibreImportReport>(&*state) : nullptr;
}

static bool isFromCalibre(LibraryModel& library, const core::Id& import) {
  // Until there is a report, no id can be compared, so any import that turns up while calibre's is
  // running is taken for its own. Afterwards only the id in the report counts.
  const auto* const report = calibreReport(library);
  return report ? report->ratings_import_id == import
                : library.clients.calibre && library.get<CalibreImportModel>().isRunning();
}

// Made from the import's id, so that the toast can be withdrawn once the sheet is shown.
static std::string toastOf(const ImportSummary& finished) { return "import-finished-" + finished.id.text(); }

ImportModel::ImportModel(LibraryModel& library)
    : social(library.get<SocialModel>()),
      client_(*library.clients.community),
      dismissed_(library.surroundings.preferences.get(keptDismissed)),
      listening_(library.onEvent([this](const model::LiveEvent& event) { heard(event); })) {
  path.react([this] { readFile(); });
  format.react([this] { readFile(); });
  filter.react([this] { listing_.edit([this](Listing& listing) { sift(listing); }); });
  dismissed_.react([this] { social.library.surroundings.preferences.set(keptDismissed, dismissed_.peek()); });
  shownIn.react([this] {
    const auto& now = summary.peek();
    if (now) social.library.toasts.withdraw(toastOf(*now));  // what it would lead to
    // Closing the sheet looks nothing up. Opening it in the settings may replace an ended import
    // with calibre's ratings, but never an active one; in the library that happens only if there
    // is no import yet.
    const auto* const calibre = shownIn.peek() == Window::none ? nullptr : calibreReport(social.library);
    if (!calibre || !calibre->ratings_import_id || !calibre->ratings_note) return;
    // Its bar sends the reader to the settings to check its ratings.
    if (!now || (shownIn.peek() == Window::settings && !model::is_active(*now))) lookAt(*calibre->ratings_import_id);
  });
}

// --- The file

void ImportModel::chooseFile() {
  social.library.surroundings.desktop.openFiles(
      {.title = "Choose CSV File", .endings = {"csv", "txt"}},
      [this, library = social.library.weak_from_this()](const std::vector<std::string>& paths) {
        // The dialog may answer late. The library is tested before anything of `this` is touched,
        // and the step because an upload may have begun or an import may be on view.
        if (!library.expired() && !paths.empty() && step.peek() == Step::pick)
          path.edit([&](std::string& chosen) { chosen = paths[0]; });
      });
}

void ImportModel::readFile() {
  // Cancelled first, so that a late answer for the former path or layout cannot fill in `file`. An
  // empty path ends here with everything cleared, which is how show() drops the preview.
  reading_.cancel();
  file = std::nullopt;
  fileIssue = std::nullopt;
  if (path.peek().empty()) return;
  reading_.run(client_.previewImport(path.peek(), format.peek()), [this](Result<model::ImportFile> read) {
    if (read)
      file = std::move(*read);
    else if (!read.error().is_cancelled())
      fileIssue = firstIssue(read.error());
  });
}

void ImportModel::upload() {
  // Without a profile this stops, and the callback starts over, testing canUpload() again since
  // things may have changed.
  if (!canUpload() || !social.requireProfile([this] { upload(); })) return;
  // A lookup answered during the upload could otherwise put another import on view.
  looking_.cancel();
  step = Step::uploading;
  isWorking = true;
  social.library.get<Posts>().run(
      client_.startImport(file->csv, format, audience), [this, sent = *audience](Result<ImportSummary> started) {
        // Comes before show(), which leaves `audience` alone while isWorking is set.
        isWorking = false;
        if (started) {
          // If the answer names no audience, the one sent is filled in; show() would otherwise
          // fall back to private.
          started->audience = started->audience.value_or(sent);
          return show(std::move(*started));
        }
        // The path and the preview are still there, so the reader can try again at once.
        if (step.peek() == Step::uploading) step = Step::pick;
        social.handle(started.error());
        // It may run all the same: only the answer was lost, now or the last time.
        looking_.run(client_.currentImport(), [this](Result<std::optional<ImportSummary>> current) {
          if (current && *current && model::is_active(**current) && step.peek() == Step::pick &&
              !isFromCalibre(social.library, (*current)->id))
            show(std::move(**current));
        });
      });
}

// --- Which import is shown

void ImportModel::start() {
  if (!isFree() || summary.peek()) return;
  looking_.run(client_.currentImport(), [this](Result<std::optional<ImportSummary>> current) {
    // Only an unavailable service is worth another try; reload() then calls start() again after a
    // sync.
    looks_again_ = !current && current.error().category == core::ErrorCategory::unavailable;
    if (current && *current && isFree() && !summary.peek()) show(std::move(**current));
  });
}

// A sync has ended, so the service may be back.
void ImportModel::reload() { std::exchange(looks_again_, false) ? start() : follow(); }

void ImportModel::heard(const model::LiveEvent& event) {
  if (const auto* updated = std::get_if<model::ImportUpdated>(&event)) {
    const core::Id& import = updated->import_id;
    const bool isShown = summary.peek() && summary->id == import;
    // An import already on view is looked up even if it is calibre's; others of calibre's are left
    // to its bar.
    if (isShown || !isFromCalibre(social.library, import)) lookAt(import);
  } else if (std::holds_alternative<model::LiveReset>(event)) {
    summary.peek() ? lookAt(summary->id) : start();  // one may have begun and ended meanwhile
  }
}

// Whether an import that was found may take over the sheet. Not while one is followed, nor once a
// file is chosen: in the picking step an empty path is free, "books.csv" is not.
bool ImportModel::isFree() const { return !is_following_ && (step.peek() == Step::following || path.peek().empty()); }

void ImportModel::lookAt(const core::Id& import) {
  if (!isFree()) return;
  looking_.cancel();
  // isFree() is asked again on the answer, since the reader may have chosen a file meanwhile.
  looking_.run(client_.importStatus(import), [this](Result<ImportSummary> status) {
    // The reader goes on correcting the newest.
    const bool isOlder = status && summary.peek() && status->created_at < summary->created_at;
    if (status && !isOlder && isFree()) show(std::move(*status));
  });
}

void ImportModel::open(const std::optional<core::Id>& import) {
  shownIn = Window::library;
  if (!import) return;
  // Already on view, so nothing is fetched; forgetting the dismissal lets its bar show again.
  if (summary.peek() && summary->id == import) return dismissed_.set("");
  looking_.cancel();
  // Unlike lookAt(), this does not ask isFree() and tells of a failure, because the reader asked
  // for this import.
  looking_.run(client_.importStatus(*import), [this](Result<ImportSummary> status) {
    status ? show(std::move(*status)) : social.handle(status.error());
  });
}

void ImportModel::forget() {
  watching_.cancel();
  // Cancelling watching_ must go with this, as followFailed() returns on a cancelled call without
  // clearing the flag, and follow() would then refuse to start.
  is_following_ = false;
  summary = std::nullopt;
  listing_.set({});
  // known_ and cursor_ belong to the rows just dropped. If they stayed, the next import would be
  // read from the wrong place.
  known_.clear();
  cursor_.reset();
  waitNote = std::nullopt;
  undoneText = std::nullopt;
  fixing = nullptr;
  filter = Group::all;
}

void ImportModel::show(ImportSummary import) {
  if (!summary.peek() || summary->id != import.id) forget();
  // Taken after forget() and before update(): true only if this same import was on view as active.
  // One first seen when already ended is not announced.
  const bool hasEnded = summary.peek() && model::is_active(**summary) && !model::is_active(import);
  update(std::move(import));
  if (!isWorking.peek()) audience = summary->audience.value_or(model::Audience::private_);
  step = Step::following;
  // Setting this runs readFile(), which drops the preview of the file that was sent.
  path = "";
  // While it runs, the rows arrive with the reports.
  if (isRunning()) return follow();
  loadRows();
  if (hasEnded) finished();
}

// An answer may leave out who can see it.
void ImportModel::update(ImportSummary import) {
  if (!import.audience && summary.peek() && summary->id == import.id) import.audience = summary->audience;
  summary = std::move(import);
}

void ImportModel::startAnother() {
  // An active import cannot be put aside for another.
  if (summary.peek() && model::is_active(**summary)) return;
  looking_.cancel();
  forget();
  step = Step::pick;
  audience = model::Audience::private_;
}

// --- Following it

bool ImportModel::isRunning() const { return *summary && model::is_running(**summary); }

double ImportModel::progress() const {
  // Without rows it is 0 rather than a division by zero; 50 done of 200 give 0.25.
  return *summary && summary->rows ? double(model::done_rows(**summary)) / double(summary->rows) : 0;
}

bool ImportModel::showsBanner() const {
  if (!*summary) return false;
  // A dismissal holds for one id, so the next import shows its bar again. An undone one has none.
  return model::is_active(**summary) || (*dismissed_ != summary->id.text() && (summary->state == ImportState::done ||
                                                                               summary->state == ImportState::failed));
}

void ImportModel::follow() {
  if (is_following_ || !isRunning()) return;
  looking_.cancel();  // what it finds would be older than the reports
  watching_.cancel();
  is_following_ = true;
  waitNote = std::nullopt;
  followOnce(1);
}

// One round is one call, from cursor_ on, so the next goes on where the last report ended. `round`
// counts the calls since follow() began: the note appears with the sixth answer that still finds
// it running, as 6 > 5.
void ImportModel::followOnce(int round) {
  constexpr int silentRounds = 5;
  const auto report = watching_.report<interface::ImportProgress>([this](interface::ImportProgress progress) {
    // A report shows that the connection works again, so the next failure may be told.
    is_failure_told_ = false;
    update(std::move(progress.summary));
    if (progress.cursor) cursor_ = progress.cursor;
    merge(std::move(progress.rows));
  });
  watching_.run(client_.followImport(summary->id, cursor_, report), [this, round](Result<ImportSummary> last) {
    if (!last) return followFailed(last.error());
    update(std::move(*last));
    if (isRunning()) {
      if (round > silentRounds) waitNote = model::import_wait_note(**summary);
      return followOnce(round + 1);
    }
    is_following_ = false;
    // It may have stopped running and still be active, in which case nothing is announced.
    if (!model::is_active(**summary)) finished();
  });
}

void ImportModel::followFailed(const core::CoreError& error) {
  if (error.is_cancelled()) return;
  // The import may have gone on though the connection broke, so its status is asked for before
  // anything is told. is_following_ stays set meanwhile, which keeps a second follow() out.
  watching_.run(client_.importStatus(summary->id), [this, error](Result<ImportSummary> status) {
    if (!status && status.error().is_cancelled()) return;
    is_following_ = false;
    if (status) update(*status);
    if (!model::is_active(**summary)) {
      // The reports that were missed would have brought these.
      if (status) loadRows();
      // If the status came and the import is still active, nothing is told, and a later follow()
      // resumes from cursor_. If both calls failed, the error is told once until a report arrives.
      finished();
    } else if (!status && !std::exchange(is_failure_told_, true)) {  // each sync goes on with it, and may fail again
      social.handle(error);
    }
  });
}

void ImportModel::finished() {
  social.library.sync.settle();  // brings the shelves
  // With the sheet open the reader sees the outcome there.
  if (shownIn.peek() != Window::none) return;
  social.library.toasts.info(model::import_headline(**summary) + ".", toastOf(**summary), "Show", [this] { open(); });
}

// --- Its rows

void ImportModel::loadRows() {
  watching_.cancel();
  is_following_ = false;
  watching_.run(client_.importRows(summary->id, {}, cursor_), [this](Result<model::ImportedRowPage> page) {
    if (!page) return social.handle(page.error());
    merge(std::move(page->items));
    // Compared before cursor_ moves on, or the two would be equal. A repeated cursor also ends the
    // loading. From "a", a next "b" goes on; no next but a resume "c" stores "c" and stops, so a
    // later call asks only for what came after.
    const bool goesOn = page->next_cursor && *page->next_cursor != cursor_;
    if (std::string next = page->next_cursor.value_or(page->resume); !next.empty()) cursor_ = std::move(next);
    if (goesOn) loadRows();
  });
}

void ImportModel::merge(std::vector<ImportedRow> rows) {
  if (rows.empty()) return;
  listing_.edit([&](Listing& listing) {
    std::set<core::Id> again;
    // A row that comes again replaces its older form and moves to the end: rows 1, 2, 3 merged
    // with a new 2 and a 4 become 1, 3, 2, 4.
    for (const ImportedRow& row : rows)
      if (!known_.insert(row.id).second) again.insert(row.id);
    if (!again.empty()) std::erase_if(listing.rows, [&](const ImportedRow& row) { return again.contains(row.id); });
    std::ranges::move(rows, std::back_inserter(listing.rows));
    sift(listing);
  });
  // After the edit, since setting the filter edits the listing too, through its reaction.
  const Listing& now = listing_.peek();
  if (now.visible.empty()) filter = Group::all;  // its last row was mended, and the choice is offered no longer
}

void ImportModel::sift(Listing& listing) const {
  // Keeps the rows and resets all that is derived from them. `visible` holds indices into `rows`,
  // so it has to be built anew after each change to them.
  listing = {.rows = std::move(listing.rows)};
  const RowFilter& wanted = filter.peek();
  for (std::size_t i = 0; i < listing.rows.size(); ++i) {
    const ImportedRow& row = listing.rows[i];
    const bool hasFailed = row.outcome == ImportOutcome::failed, needsCheck = model::needs_check(row),
               isOut = hasFailed || row.outcome == ImportOutcome::invalid;
    listing.toCheck += needsCheck;
    listing.hasFailures |= isOut;
    if (row.shelf) listing.shelves.insert(*row.shelf);
    const Group* const group = std::get_if<Group>(&wanted);
    // A shelf shows its rows except failed ones. For the last two groups one comparison does: a
    // failed or invalid row passes under `failed` (true == true) but not under `all` (true ==
    // false), so `all` leaves those rows out.
    const bool passes = !group                   ? row.shelf == std::get<model::Shelf>(wanted) && !hasFailed
                        : *group == Group::check ? needsCheck
                                                 : isOut == (*group == Group::failed);
    if (passes) listing.visible.push_back(i);
  }
}

// --- Changing it

bool ImportModel::canManage() const {
  return *summary && !model::is_active(**summary) && summary->state != ImportState::undone && !isWorking;
}

// `take` gets the answer while this import is still the one shown.
template <class T, class Take>
void ImportModel::change(core::Call<T> call, Take take) {
  isWorking = true;
  // The id is kept because another import may be on view when the answer comes. The sync and any
  // error are still dealt with then, but `take` is not called.
  social.library.get<Posts>().run(std::move(call), [this, take, import = summary->id](Result<T> answer) {
    isWorking = false;
    if (answer) social.library.sync.settle();
    if (summary.peek() && summary->id == import) {
      // A lookup begun before the change could bring back the former state.
      if (answer) looking_.cancel(), take(std::move(*answer));
      if (summary.peek()) audience = summary->audience.value_or(model::Audience::private_);
    }
    if (!answer) social.handle(answer.error());
  });
}

void ImportModel::changeAudience(model::Audience wanted) {
  if (!canManage() || summary->audience == wanted) return;
  // Shown at once. If the service refuses, change() puts back what the summary says: from
  // followers to public and refused, it reads followers again.
  audience = wanted;
  change(client_.setImportAudience(summary->id, wanted), [this, wanted](ImportSummary changed) {
    changed.audience = changed.audience.value_or(wanted);
    summary = std::move(changed);
  });
}

void ImportModel::undo() {
  if (!canManage()) return;
  change(client_.undoImport(summary->id), [this](const interface::ImportUndone& undone) {
    undoneText = undone.text;
    // The answer is not a summary, so the state is set here.
    summary.edit([](auto& shown) { shown->state = ImportState::undone; });
  });
}

void ImportModel::retry() {
  if (!summary.peek() || isWorking.peek()) return;
  change(client_.retryImport(summary->id), [this](ImportSummary again) {
    if (!is_following_) show(std::move(again));  // else its event came first
  });
}

void ImportModel::beginFix(const ImportedRow& row) {
  fixing = std::shared_ptr<Fixing>(new Fixing{row, WorkSearch(social.library.clients.catalog_search)});
  // Without " (" find() gives npos, and substr() then keeps the whole title.
  const std::string title = row.title.substr(0, row.title.find(" ("));  // "Barchester Towers (Barsetshire, #2)"
  fixing.peek()->search.text = row.authors.empty() ? title : title + " " + row.authors[0];
}

void ImportModel::fix(const core::Id& row, const std::optional<core::Id>& work) {
  if (!summary.peek() || isWorking.peek()) return;
  change(client_.fixImportRow(summary->id, row, work), [this](ImportedRow fixed) {
    // The reader may have opened another row meanwhile, and that one stays open.
    if (fixing.peek() && fixing.peek()->row.id == fixed.id) fixing = nullptr;
    merge({std::move(fixed)});
    // The answer holds only the row, so the counts in the summary are fetched afresh.
    lookAt(summary->id);
  });
}

}  // namespace app
