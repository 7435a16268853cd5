#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/catalog/work.h"

namespace model {

// What the library alone knows of a name.
struct AuthorPage {
  std::string name;
  std::vector<BookSummary> library;  // the oldest first
  std::optional<Id> author_id;       // the catalog's, when one of these is matched
  bool operator==(const AuthorPage&) const = default;
};

struct AuthorProfile {
  Id id;
  std::string name;
  std::optional<std::string> life_line;  // "1775–1817"
  std::vector<std::string> bio, alternate_names;
  bool has_photo = false;
  std::uint32_t works_count = 0;
  std::optional<std::uint32_t> readers_count;
  std::optional<float> average_rating;  // in stars
  std::optional<std::string> attribution;
  std::vector<BibliographyGroup> bibliography;
  std::vector<AuthorSeriesSummary> series;
  bool pending = false;  // the author or one of the works
};
JSON_DECLARE(AuthorProfile);

AuthorProfile author_profile(const AuthorDetail& author, std::span<const AuthorWork> works,
                             std::span<const OwnedCopy> copies);

std::optional<std::string> year_of(std::string_view date);  // also of "c. 1850"

// Whether the live event "catalog.updated" is about an author's page.
bool catalog_update_affects(std::string_view kind, const Id& id, const std::optional<Id>& author,
                            std::span<const Id> works);

}  // namespace model
