#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/catalog/pages.h"
#include "core/model/library/book.h"
#include "core/model/library/texts.h"

// The page of a book of the library.
namespace model {

enum class FieldOrigin { file, catalog, edited };

// Where what is said about a book comes from.
struct FieldSource {
  std::string field, label;
  FieldOrigin origin{};
  std::optional<std::string> provider;                   // of a value from the catalog
  std::optional<std::string> catalog_value, file_value;  // as they are shown
  bool can_reset_to_catalog = false, can_use_file_value = false;
  bool operator==(const FieldSource&) const = default;
};
struct MetadataSources {
  std::vector<FieldSource> fields;
  std::string summary;
  bool linked = false;  // to the catalog
  std::optional<std::string> link_method;
  std::optional<CatalogSuggestion> suggestion;
  bool operator==(const MetadataSources&) const = default;
};

enum class BookPageSection { overview, about, highlights, community, details, series, author };

struct BookPage {
  BookSummary book;
  std::vector<std::string> description;  // paragraphs
  std::vector<BookFact> facts;
  std::vector<BookSummary> series, by_author;  // books of the library
  std::uint32_t highlight_count = 0;
  std::vector<BookPageSection> sections;  // to show, in this order
  std::optional<MetadataSources> sources;
  std::vector<AuthorLink> author_links;
  std::optional<Id> series_id;
  bool operator==(const BookPage&) const = default;
};

}  // namespace model
