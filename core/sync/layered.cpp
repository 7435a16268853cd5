/*
 * Works out what is shown of a book from the record of its file, the catalog entry it is linked to
 * and the user's edits. layered_metadata first builds the file's layer from the stored fields and
 * tidies it, then lays the catalog's values and the edits over a copy, noting for each field where
 * the shown value came from. The overloads of take decide for each type whether the catalog has a
 * value, and each_layered_field pairs each catalog member with the book's own. Stored JSON goes
 * through read, so a value that does not parse counts as absent.
 */
#include "core/sync/layered.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/model/library/texts.h"
#include "core/sync/merge.h"
#include "core/sync/state.h"

namespace core::sync {
namespace {

using model::BookMetadata;
using model::CanonicalMetadata;
using model::FieldState;
using model::Identifier;

bool is_blank(std::string_view text) { return trim(text).empty(); }

const FieldState* find(const model::EntityState& book, std::string_view field) {
  const auto found = book.fields.find(std::string(field));
  return found == book.fields.end() ? nullptr : &found->second;
}

bool is_same(const Identifier& a, const Identifier& b) {
  return a.scheme == b.scheme && is_same_ascii(a.value, b.value);
}

// Whether the catalog has a value, for each type of a layered field; puts it into `to` unless that is null.
template <class Text>  // a title, or a text that may be absent
bool take(const std::optional<std::string>& text, Text* to) {
  // A text of blanks counts as absent, so it cannot displace the title that the file gives.
  if (!text || is_blank(*text)) return false;
  if (to) *to = std::string(trim(*text));
  return true;
}

bool take(const std::optional<model::Series>& series, std::optional<model::Series>* to) {
  if (!series || is_blank(series->name)) return false;
  if (to) *to = series;
  return true;
}

bool take(const std::vector<model::CanonicalAuthor>& known, std::vector<model::Author>* to) {
  std::vector<model::Author> authors;
  for (const model::CanonicalAuthor& author : known) {
    if (!is_blank(author.name)) authors.push_back({author.name, author.sort_name});
  }
  // When no author has a name, `to` is left as it was and the file's authors stay.
  if (authors.empty()) return false;
  if (to) *to = std::move(authors);
  return true;
}

// Those of the book that the catalog does not know stay.
bool take(const std::vector<Identifier>& known, std::vector<Identifier>* to) {
  if (known.empty()) return false;
  if (!to) return true;
  std::vector<Identifier> all = known;
  // The catalog's identifiers come first. Since `all` grows as the loop runs, doubles among the
  // book's own fall away too.
  for (Identifier& own : *to) {
    if (std::ranges::none_of(all, [&](const Identifier& other) { return is_same(other, own); }))
      all.push_back(std::move(own));
  }
  *to = std::move(all);
  return true;
}

template <class T>
std::optional<T> read(const model::EntityState& book, std::string_view field) {
  T value;
  json::Error unread;
  return json::from_value(value_of(book, field), value, unread) ? std::optional(std::move(value)) : std::nullopt;
}

}  // namespace

BookMetadata catalog_metadata(const CanonicalMetadata& catalog) {
  BookMetadata book;
  // The answers of take are not needed here: a field that the catalog lacks keeps its default.
  each_layered_field([&](const auto& field) { take(catalog.*field.catalog, &(book.*field.own)); });
  return book;
}

const FieldLayer* Layered::field(std::string_view name) const {
  const auto found = std::ranges::find(sources, name, &FieldLayer::field);
  return found == sources.end() ? nullptr : &*found;
}

std::optional<Layered> layered_metadata(const model::EntityState& book) {
  Layered layers;
  const FieldState* metadata = find(book, "metadata");
  auto record = read<BookMetadata>(book, "metadata");
  layers.fields_only = !record;
  if (record) layers.file = std::move(*record);

  // These point into the values of `book` and are null where the user has not changed the field.
  const json::Value* edits[std::size(layered_fields)] = {};
  bool is_known = !layers.fields_only;
  for (std::size_t i = 0; i < std::size(layered_fields); ++i) {
    const FieldState* field = find(book, layered_fields[i]);
    if (!field) continue;
    is_known = true;
    // With a metadata record, a field counts as an edit only if it was written after the record;
    // an older one is passed over. Without a record, an edit is what is_from_service accepts or
    // what names a source, and any other value is taken for the file's own.
    if (metadata ? is_newer(*field, *metadata) : is_from_service(*field) || read_source(field->value))
      edits[i] = &field->value;
    else if (!metadata)
      set_meta_field(layers.file, layered_fields[i], field->value);
  }
  if (!is_known) return {};

  // Once the set exists it replaces the record's tags, even when it has no members left.
  if (book.sets.contains("tags")) layers.file.tags = members(book, "tags");
  if (const FieldState* subjects = find(book, "subjects"); subjects && (!metadata || is_newer(*subjects, *metadata))) {
    layers.file.subjects.clear();
    if (const auto* list = subjects->value.list()) {
      for (const json::Value& subject : *list) {
        if (subject.text()) layers.file.subjects.push_back(*subject.text());
      }
    }
  }
  // One subject may yield several. The exchange empties the list first, so the loop can append to
  // it without disturbing what it walks over.
  for (const std::string& subject : std::exchange(layers.file.subjects, {}))
    std::ranges::move(model::subjects_in(subject), std::back_inserter(layers.file.subjects));
  // As calibre writes them into books of all kinds.
  std::erase_if(layers.file.authors, [](const model::Author& author) { return model::is_unknown(author.name); });
  if (auto& published = layers.file.published; published && published->ends_with(":00+00:00"))
    published = model::calibre_day(*published);
  if (auto link = catalog_link(book)) layers.catalog = std::move(link->canonical);

  // Copied only after the tidying above, so that both layers start from the same values and `file`
  // keeps them when others are laid over.
  layers.effective = layers.file;
  for (std::size_t i = 0; i < std::size(layered_fields); ++i) {
    FieldLayer& source = layers.sources[i];
    source.field = layered_fields[i];
    // A stored edit is either a new value or the choice of a source. Only the first replaces what
    // is shown; the choice of the file just keeps the catalog's value out.
    const bool is_edited = edits[i] && !is_source_shaped(*edits[i]);
    source.pinned_file = edits[i] && read_source(*edits[i]) == Source::file;
    const bool shows_catalog = !is_edited && !source.pinned_file;
    if (layers.catalog) {
      each_layered_field([&](const auto& field) {
        // With a null target, take only answers. So catalog_available is true even where an edit
        // or a pinned file hides the catalog's value.
        if (field.name == source.field)
          source.catalog_available =
              take((*layers.catalog).*field.catalog, shows_catalog ? &(layers.effective.*field.own) : nullptr);
      });
    }
    // If neither branch applies, the origin keeps its initial value and the file's value stays in
    // `effective`.
    if (is_edited) {
      source.origin = model::FieldOrigin::edited;
      set_meta_field(layers.effective, source.field, *edits[i]);
    } else if (shows_catalog && source.catalog_available) {
      source.origin = model::FieldOrigin::catalog;
    }
  }
  return layers;
}

std::optional<model::CatalogLinkValue> catalog_link(const model::EntityState& book) {
  return read<model::CatalogLinkValue>(book, "catalog_link");
}

std::optional<model::CatalogSuggestion> catalog_suggestion(const model::EntityState& book) {
  // A link settles which catalog entry belongs to the book, so a suggestion that is still stored
  // is not reported.
  if (catalog_link(book)) return {};
  return read<model::CatalogSuggestion>(book, "catalog_suggestion");
}

}  // namespace core::sync
