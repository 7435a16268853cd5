/*
 * Explains where the details a book shows come from: a row for each field that has a layer, with
 * the file's value, the catalog's value and what the reader may switch to, and one line that sums
 * them up. metadata_sources walks shown_fields, whose functions turn metadata into display text,
 * and takes a field's origin from its layer. Texts pass through shown, so a blank one counts as no
 * value. The summary is made from the finished rows, so it has to come after them.
 */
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

// An id that is not in the table is shown as it is, so a new provider needs no change here to
// appear.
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

// One line, without line breaks.
std::string short_description(std::string_view description) {
  constexpr std::size_t longest = 120;  // characters
  const std::string text = core::joined(model::paragraphs(description), " ");
  if (core::length(text) <= longest) return text;
  // A text of 300 characters is cut to 119, which leaves room for the ellipsis within 120.
  // Trimming keeps a space from standing before it.
  return std::string(core::trim(core::cut(text, longest - 1))) + "…";
}

std::string identifiers(const BookMetadata& about) {
  std::vector<std::string> all;
  for (const model::Identifier& identifier : about.identifiers) {
    // UUIDs are left out. A book that has no other identifier ends up without a value in this row.
    if (identifier.scheme.kind != model::IdentifierScheme::uuid)
      all.push_back(model::identifier_label(identifier.scheme) + " " + identifier.value);
  }
  return core::joined(all);
}

struct ShownField {
  std::string_view name;
  const char* label;
  std::string (*text)(const BookMetadata&);
};
// The order here is the order of the rows. The names are what layers.field and the catalog's
// sources are looked up by; the assert below compares just the number of rows, so the names must
// be kept in step by hand.
constexpr ShownField shown_fields[] = {
    {"title", "Title", [](const BookMetadata& about) { return about.title; }},
    {"authors", "Authors", [](const BookMetadata& about) { return core::joined(model::author_names(about)); }},
    {"series", "Series",
     [](const BookMetadata& about) { return about.series.transform(model::series_line).value_or(""); }},
    {"publisher", "Publisher", [](const BookMetadata& about) { return about.publisher.value_or(""); }},
    {"published", "Published",
     [](const BookMetadata& about) { return about.published.transform(model::friendly_date).value_or(""); }},
    {"language", "Language",
     [](const BookMetadata& about) { return about.language.transform(model::language_name).value_or(""); }},
    {"identifiers", "Identifiers", identifiers},
    {"description", "Description",
     [](const BookMetadata& about) { return about.description.transform(short_description).value_or(""); }},
};
static_assert(std::size(shown_fields) == std::size(core::sync::layered_fields), "a row each");

std::optional<std::string> shown(const BookMetadata& about, const ShownField& field) {
  std::string text = field.text(about);
  return core::trim(text).empty() ? std::nullopt : std::optional(std::move(text));
}

// Providers are named in the order they first appear, once each. If Hardcover gave the title and
// the reader edited the series, this gives "From Hardcover · edited by you".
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
  // The file is named only when no field comes from the catalog. If edits are all there is, the
  // text stays empty here and becomes "Edited by you" below.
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
  const auto catalog = layers.catalog ? std::optional(core::sync::catalog_metadata(*layers.catalog)) : std::nullopt;
  for (const ShownField& shown_field : shown_fields) {
    const std::string name(shown_field.name);
    const core::sync::FieldLayer* const layer = layers.field(name);
    if (!layer) continue;
    FieldSource field{.field = name,
                      .label = shown_field.label,
                      .origin = layer->origin,
                      .file_value = shown(layers.file, shown_field)};
    if (catalog) field.catalog_value = shown(*catalog, shown_field);
    // A provider is named just for a field that shows the catalog's value. This origin presumes
    // that layers.catalog is set.
    if (layer->origin == FieldOrigin::catalog) {
      const auto provider = layers.catalog->sources.find(name);
      if (provider != layers.catalog->sources.end()) field.provider = provider_name(provider->second);
    }
    field.can_reset_to_catalog = layer->origin != FieldOrigin::catalog && layer->catalog_available;
    // The file's value is offered if it would change what is seen. An edited title that reads the
    // same as the file's gets no such offer, as the displayed texts are compared.
    field.can_use_file_value = layer->origin != FieldOrigin::file && field.file_value &&
                               shown(layers.effective, shown_field) != field.file_value;
    sources.fields.push_back(std::move(field));
  }
  sources.summary = summary(sources.fields, layers.catalog.has_value());
  // A link method is enough to count as linked, even when the layers hold no catalog record.
  sources.linked = layers.catalog || link_method;
  sources.link_method = std::move(link_method);
  sources.suggestion = std::move(suggestion);
  return sources;
}

}  // namespace features
