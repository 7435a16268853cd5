/*
 * Decides what a book's synced fields may hold, reads them leniently and sorts subjects into
 * genres. check_book_field refuses what a field cannot take, while set_meta_field puts a layered
 * value into the metadata through the set overload that fits the member's type, where nonsense
 * empties the field instead of raising an error. In place of a value, a layered field may carry a
 * $source marker, which the former checks and the latter passes over.
 */
#include "core/sync/book_fields.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <set>
#include <utility>

#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/model/library/genres.h"
#include "core/sync/op.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

constexpr std::size_t most_subjects = 40;
constexpr int most_levels = 5;  // of a path of categories

bool is_protection(const json::Value& value) { return value.text() && is_field_name(*value.text()); }

// Trimmed; nothing for a blank text.
std::optional<std::string> filled_text(const json::Value& value) {
  const std::string_view text = value.text() ? trim(*value.text()) : "";
  return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

// What the user wrote, for each type of a layered field. A title stays when there is none.
void set(std::string& title, const json::Value& value) {
  if (auto text = filled_text(value)) title = std::move(*text);
}

void set(std::optional<std::string>& text, const json::Value& value) { text = filled_text(value); }

// A plain text counts as an author's name. Elements that cannot be read or have a blank name are
// left out one by one; the others stay.
void set(std::vector<model::Author>& authors, const json::Value& value) {
  authors.clear();
  if (!value.list()) return;
  for (const json::Value& element : *value.list()) {
    model::Author author;
    json::Error unread;
    if (element.text())
      author.name = *element.text();
    else if (!json::from_value(element, author, unread))
      continue;
    if (!trim(author.name).empty()) authors.push_back(std::move(author));
  }
}

void set(std::optional<model::Series>& to, const json::Value& value) {
  model::Series series;
  json::Error unread;
  to.reset();
  if (json::from_value(value, series, unread) && !trim(series.name).empty()) to = std::move(series);
}

void set(std::vector<model::Identifier>& identifiers, const json::Value& value) {
  json::Error unread;
  // Here a failure drops the whole list, unlike with authors.
  if (!json::from_value(value, identifiers, unread)) identifiers.clear();
}

// Tags and subjects are neither the catalog's nor the user's alone.
static_assert(json::has_members<model::BookMetadata, std::size(layered_fields) + 2>, "a layered field each");

}  // namespace

bool is_source_shaped(const json::Value& value) { return value.object() && value.object()->contains("$source"); }

std::optional<Source> read_source(const json::Value& value) {
  const std::string* source = value["$source"].text();
  if (source && *source == "catalog") return Source::catalog;
  if (source && *source == "file") return Source::file;
  return {};
}

json::Value source_value(Source source) {
  return json::Value::Object{{"$source", source == Source::file ? "file" : "catalog"}};
}

void set_meta_field(model::BookMetadata& metadata, std::string_view field, const json::Value& value) {
  // A marker is not a value: set would find no text in it, for instance, and clear the publisher.
  if (is_source_shaped(value)) return;
  each_layered_field([&](const auto& known) {
    if (known.name == field) set(metadata.*known.own, value);
  });
}

std::optional<std::string> protection(const model::EntityState& book) {
  const json::Value& value = value_of(book, "protection");
  return is_protection(value) ? std::optional(*value.text()) : std::nullopt;
}

BookGenres book_genres(const model::EntityState& book, const std::vector<std::string>& subjects,
                       const std::vector<std::string>& catalog_subjects) {
  namespace genres = model::genres;
  BookGenres result;
  std::set<std::string> seen;
  std::set<const genres::Genre*, std::less<>> found;  // sorted as genres are listed
  for (const auto* list : {&subjects, &catalog_subjects}) {
    for (const std::string& text : *list) {
      // Both lists share the limit of 40 distinct subjects, and the first is served first. Blanks
      // and repeats do not use it up.
      const std::string_view subject = trim(text);
      if (subject.empty() || seen.size() == most_subjects || !seen.insert(genres::subject_key(subject)).second)
        continue;
      // Only the whole text is tested, so a path can be listed here and still yield a genre
      // through a shorter beginning.
      if (!genres::genre_of(subject)) result.other_subjects.emplace_back(subject);
      std::string_view path = subject;  // "Fiction / Romance / Paranormal" is a romance, too
      // Tries the whole path, then cuts it at the last / or >: "Fiction / Romance / Paranormal",
      // "Fiction / Romance ", "Fiction ". Of seven levels, the two shortest beginnings are not
      // tried.
      for (int level = 0; level < most_levels && !path.empty(); ++level) {
        const genres::Genre* genre = genres::genre_of(path);
        // A genre brings its ancestors with it, until a parent is not found.
        for (; genre; genre = genres::lookup(genres::fold(genre->parent))) found.insert(genre);
        const std::size_t end = path.find_last_of("/>");
        path = path.substr(0, end == path.npos ? 0 : end);
      }
    }
  }
  const std::vector<std::string> hidden = members(book, "hidden_genres");
  for (const genres::Genre* genre : found) {
    // Judged by its own name alone, so hiding a genre does not hide its parent.
    const bool is_hidden = std::ranges::find(hidden, genre->name) != hidden.end();
    (is_hidden ? result.hidden : result.genres).emplace_back(genre->name);
  }
  return result;
}

// An empty Refusal accepts the value. A layered field takes anything but a marker with an unknown
// source, since set_meta_field copes with the rest.
Refusal check_book_field(std::string_view field, const json::Value& value) {
  if (is_reading_field(field)) return check_reading_field(field, value);
  if (field == "metadata") {
    // Read just to learn whether it can be; the result is dropped.
    model::BookMetadata metadata;
    json::Error unread;
    return json::from_value(value, metadata, unread) ? Refusal() : bad_value(field, unread.message);
  }
  if (field == "protection")
    return value.is_null() || is_protection(value) ? Refusal() : bad_value(field, "must be a protection token or null");
  if (std::ranges::find(layered_fields, field) == std::end(layered_fields))
    return OpError{"unknown book field " + std::string(field)};
  if (is_source_shaped(value) && !read_source(value)) return bad_value(field, R"($source must be "catalog" or "file")");
  return {};
}

}  // namespace core::sync
