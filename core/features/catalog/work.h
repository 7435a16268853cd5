#pragma once
#include <optional>
#include <vector>

#include "core/features/context.h"
#include "core/model/catalog/work.h"

namespace features {

model::CatalogWork catalog_work(const Context& context, const core::Id& work, const core::Stop& stop);
std::optional<model::CatalogWork> cached_catalog_work(service::Account& account, const core::Id& work);

// What the catalog says of a book that is matched.
std::optional<model::CanonicalMetadata> catalog_record(const service::Account& account, const core::Id& book);

// Those with a status first: of a work's copies, pages open the first. A book that has no match in the catalog yet may
// be one of `works` all the same, whose ids are those of works.
std::vector<model::OwnedCopy> owned_copies(const service::Account& account,
                                           const std::vector<model::BookSummary>& books,
                                           std::span<const model::BookSummary> works);

// See CoverClient::ownedBook.
std::optional<core::Id> owned_copy(const service::Account& account, const core::Id& work);

}  // namespace features
