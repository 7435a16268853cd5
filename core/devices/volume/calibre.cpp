/*
 * Turns two JSON texts found on a reader into plain values: the drive info gives one store id, the
 * cache gives an entry for each record that names a path. `parse` decodes the text, and fields are
 * then looked up by `member`, which takes off the type tags on both sides of the lookup. A text
 * that does not decode yields an empty result, not an error, so callers need no handler.
 */
#include "core/devices/volume/calibre.h"

#include "core/base/text.h"
#include "core/json/value.h"

namespace devices {
namespace {

using json::Value;

// A date, a set and the like stand as {"__class__": ..., "__value__": ...}.
const Value& untagged(const Value& value) {
  // Both keys must be there, or the object is taken for plain data. Tags may be nested:
  // {"__class__": "a", "__value__": {"__class__": "b", "__value__": 5}} gives 5.
  const Value::Object* members = value.object();
  const bool is_tagged = members && members->contains("__class__") && members->contains("__value__");
  return is_tagged ? untagged(value["__value__"]) : value;
}

// Gives a reference into the record, so the document must outlive what is done with it.
const Value& member(const Value& record, std::string_view key) { return untagged(untagged(record)[key]); }

// Empty text counts as absent: a "publisher" of "" stays unset, and a "title" of "" becomes
// "Unknown".
std::optional<std::string> text_of(const Value& record, std::string_view key) {
  const std::string* text = member(record, key).text();
  return text && !text->empty() ? std::optional(*text) : std::nullopt;
}

// Elements that are not text are passed over, so ["a", 3, "b"] gives "a" and "b". Unlike in
// `text_of`, empty texts are kept.
std::vector<std::string> texts_of(const Value& record, std::string_view key) {
  std::vector<std::string> texts;
  if (const Value::List* list = member(record, key).list()) {
    for (const Value& element : *list) {
      if (const std::string* text = untagged(element).text()) texts.push_back(*text);
    }
  }
  return texts;
}

// Names are compared with their case: "ISBN" becomes `other` and keeps its name, so nothing is
// lost.
model::IdentifierScheme scheme_of(const std::string& name) {
  using Scheme = model::IdentifierScheme;
  if (name == "isbn") return {Scheme::isbn};
  if (name == "asin" || name == "amazon" || name == "mobi-asin") return {Scheme::asin};
  if (name == "uuid") return {Scheme::uuid};
  return {Scheme::other, name};
}

model::BookMetadata metadata_of(const Value& record) {
  model::BookMetadata book{.title = text_of(record, "title").value_or("Unknown"),
                           .publisher = text_of(record, "publisher"),
                           .description = text_of(record, "comments"),
                           .tags = texts_of(record, "tags")};
  for (std::string& name : texts_of(record, "authors")) book.authors.push_back({std::move(name)});
  if (const auto languages = texts_of(record, "languages"); !languages.empty()) book.language = languages[0];
  // An absent date can stand as the word "None". Of the others just the day is kept:
  // "2011-05-01T00:00:00+00:00" becomes "2011-05-01".
  if (const auto date = text_of(record, "pubdate"); date && date != "None") book.published = core::cut(*date, 10);
  if (const auto series = text_of(record, "series")) book.series = {*series, member(record, "series_index").number()};

  const Value::Object* identifiers = member(record, "identifiers").object();
  // Asked only when "identifiers" is not an object; an empty object there still wins.
  if (!identifiers) identifiers = member(record, "classifiers").object();
  if (!identifiers) return book;
  for (const auto& [name, value] : *identifiers) {
    if (const std::string* text = untagged(value).text()) book.identifiers.push_back({scheme_of(name), *text});
  }
  return book;
}

Value parse(std::string_view text) {
  Value document;
  json::Error error;
  // A failure drops whatever had been decoded into `document` by then.
  if (!json::decode(text, document, error)) return {};
  return document;
}

}  // namespace

std::optional<std::string> calibre_store_uuid(std::string_view drive_info) {
  return text_of(parse(drive_info), "device_store_uuid");
}

std::map<std::string, CalibreEntry> parse_calibre_cache(std::string_view cache) {
  const Value document = parse(cache);
  std::map<std::string, CalibreEntry> entries;
  if (!document.list()) return entries;
  for (const Value& record : *document.list()) {
    // A record without a path could not be matched to a file and is skipped. Of two with the same
    // path the later one stays.
    if (const auto path = text_of(record, "lpath"))
      entries[*path] = {member(record, "size").natural(), metadata_of(record)};
  }
  return entries;
}

}  // namespace devices
