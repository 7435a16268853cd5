/*
 * Holds plain records for showing works, bibliographies and series, each with a JSON form. An
 * author's bibliography is a list of groups, which own their entries by value; the series
 * summaries stand beside them and refer to works by id.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/social/reviews.h"

namespace model {

// Written as the pair [name, author id].
struct AuthorLink {
  std::string name;
  Id author_id;
};
JSON_DECLARE(AuthorLink);

struct CatalogWork {
  Id id;
  std::string title;
  std::vector<std::string> authors;
  std::vector<AuthorLink> author_ids;
  std::optional<std::string> first_published;
  std::vector<std::string> description;
  std::uint32_t editions_count = 0;
  std::optional<Id> library_book_id;
  std::vector<std::string> subjects;
  std::optional<std::string> series_line;
  std::optional<Id> series_id;
  bool pending = false;
};
JSON_DECLARE(CatalogWork);

struct BibliographyEntry {
  Id work_id;
  std::string title;
  std::optional<std::string> year;
  std::optional<double> series_index;
  // The catalog's label, or "#" and the index when that is finite and not negative.
  std::optional<std::string> position_label;
  std::optional<Id> library_book_id;
  std::optional<Shelf> status;
  std::vector<std::string> coauthors;
  std::optional<std::string> summary;
  bool pending = false;
};
JSON_DECLARE(BibliographyEntry);

struct BibliographyGroup {
  std::string title;
  bool is_series = false;
  // Can be empty for a series too, when only its name is known.
  std::optional<Id> series_id;
  std::vector<BibliographyEntry> entries;
};
JSON_DECLARE(BibliographyGroup);

struct AuthorSeriesSummary {
  Id id;
  std::string name, books_line;
  std::vector<Id> work_ids;
  // Absent when no book of the series is read or owned.
  std::optional<std::string> progress_line;
  // The share of books read, from 0 to 1.
  float progress = 0;
};
JSON_DECLARE(AuthorSeriesSummary);

}  // namespace model
