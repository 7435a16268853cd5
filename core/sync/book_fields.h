#pragma once
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/sync/ops.h"

namespace core::sync {

// A field whose value may come from the book's file, from the catalog or from the user. How the value is read and
// taken over follows from the types of its members.
template <class Own, class Catalog>
struct LayeredField {
  std::string_view name;
  Own model::BookMetadata::* own;
  Catalog model::CanonicalMetadata::* catalog;
};

inline constexpr std::tuple layered{
    LayeredField{"title", &model::BookMetadata::title, &model::CanonicalMetadata::title},
    LayeredField{"authors", &model::BookMetadata::authors, &model::CanonicalMetadata::authors},
    LayeredField{"series", &model::BookMetadata::series, &model::CanonicalMetadata::series},
    LayeredField{"language", &model::BookMetadata::language, &model::CanonicalMetadata::language},
    LayeredField{"publisher", &model::BookMetadata::publisher, &model::CanonicalMetadata::publisher},
    LayeredField{"published", &model::BookMetadata::published, &model::CanonicalMetadata::published},
    LayeredField{"description", &model::BookMetadata::description, &model::CanonicalMetadata::description},
    LayeredField{"identifiers", &model::BookMetadata::identifiers, &model::CanonicalMetadata::identifiers},
};
inline constexpr std::array layered_fields =
    std::apply([](const auto&... field) { return std::array{field.name...}; }, layered);

template <class Use>
void each_layered_field(const Use& use) {
  std::apply([&](const auto&... field) { (use(field), ...); }, layered);
}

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
