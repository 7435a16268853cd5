#include "core/features/catalog/sources.h"

#include <algorithm>
#include <utility>

#include "core/base/text.h"
#include "core/base/words.h"

namespace features {
namespace {

using model::BookMetadata;
using model::FieldOrigin;
using model::FieldSource;

constexpr std::pair<const char*, const char*> labels[] = {
    {"title", "Title"},
    {"authors", "Authors"},
    {"series", "Series"},
    {"publisher", "Publisher"},
    {"published", "Published"},
    {"language", "Language"},
    {"identifiers", "Identifiers"},
    {"description", "Description"},
};

std::string provider_name(const std::string& id) {
  constexpr std::pair<std::string_view, const char*> names[] = {
      {"isbndb", "ISBNdb"},
      {"hardcover", "Hardcover"},
      {"openlibrary", "Open Library"},
      {"google_books", "Google Books"},
      {"fixture", "test data"},
  };
  const auto* const known = std::ranges::find(names, id, &std::pair<std::string_view, const char*>::first);
  return known == std::end(names) ? id : known->second;
}

BookMetadata as_book(const model::CanonicalMetadata& catalog) {
  BookMetadata book{.title = catalog.title.value_or(""),
                    .language = catalog.language,
                    .publisher = catalog.publisher,
                    .published = catalog.published,
                    .description = catalog.description,
                    .identifiers = catalog.identifiers,
                    .series = catalog.series};
  for (const model::CanonicalAuthor& author : catalog.authors) book.authors.push_back({author.name, author.sort_name});
  return book;
}

// One line, without line breaks.
std::string short_description(std::string_view description) {
  constexpr std::size_t longest = 120;  // characters
  const std::string text = core::joined(model::paragraphs(description), " ");
  if (core::length(text) <= longest) return text;
  return std::string(core::trim(core::cut(text, longest - 1))) + "…";
}

std::optional<std::string> shown(const BookMetadata& about, std::string_view field) {
  std::string text;
  const auto add = [&](const std::string& part) { text.append(text.empty() ? "" : ", ").append(part); };
  if (field == "title") text = about.title;
  if (field == "series" && about.series) text = model::series_line(*about.series);
  if (field == "publisher") text = about.publisher.value_or("");
  if (field == "published" && about.published) text = model::friendly_date(*about.published);
  if (field == "language" && about.language) text = model::language_name(*about.language);
  if (field == "description" && about.description) text = short_description(*about.description);
  if (field == "authors") text = core::joined(model::author_names(about));
  if (field == "identifiers") {
    for (const model::Identifier& identifier : about.identifiers) {
      if (identifier.scheme.kind != model::IdentifierScheme::uuid)
        add(model::identifier_label(identifier.scheme) + " " + identifier.value);
    }
  }
  return core::trim(text).empty() ? std::nullopt : std::optional(std::move(text));
}

std::string summary(const std::vector<FieldSource>& fields, bool is_matched) {
  std::vector<std::string> providers;
  bool has_file = false, has_catalog = false, has_edits = false;
  for (const FieldSource& field : fields) {
    has_file |= field.origin == FieldOrigin::file && field.file_value;
    has_catalog |= field.origin == FieldOrigin::catalog;
    has_edits |= field.origin == FieldOrigin::edited;
    if (field.provider && !std::ranges::count(providers, *field.provider)) providers.push_back(*field.provider);
  }
  std::string text;
  if (!providers.empty())
    text = "From " + core::listed(providers);
  else if (has_catalog)
    text = "From the catalog";
  else if (has_file || !has_edits)
    text = is_matched ? "From the book's file" : "From the book's file · not matched yet";
  if (!has_edits) return text;
  return text.empty() ? "Edited by you" : text + " · edited by you";
}

}  // namespace

model::MetadataSources metadata_sources(const core::sync::Layered& layers,
                                        std::optional<model::CatalogSuggestion> suggestion,
                                        std::optional<std::string> link_method) {
  model::MetadataSources sources;
  const auto catalog = layers.catalog ? std::optional(as_book(*layers.catalog)) : std::nullopt;
  for (const auto& [name, label] : labels) {
    const core::sync::FieldLayer* const layer = layers.field(name);
    if (!layer) continue;
    FieldSource field{.field = name, .label = label, .origin = layer->origin, .file_value = shown(layers.file, name)};
    if (catalog) field.catalog_value = shown(*catalog, name);
    if (layer->origin == FieldOrigin::catalog) {
      const auto provider = layers.catalog->sources.find(name);
      if (provider != layers.catalog->sources.end()) field.provider = provider_name(provider->second);
    }
    field.can_reset_to_catalog = layer->origin != FieldOrigin::catalog && layer->catalog_available;
    field.can_use_file_value =
        layer->origin != FieldOrigin::file && field.file_value && shown(layers.effective, name) != field.file_value;
    sources.fields.push_back(std::move(field));
  }
  sources.summary = summary(sources.fields, layers.catalog.has_value());
  sources.linked = layers.catalog || link_method;
  sources.link_method = std::move(link_method);
  sources.suggestion = std::move(suggestion);
  return sources;
}

}  // namespace features
