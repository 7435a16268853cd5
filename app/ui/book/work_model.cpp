/*
 * Keeps the state of a catalog work's page: it shows the stored copy first, then replaces it with
 * the answer of each refresh. The watch starts a new load when an update names this work, and take
 * decides what each answer does to the work, the error and the watch.
 */
#include "app/ui/book/work_model.h"

#include "core/interface/book_page.h"
#include "core/interface/social.h"

namespace app {

CatalogWorkModel::CatalogWorkModel(LibraryModel& owner, core::Id id, std::string title)
    : library(owner),
      workID(std::move(id)),
      work(library.clients.book_page->cachedCatalogWork(workID)),
      fallback_title_(std::move(title)),
      watch_(
          library, {},
          [this](const model::CatalogUpdated& change) { return change.kind == "work" && change.id == workID; },
          [this] { load(); }),
      refresh_([this] { return library.clients.book_page->catalogWork(workID); },
               [this](core::Result<model::CatalogWork> answer) { take(std::move(answer)); }) {}

void CatalogWorkModel::take(core::Result<model::CatalogWork> answer) {
  using enum core::ErrorCategory;
  if (answer)
    work = std::move(*answer);
  else if (answer.error().category == forbidden || answer.error().category == not_found)
    work = std::nullopt;
  isUnknown = !answer && answer.error().category == not_found;
  auto* const shelves = library.clients.rate_read;
  const bool isOwn = isUnknown.peek() && shelves && shelves->whereItStands(workID, {});
  // The error is read only when the answer failed: a successful one has just filled work. An
  // unknown work that has a standing on the reader's shelves is no failure either.
  failed = work.peek() || isOwn ? std::nullopt : std::optional(answer.error());
  watch_.follow(work.peek() && work.peek()->pending);
}

}  // namespace app
