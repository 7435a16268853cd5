#include "core/features/catalog/search.h"

#include <utility>

namespace features {

using model::CatalogPhase;

model::CatalogSearchOutcome catalog_outcome(const cache::Cache& library, std::string query,
                                            std::vector<model::CatalogHit> hits, bool cached, CatalogAnswer answer,
                                            bool is_next_page) {
  const bool more_coming = answer == CatalogAnswer::to_come && !is_next_page;
  const bool is_unreachable = answer != CatalogAnswer::arrived && !more_coming;
  const CatalogPhase phase = !hits.empty()    ? CatalogPhase::results
                             : more_coming    ? CatalogPhase::searching
                             : is_unreachable ? CatalogPhase::unreachable
                                              : CatalogPhase::no_results;
  model::CatalogSearchOutcome outcome{std::move(query), std::move(hits), cached, more_coming, phase, {}};
  if (is_unreachable) outcome.notice = model::unreachable_notice(!outcome.items.empty());
  for (model::CatalogHit& hit : outcome.items) {
    const auto book = library.book_of_work(hit.work_id);
    hit.library_book_id = book ? std::optional(book->id) : std::nullopt;
  }
  return outcome;
}

}  // namespace features
