#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/sync/ops.h"

namespace core::sync {

// The fields whose value may come from the book's file, from the catalog or from the user.
inline constexpr std::string_view layered_fields[] = {"title",     "authors",   "series",      "language",
                                                      "publisher", "published", "description", "identifiers"};

// In place of a value, such a field may say whose value it shows: {"$source": "file"}.
enum class Source { catalog, file };
bool is_source_shaped(const json::Value& value);  // also when it names neither
std::optional<Source> read_source(const json::Value& value);
json::Value source_value(Source source);

// Puts what the user wrote into one of the layered fields; values that make no sense there clear it. A title stays.
void set_meta_field(model::BookMetadata& metadata, std::string_view field, const json::Value& value);

// What keeps the book's file from being read anywhere, as a word: "adobe_adept".
std::optional<std::string> protection(const model::EntityState& book);

struct BookGenres {
  std::vector<std::string> genres, hidden;  // in the order of all genres; hidden: by the user, on this book
  std::vector<std::string> other_subjects;  // that are no genre
};
BookGenres book_genres(const model::EntityState& book, const std::vector<std::string>& subjects,
                       const std::vector<std::string>& catalog_subjects);

}  // namespace core::sync
