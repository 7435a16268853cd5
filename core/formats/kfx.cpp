/*
 * Reads the metadata of a KFX container without following its index: it searches the bytes behind
 * the container header for entity marks and takes what lies between two marks as one entity.
 * Payloads in Ion are parsed and searched for pairs of a known name and a value. When all entities
 * are through, the book's fields are picked from the pairs. An entity that cannot be read is
 * passed over, but a damaged container header or a protected container ends the reading with an
 * error.
 */
#include "core/formats/kfx.h"

#include <algorithm>
#include <vector>

#include "core/formats/error.h"
#include "core/formats/ion.h"
#include "core/formats/text.h"

namespace formats::kfx {
namespace {

constexpr Limit entity_count{"KFX entity count", 100'000};
// The first mark is in two pieces because the D would otherwise be read as a further hex digit of
// \xEA. The second is given its length because it contains a zero byte, where a plain literal
// would end.
constexpr std::string_view drm_mark =
                               "\xEA"
                               "DRMION\xEE",
                           ion_mark{"\xE0\1\0\xEA", 4};

// Positions come out in rising order, which `read` needs to take each one as the end of the entity
// before. The count is checked in the loop, so the list cannot grow far past the limit.
std::vector<std::uint64_t> find_entities(ByteView file, std::uint64_t start) {
  constexpr std::string_view mark = "ENTY";
  std::vector<std::uint64_t> entities;
  for (auto at = file.text().find(mark, start); at != std::string_view::npos;
       at = file.text().find(mark, at + mark.size())) {
    entities.push_back(at);
    entity_count.check(entities.size());
  }
  return entities;
}

// The facts of a book are structures of two texts, a fact's name and its value. The names of the fields are symbols
// that say nothing here.
class Facts {
 public:
  // Goes down through annotations, sequences and structures. Name and value may stand in either
  // order: fields with "Some Book" and "title" give the pair title, "Some Book". If both are known
  // names, the first field is the name. The fields are searched even after a match.
  void collect(const ion::Value& value) {
    if (const auto* annotated = std::get_if<ion::Annotated>(&value.content)) return collect(annotated->value[0]);
    if (const auto* sequence = std::get_if<ion::Sequence>(&value.content))
      for (const auto& element : sequence->values) collect(element);
    const auto* structure = std::get_if<ion::Struct>(&value.content);
    if (!structure) return;
    if (structure->fields.size() == 2) {
      const auto a = structure->fields[0].value.text(), b = structure->fields[1].value.text();
      if (a && b && is_name(*a)) {
        pairs_.emplace_back(*a, *b);
      } else if (a && b && is_name(*b)) {
        pairs_.emplace_back(*b, *a);
      }
    }
    for (const auto& [name, field] : structure->fields) collect(field);
  }

  bool has(std::string_view name) const { return std::ranges::count(pairs_, name, &Pair::first) > 0; }
  // Of several values the first, also when it is blank.
  std::optional<std::string> first(std::string_view name) const {
    const auto pair = std::ranges::find(pairs_, name, &Pair::first);
    return pair == pairs_.end() ? std::nullopt : clean_text(decode_utf8(pair->second));
  }
  std::vector<std::string> all(std::string_view name) const {
    UniqueStrings values;
    for (const auto& [key, value] : pairs_)
      if (auto text = key == name ? clean_text(decode_utf8(value)) : std::nullopt) values.push(std::move(*text));
    return values.take();
  }

 private:
  using Pair = std::pair<std::string_view, std::string_view>;

  // A fact whose name is not in this list is never stored, so a new name that `read` asks for has
  // to be added here too.
  static bool is_name(std::string_view text) {
    constexpr std::string_view names[] = {"ASIN",      "title",      "author",     "language",    "asset_id",
                                          "publisher", "issue_date", "content_id", "description", "cde_content_type"};
    return std::ranges::count(names, text) > 0;
  }

  // Views, not copies: the text they point at has to live as long as they are used.
  std::vector<Pair> pairs_;
};

// An ASIN fact decides even when its value is blank. Without one, the asset_id serves if it looks
// like an ASIN: "B00ABCDEFG" fits with its ten capitals and digits, a longer id or one with small
// letters does not.
std::optional<std::string> find_asin(const Facts& facts) {
  if (facts.has("ASIN")) return facts.first("ASIN");
  const auto asset = facts.first("asset_id");
  const auto fits = [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'); };
  return asset && asset->size() == 10 && std::ranges::all_of(*asset, fits) ? asset : std::nullopt;
}

}  // namespace

std::pair<model::BookMetadata, Details> read(ByteView file) {
  input_file.check(file.size());
  // Comes before the signature check, since a protected file does not start with CONT and would be
  // reported as no container.
  if (file.starts_with(drm_mark)) throw FormatError::drm("KFX DRMION container");
  if (!file.starts_with("CONT")) throw FormatError::not_container("missing KFX CONT signature");
  const auto version = file.u16le(4);
  const auto header_size = file.u32le(6);
  if (!header_size) throw FormatError::truncated("KFX container header");
  if (*header_size < 18 || *header_size > file.size())
    throw FormatError::malformed("KFX container header", "header length " + std::to_string(*header_size));

  Details details;
  // Present for sure: the header size was read from the bytes behind it.
  details.version = *version;
  const auto entities = find_entities(file, *header_size);
  details.entity_count = entities.size();
  Facts facts;
  for (std::size_t i = 0; i < entities.size(); ++i) {
    const std::uint64_t end = i + 1 < entities.size() ? entities[i + 1] : file.size();
    // The entity's header length stands 6 bytes behind the start of the mark, and the payload
    // begins that many bytes from the same start.
    const auto entity_header = file.u32le(entities[i] + 6);
    const auto payload = entity_header ? file.slice(entities[i] + *entity_header, end) : std::nullopt;
    if (!payload) continue;
    // Such an entity is only noted. It fails the next test and is skipped, while the others are
    // still read.
    if (payload->starts_with(drm_mark)) details.drm_entities = true;
    if (!payload->starts_with(ion_mark)) continue;
    try {
      for (const auto& value : ion::parse(*payload)) facts.collect(value);
    } catch (const FormatError&) {}  // the other entities may still say enough
  }

  details.asin = find_asin(facts);
  details.cde_content_type = facts.first("cde_content_type");
  details.content_id = facts.first("content_id");
  model::BookMetadata book;
  book.title = facts.first("title").value_or("");
  for (auto& name : facts.all("author")) book.authors.push_back({std::move(name), {}});
  book.language = facts.first("language");
  book.publisher = facts.first("publisher");
  book.published = facts.first("issue_date");
  book.description = facts.first("description");
  if (details.asin)
    book.identifiers.emplace_back(model::IdentifierScheme{model::IdentifierScheme::asin}, *details.asin);
  return {std::move(book), std::move(details)};
}

std::optional<CoverImage> extract_cover(ByteView file) {
  // Called for its errors alone: a file that `read` refuses is refused here too.
  read(file);
  return {};
}

}  // namespace formats::kfx
