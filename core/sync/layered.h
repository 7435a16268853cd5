#pragma once
#include <array>
#include <optional>
#include <string_view>

#include "core/model/catalog/book_page.h"
#include "core/model/sync/ops.h"
#include "core/sync/book_fields.h"

// What is said about a book comes from its file, from the catalog when the book is linked to it, and from the user.
// For each field the user's word counts first, then the catalog's.
namespace core::sync {

struct FieldLayer {
  std::string_view field;
  model::FieldOrigin origin{};  // of the value that is shown
  bool pinned_file = false;     // the user wants the file's value
  bool catalog_available = false;
};

struct Layered {
  model::BookMetadata effective, file;
  std::optional<model::CanonicalMetadata> catalog;
  std::array<FieldLayer, std::size(layered_fields)> sources;
  bool fields_only = false;  // an old book, without a record of what its file says

  const FieldLayer* field(std::string_view name) const;
};
std::optional<Layered> layered_metadata(const model::EntityState& book);  // nothing: nothing is known of it

model::BookMetadata catalog_metadata(const model::CanonicalMetadata& catalog);  // what it alone says

std::optional<model::CatalogLinkValue> catalog_link(const model::EntityState& book);
std::optional<model::CatalogSuggestion> catalog_suggestion(const model::EntityState& book);  // only without a link

}  // namespace core::sync
