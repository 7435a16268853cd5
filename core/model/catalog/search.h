#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/catalog/records.h"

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
CatalogHit catalog_hit(const WorkSummary& work);
std::string byline(const CatalogHit& hit);  // "Ann Lee, Bo Ek · 1999"
std::string accessibility_label(const CatalogHit& hit);

enum class CatalogPhase { searching, results, no_results, unreachable };

struct CatalogNotice {
  std::string title, message, action;
  bool operator==(const CatalogNotice&) const = default;
};
CatalogNotice unreachable_notice(bool has_hits);

std::optional<std::string> normalize_query(std::string_view text);  // nothing when it is too short to be asked

struct CatalogSearchOutcome {
  enum Kind { results, idle, superseded };  // no query; a newer search has begun. Only results have the members

  std::string query;
  std::vector<CatalogHit> items;
  bool cached = false, more_coming = false;
  CatalogPhase phase{};
  std::optional<CatalogNotice> notice;
  Kind kind = results;
  bool operator==(const CatalogSearchOutcome&) const = default;
};

}  // namespace model
