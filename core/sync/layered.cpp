#include "core/sync/layered.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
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

bool is_from_service(const FieldState& field) {
  const std::string& replica = field.hlc.replica;
  return replica == "api" || replica == "worker" || replica == "agents";
}

bool is_same(const Identifier& a, const Identifier& b) {
  return a.scheme == b.scheme && is_same_ascii(a.value, b.value);
}

struct TextField {
  std::string_view name;
  std::optional<std::string> BookMetadata::*own, CanonicalMetadata::*catalog;
};
constexpr TextField text_fields[] = {
    {"language", &BookMetadata::language, &CanonicalMetadata::language},
    {"publisher", &BookMetadata::publisher, &CanonicalMetadata::publisher},
    {"published", &BookMetadata::published, &CanonicalMetadata::published},
    {"description", &BookMetadata::description, &CanonicalMetadata::description},
};

// Whether the catalog has a value for the field; puts it into `to` when there is one.
bool take(const CanonicalMetadata& catalog, std::string_view field, BookMetadata* to) {
  const auto take_text = [&](const std::optional<std::string>& text, auto BookMetadata::* member) {
    if (!text || is_blank(*text)) return false;
    if (to) to->*member = std::string(trim(*text));
    return true;
  };
  if (field == "title") return take_text(catalog.title, &BookMetadata::title);
  for (const TextField& text : text_fields) {
    if (text.name == field) return take_text(catalog.*text.catalog, text.own);
  }
  if (field == "series") {
    if (!catalog.series || is_blank(catalog.series->name)) return false;
    if (to) to->series = catalog.series;
    return true;
  }
  if (field == "authors") {
    std::vector<model::Author> authors;
    for (const model::CanonicalAuthor& author : catalog.authors) {
      if (!is_blank(author.name)) authors.push_back({author.name, author.sort_name});
    }
    if (authors.empty()) return false;
    if (to) to->authors = std::move(authors);
    return true;
  }
  if (catalog.identifiers.empty()) return false;
  if (to) {
    std::vector<Identifier> all = catalog.identifiers;
    for (Identifier& own : to->identifiers) {
      if (std::ranges::none_of(all, [&](const Identifier& known) { return is_same(known, own); }))
        all.push_back(std::move(own));
    }
    to->identifiers = std::move(all);
  }
  return true;
}

template <class T>
std::optional<T> read(const model::EntityState& book, std::string_view field) {
  T value;
  json::Error unread;
  return json::from_value(value_of(book, field), value, unread) ? std::optional(std::move(value)) : std::nullopt;
}

}  // namespace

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

  const json::Value* edits[std::size(layered_fields)] = {};
  bool is_known = !layers.fields_only;
  for (std::size_t i = 0; i < std::size(layered_fields); ++i) {
    const FieldState* field = find(book, layered_fields[i]);
    if (!field) continue;
    is_known = true;
    if (metadata ? is_newer(*field, *metadata) : is_from_service(*field) || read_source(field->value))
      edits[i] = &field->value;
    else if (!metadata)
      set_meta_field(layers.file, layered_fields[i], field->value);
  }
  if (!is_known) return {};

  if (book.sets.contains("tags")) layers.file.tags = members(book, "tags");
  if (const FieldState* subjects = find(book, "subjects"); subjects && (!metadata || is_newer(*subjects, *metadata))) {
    layers.file.subjects.clear();
    if (const auto* list = subjects->value.list()) {
      for (const json::Value& subject : *list) {
        if (subject.text()) layers.file.subjects.push_back(*subject.text());
      }
    }
  }
  if (auto link = catalog_link(book)) layers.catalog = std::move(link->canonical);

  layers.effective = layers.file;
  for (std::size_t i = 0; i < std::size(layered_fields); ++i) {
    FieldLayer& source = layers.sources[i];
    source.field = layered_fields[i];
    const bool is_edited = edits[i] && !is_source_shaped(*edits[i]);
    source.pinned_file = edits[i] && read_source(*edits[i]) == Source::file;
    const bool shows_catalog = !is_edited && !source.pinned_file;
    source.catalog_available =
        layers.catalog && take(*layers.catalog, source.field, shows_catalog ? &layers.effective : nullptr);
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
  if (catalog_link(book)) return {};
  return read<model::CatalogSuggestion>(book, "catalog_suggestion");
}

}  // namespace core::sync
