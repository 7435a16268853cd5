/*
 * Takes highlights out to a file the reader saves, and in from a file the reader picks. An export
 * syncs, reloads the library, asks the service for the file and then opens a save dialog. An
 * import reads the file, hands its bytes to the service and follows the job there until it ends.
 * `export_` carries the one chain and `import_` the other, while `files_` does the disk work of
 * both. The account is checked again after waiting, as it may be gone by then.
 */
#include "app/ui/highlights/files.h"

#include "core/base/files.h"
#include "core/base/system_text.h"

namespace app {

using core::Result;
using model::HighlightImport;

HighlightFiles::HighlightFiles(LibraryModel& library)
    : library_(library), highlights_(library.get<HighlightsModel>()) {}

// Names the file without its folders, as in: “notes.md” couldn't be read: and then the reason.
static core::Failure fileFailure(const std::filesystem::path& file, const char* verb, const std::string& why) {
  return {core::ErrorCategory::internal, "“" + file.filename().string() + "” couldn't be " + verb + ": " + why};
}

// --- Export

// The service writes the file, so it is first offered what was changed here.
void HighlightFiles::exportFile(interface::HighlightExportFormat format, const std::optional<core::Id>& book) {
  // A second export is dropped while one runs. `exported` is where sync and export both end, so
  // the flag falls there, before the save dialog opens.
  if (isExporting.peek()) return;
  isExporting = true;
  const auto exported = [this](Result<interface::HighlightExportFile> file) {
    isExporting = false;
    if (!file) return highlights_.failed(file.error());
    if (const auto left = library_.clients.core->pendingSummary(); left && left->queued + left->parked > 0)
      library_.toasts.info("Some changes couldn't be sent yet. The newest highlights may be missing from this file.",
                           "highlight-export");
    offer(std::move(*file));
  };
  // The sync's own result is not looked at: after a failed one the file is still made, and
  // `exported` warns if changes are left over.
  export_.run(library_.clients.core->sync([](const model::Progress&) {}),
              [=, this](const Result<interface::SyncReport>&) {
                // Going through `exported` also lowers `isExporting`, and `failed` says nothing of
                // a cancelled error.
                if (!library_.account.isReady()) return exported(std::unexpected(core::CoreError::cancelled()));
                library_.reload();
                export_.run(highlights_.client.exportHighlights(format, book), exported);
              });
}

void HighlightFiles::offer(interface::HighlightExportFile file) {
  if (!library_.account.isReady()) return;
  // Shared, so that the dialog's answer and the later write hold the same bytes without copying
  // them.
  const auto bytes = std::make_shared<const std::string>(std::move(file.bytes));
  // “notes.md” gives “md”.
  const std::string ending = file.filename.substr(file.filename.rfind('.') + 1);
  library_.surroundings.desktop.saveFile({.title = "Export Highlights", .endings = {ending}, .name = file.filename},
                                         [this, bytes, alive = library_.weak_from_this()](const std::string& path) {
                                           // `alive` is asked before `this` is touched, since the
                                           // dialog may outlast the library. An empty path means
                                           // that nothing is written.
                                           if (alive.expired() || path.empty()) return;
                                           // Runs on a worker, so it holds only the path and the
                                           // bytes, not `this`.
                                           const auto write = [path, bytes](const core::Stop&) {
                                             try {
                                               core::write_file(path, *bytes);
                                             } catch (const core::Failure& failure) {
                                               throw fileFailure(path, "saved", readable(failure.error()));
                                             }
                                           };
                                           export_.run(core::Call<void>(files_, write),
                                                       [this](const Result<void>& done) {
                                                         if (!done) highlights_.failed(done.error());
                                                       });
                                         });
}

// --- Import

static std::string readImport(const std::filesystem::path& file) {
  std::error_code error;
  // The size is asked first, so a file that is too large is refused before its bytes are read.
  // `read_file` gets the limit too, as the file may grow in between.
  const std::uint64_t size = file_size(file, error);
  if (error) throw fileFailure(file, "read", core::system_text(error.value()));
  if (const auto issue = model::highlight_file_issue(size))
    throw core::Failure(core::ErrorCategory::invalid_input, *issue);
  try {
    return core::read_file(file, model::largest_highlight_file);
  } catch (const core::Failure& failure) { throw fileFailure(file, "read", readable(failure.error())); }
}

void HighlightFiles::chooseImport() {
  library_.surroundings.desktop.openFiles(
      {.title = "Import Highlights", .endings = {"csv", "zip", "md"}},
      [this, alive = library_.weak_from_this()](const std::vector<std::string>& files) {
        if (!alive.expired() && !files.empty()) importFile(files.front());
      });
}

// Who cancels an import sets its state, so its late answer leaves that of a newer one alone.
template <class T, class F>
void HighlightFiles::importStep(core::Call<T> call, F next) {
  // An answer goes on to `next` only while the account is ready. Otherwise the import ends here,
  // and only an error is reported.
  import_.run(std::move(call), [this, next](Result<T> answer) {
    if (!answer && answer.error().is_cancelled()) return;
    if (answer && library_.account.isReady()) return next(std::move(*answer));
    isImporting = false;
    if (!answer) highlights_.failed(answer.error());
  });
}

void HighlightFiles::importFile(const std::filesystem::path& file) {
  // Cancelled before the state is set, so that what follows describes the new import alone.
  import_.cancel();
  isImporting = true;
  importStatus = std::nullopt;
  const auto follow = [this](const HighlightImport& job) {
    importStatus = job;
    const auto report = import_.report<HighlightImport>([this](const HighlightImport& now) { importStatus = now; });
    importStep(highlights_.client.waitForHighlightImport(job.id, report), [this](const HighlightImport& last) {
      importStatus = last;
      isImporting = false;
      // Read again however the job ended, because `last` is not examined here.
      library_.reload();
    });
  };
  importStep(core::Call<std::string>(files_, [file](const core::Stop&) { return readImport(file); }),
             [=, this](std::string bytes) {
               importStep(highlights_.client.startHighlightImport(std::move(bytes), file.filename()), follow);
             });
}

void HighlightFiles::cancelImport() {
  // `importStep` ignores the cancelled answer, so the flag has to be lowered here. `importStatus`
  // keeps what was last known.
  import_.cancel();
  isImporting = false;
}

}  // namespace app
