#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/base/ids.h"

namespace model {

// A work that a search of the catalogue has found.
struct CatalogHit {
  core::Id work_id;
  std::string title;
  std::vector<std::string> authors;
  std::optional<std::string> year;
  std::optional<core::Id> library_book_id;  // the reader has it
  bool operator==(const CatalogHit&) const = default;
};
std::string byline(const CatalogHit& hit);  // "Ann Lee, Bo Ek · 1999"
std::string accessibility_label(const CatalogHit& hit);

enum class CatalogPhase { searching, results, no_results, unreachable };

struct CatalogNotice {
  std::string title, message, action;
  bool operator==(const CatalogNotice&) const = default;
};
CatalogNotice unreachable_notice(bool has_hits);

struct CatalogSearchOutcome {
  std::string query;
  std::vector<CatalogHit> items;
  bool cached = false, more_coming = false;
  CatalogPhase phase{};
  std::optional<CatalogNotice> notice;
  bool operator==(const CatalogSearchOutcome&) const = default;
};

}  // namespace model
