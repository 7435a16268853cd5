/*
 * Gets a catalog work for its page and finds which library books are copies of a work.
 * catalog_work and cached_catalog_work use StoredPage with the same page kind and id, and must go
 * on doing so to share what is stored. A book's own match goes before a comparison of metadata
 * through MatchIndex, from which only a sure match is taken.
 */
#include "core/features/catalog/work.h"

#include <algorithm>

#include "core/api_client/catalog.h"
#include "core/features/library/match.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/shelved_works.h"
#include "core/features/stored_pages.h"
#include "core/sync/layered.h"

namespace features {

using core::Id;

model::CatalogWork catalog_work(const Context& context, const Id& id, const core::Stop& stop) {
  if (!id) throw core::Failure(core::ErrorCategory::not_found, "That book isn't in the catalog.");
  const auto account = context.core.session.account(stop);
  return StoredPage(*account, cache::PageKind::catalog_work, id.text()).load([&] {
    const model::Work work =
        context.service_for(*account).ask(Errors::social, api_client::catalog_work(id), stop).value;
    return model::catalog_work(work, standing(*account, id).copy);
  });
}

std::optional<model::CatalogWork> cached_catalog_work(service::Account& account, const Id& id) {
  return StoredPage(account, cache::PageKind::catalog_work, id.text()).read<model::CatalogWork>();
}

std::optional<model::CanonicalMetadata> catalog_record(const service::Account& account, const Id& book) {
  const auto entity = account.cache->book_entity(book);
  auto link = entity ? core::sync::catalog_link(*entity) : std::nullopt;
  return link ? std::move(link->canonical) : std::nullopt;
}

std::vector<model::OwnedCopy> owned_copies(const service::Account& account,
                                           const std::vector<model::BookSummary>& books,
                                           std::span<const model::BookSummary> works) {
  const MatchIndex known(works);
  std::vector<model::OwnedCopy> copies;
  for (const model::BookSummary& book : books) {
    const auto work = book.work_id ? book.work_id : known.match(book.metadata).sure();
    // Added before its status is read, so that a book whose reading can't be had stays in the list
    // without one.
    copies.push_back({book.id, work, {}, book.metadata.series});
    try {
      copies.back().status = book_reading(account, book.id).status;
    } catch (const core::Failure&) {
      // It was deleted just now.
    }
  }
  // Stable, so that within both groups the books keep the order they came in.
  std::ranges::stable_partition(copies, [](const model::OwnedCopy& copy) { return copy.status.has_value(); });
  return copies;
}

std::optional<Id> owned_copy(const service::Account& account, const Id& work) {
  if (auto copy = standing(account, work).copy) return copy;
  // No known copy, so the books that this work was suggested for are tried. A suggestion alone is
  // not enough: its title and authors must surely match that one book, which is why the index
  // holds just that book.
  for (const model::BookSummary& book : account.cache->books_suggested(work)) {
    const auto entity = account.cache->book_entity(book.id);
    const auto suggestion = entity ? core::sync::catalog_suggestion(*entity) : std::nullopt;
    if (suggestion && MatchIndex({&book, 1}).match(suggestion->title, suggestion->authors).sure()) return book.id;
  }
  return {};
}

}  // namespace features
