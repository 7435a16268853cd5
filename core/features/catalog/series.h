#pragma once
#include <optional>
#include <vector>

#include "core/features/context.h"
#include "core/model/catalog/series.h"

// The catalog's record is stored; the library's side of the page is always that of the moment.
namespace features {

model::SeriesPage series_page(const Context& context, const core::Id& series, const core::Stop& stop);
std::optional<model::SeriesPage> cached_series_page(service::Account& account, const core::Id& series);

// By title: the books that are matched with one of its works, and those that are not matched but have one of its
// authors or its name.
std::vector<model::OwnedCopy> series_copies(const service::Account& account, const model::CatalogSeries& series);

}  // namespace features
