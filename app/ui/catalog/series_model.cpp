/*
 * Loads a series' page, and the smaller block shown elsewhere, from two sources: what is stored
 * and what the service answers. Both models start the stored read first, so that something can
 * show early. The page takes the service's answer directly, while the block treats that answer as
 * a signal to read the store again.
 */
#include "app/ui/catalog/series_model.h"

#include "app/ui/social/rate_read.h"
#include "core/interface/book_page.h"
#include "core/json/value.h"

namespace app {

SeriesPageModel::SeriesPageModel(LibraryModel& owner, core::Id series, std::string name)
    : library(owner),
      seriesID(std::move(series)),
      fallback_name_(std::move(name)),
      watch_(
          library, std::chrono::milliseconds(800), [this](const auto& change) { return isAffectedBy(change); },
          [this] { fresh_.run(); }),
      stored_([this] { return library.clients.book_page->cachedSeriesPage(seriesID); },
              [this](core::Result<std::optional<model::SeriesPage>> answer) {
                // A failed read or an empty store is passed over: it neither clears a page already
                // shown nor counts as a failure, which is left to the service's answer.
                if (answer && *answer) take(*std::move(*answer));
              }),
      fresh_([this] { return library.clients.book_page->seriesPage(seriesID); },
             [this](core::Result<model::SeriesPage> answer) {
               // A reading of the stored page that is under way may be older than this answer.
               if (stored_.isLoading.peek()) stored_.changing()();
               take(std::move(answer));
             }) {}

model::SeriesEntry SeriesPageModel::shown(model::SeriesEntry entry) const {
  // A status the entry already has wins over the reader's choice kept in RateRead. Once that
  // choice gives a shelf, the returned entry has a status, so canWantToRead() turns false for it
  // and the offer goes away.
  if (!canWantToRead(entry)) return entry;
  entry.status = library.get<RateRead>().of(entry.work_id).shelf();
  return entry;
}

bool SeriesPageModel::canWantToRead(const model::SeriesEntry& entry) const {
  return library.clients.social && library.clients.rate_read && !entry.library_book_id && !entry.status;
}

void SeriesPageModel::wantToRead(const core::Id& work) { library.get<RateRead>().of(work).wantToRead(); }

void SeriesPageModel::load() {
  stored_.run();
  fresh_.run();
}

void SeriesPageModel::take(core::Result<model::SeriesPage> answer) {
  using enum core::ErrorCategory;
  // Forbidden and not found take the page away, even a stored one. Any other error leaves the page
  // as it was.
  if (answer)
    page = std::move(*answer);
  else if (answer.error().category == forbidden || answer.error().category == not_found)
    page = std::nullopt;
  // With a page there is no failure to report, even if the last answer was an error. The error is
  // read just when there is no page, which a successful answer rules out.
  failed = page.peek() ? std::nullopt : std::optional(answer.error());
  watch_.follow(page.peek() && page.peek()->pending);
}

bool SeriesPageModel::isAffectedBy(const model::CatalogUpdated& change) const {
  const auto& shown = page.peek();
  // Without a page the works are unknown, so no change is matched.
  if (!shown) return false;
  std::vector<core::Id> works;
  for (const model::SeriesEntry& entry : shown->entries) works.push_back(entry.work_id);
  return model::series_update_affects(change.kind, change.id, seriesID, works);
}

// The service's answer is not looked at: success or failure, the stored block is read again. The
// ids are copied into both requests because these run long after the constructor; the library is
// held by reference and must outlive the model.
SeriesBlockModel::SeriesBlockModel(LibraryModel& library, core::Id series, std::optional<core::Id> work,
                                   std::optional<core::Id> book)
    : stored_([=, &library] { return library.clients.book_page->cachedSeriesBlock(series, work, book); },
              [this](core::Result<std::optional<model::SeriesBlock>> answer) {
                // An empty answer clears the block, but a failed read keeps the last one.
                if (answer) block = std::move(*answer);
              }),
      fresh_([=, &library] { return library.clients.book_page->seriesPage(series); },
             [this](const auto&) { reloadLocal(); }) {}

void SeriesBlockModel::load() {
  stored_.run();
  fresh_.run();
}

}  // namespace app
