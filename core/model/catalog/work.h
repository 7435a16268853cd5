#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/model/catalog/pages.h"
#include "core/model/catalog/records.h"

namespace model {

CatalogWork catalog_work(const Work& work, std::optional<Id> library_book);

bool is_pending(const std::optional<Enrichment>& enrichment);  // the catalog is still gathering its data
std::optional<std::string> leading_year(const std::optional<std::string>& date);  // of "1999-04", not of "c. 1999"
float stars_of(float half_stars);                                                 // to one decimal

// A book of the library, as the pages of authors and series mark it.
struct OwnedCopy {
  Id book_id;
  std::optional<Id> work_id;
  std::optional<Shelf> status;
  std::optional<Series> series;
  bool operator==(const OwnedCopy&) const = default;
};

}  // namespace model
