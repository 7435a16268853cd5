/*
 * Checks a history file on this computer, starts its import at the service and looks after that
 * import: finding the current one, reading its rows, retrying and undoing it. read_import_file
 * gives the text that start_import sends. The meta entry brought_ratings ties in the imports of
 * ratings: current_import hides those named in it, and undo_import cuts it back.
 */
#include "core/features/social/history_import.h"

#include <algorithm>

#include "core/api_client/imports.h"
#include "core/base/files.h"
#include "core/features/invalid.h"
#include "core/features/sync/sync.h"
#include "core/model/social/import_texts.h"

namespace features {
namespace {

// follow_import asks for up to 30 such pages a round, which makes 6000 rows.
constexpr std::uint32_t rows_on_page = 200;

template <class T>
T ask_unless_busy(const Asking& service, const api_client::RequestFor<T>& request, const char* busy) {
  take_part(*service.account);
  try {
    return service.ask(request);
  } catch (const api_client::ApiError& error) {
    // Here a 409 is a clash with the state of an import; the caller knows which clash it can be
    // and brings the words.
    if (error.status == 409) throw core::Failure(core::ErrorCategory::conflict, busy);
    throw;
  }
}

}  // namespace

model::ImportFile read_import_file(const std::filesystem::path& path, model::ImportFormat format) {
  const core::Failure unreadable = invalid("file", "This file can't be read.");
  std::error_code error;
  const std::uintmax_t size = file_size(path, error);  // fails for a folder or a pipe too
  if (error) throw unreadable;
  if (size > model::largest_history) throw core::Failure(model::history_too_large());
  try {
    // The limit is given again, as the file can grow after it was measured.
    const auto csv = std::make_shared<const std::string>(core::read_file(path, model::largest_history));
    return {csv, valid(model::preview_import(*csv, format))};
  } catch (const core::FileError&) { throw unreadable; }
}

model::ImportSummary start_import(const Asking& service, const std::string& csv, model::ImportFormat format,
                                  model::Audience audience) {
  // Run only for its check, as the text need not come from read_import_file. A bad one costs no
  // request.
  valid(model::preview_import(csv, format));
  return ask_unless_busy(service, api_client::start_import(csv, format, audience),
                         "Another import is still running. Wait for it to finish.");
}

std::optional<model::ImportSummary> current_import(const Asking& service) {
  const std::uint64_t now = service.context.clock.unix_ms();
  auto imports = service.ask(api_client::latest_imports()).items;
  const std::string ratings = service.account->cache->get_meta(brought_ratings).value_or("");
  std::erase_if(imports, [&](const model::ImportSummary& import) { return ratings.contains(import.id.text()); });
  return model::pick_current_import(imports, now);
}

model::ImportedRowPage import_rows(const Asking& service, const core::Id& import,
                                   std::optional<model::ImportOutcome> outcome,
                                   const std::optional<std::string>& after) {
  // unknown filters nothing: rows of every outcome are asked for.
  if (outcome == model::ImportOutcome::unknown) outcome.reset();
  return service.ask(api_client::import_rows(valid("import_id", import), rows_on_page, outcome, after));
}

model::ImportSummary retry_import(const Asking& service, const core::Id& import) {
  return ask_unless_busy(service, api_client::retry_import(valid("import_id", import)),
                         "There is nothing to retry, or an import is still running.");
}

interface::ImportUndone undo_import(const Asking& service, const core::Id& import) {
  valid("import_id", import);
  cache::Cache& cache = *service.account->cache;
  // "d1d2|i1" becomes "|i1": the digests go, while the imports stay hidden from current_import.
  // Without a "|" find gives npos, which min turns into the size, so the result is empty where
  // substr would throw.
  const std::string ratings = cache.get_meta(brought_ratings).value_or("");
  // First: ratings that are gone must not count as brought.
  cache.set_meta(brought_ratings, ratings.substr(std::min(ratings.find('|'), ratings.size())));
  const auto [removed, kept] = ask_unless_busy(service, api_client::undo_import(import),
                                               "The import is still running. Undo it once it has finished.");
  return {removed, kept, model::import_undone_text(removed, kept)};
}

}  // namespace features
