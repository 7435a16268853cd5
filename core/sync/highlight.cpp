/*
 * Reads highlights out of entity state, checks the values written to them, and builds the keys
 * that tell one passage from another. New highlights and later changes share `check`; only a new
 * one may bring its source and source key, which stay fixed afterwards. Reading drops values that
 * do not decode instead of failing. The key builders rest on the normalised forms of title and
 * author, so a change to those forms changes the Kindle keys of passages already stored, and they
 * would no longer be recognised.
 */
#include "core/sync/highlight.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

constexpr std::size_t longest_key = 512, longest_scheme = 64;  // bytes

std::string at_most(std::size_t bytes) { return "at most " + std::to_string(bytes) + " bytes"; }

// Runs of letters and digits, in lower case.
std::vector<std::string> words(std::string_view text) {
  std::vector<std::string> words;
  bool is_inside = false;
  for (std::size_t at = 0; at < text.size();) {
    const auto character = static_cast<UChar32>(next_character(text, at));
    // The mask takes in the whole number category, so Roman numeral signs and superscript digits
    // count as well as decimal digits. Whatever is neither letter nor number ends the word:
    // "Ender's" gives "ender" and "s".
    const bool is_digit = U_MASK(u_charType(character)) & U_GC_N_MASK;
    if (u_isUAlphabetic(character) || is_digit) {
      if (!is_inside) words.emplace_back();
      append(words.back(), static_cast<char32_t>(u_tolower(character)));
      is_inside = true;
    } else {
      is_inside = false;
    }
  }
  return words;
}

template <class Record>
std::optional<Record> read(const json::Value& value) {
  json::Error unread;
  Record record;
  // All or nothing: if decoding fails, the record is dropped, even if some of its members were
  // filled.
  return json::from_value(value, record, unread) ? std::optional(std::move(record)) : std::nullopt;
}

// Only a position given as text has a length to check; the other forms pass.
bool is_short(const model::Position& position) {
  const auto* text = std::get_if<std::string>(&position);
  return !text || text->size() <= longest_detail;
}

Refusal check_location(const json::Value& value) {
  // Null is good: it takes the location away.
  if (value.is_null()) return {};
  model::Location location;
  json::Error unread;
  if (!json::from_value(value, location, unread)) return bad_value("location", unread.message);
  // A missing end or page is replaced by the number 0, which is_short lets pass, so only those
  // that are there are measured.
  const bool is_good = !location.scheme.empty() && location.scheme.size() <= longest_scheme &&
                       is_short(location.start) && is_short(location.end.value_or(0.0)) &&
                       is_short(location.page.value_or(0.0)) && location.chapter.value_or("").size() <= longest_detail;
  return is_good ? Refusal()
                 : bad_value("location", "scheme must be 1-64 bytes; positions and chapter at most 1024 bytes");
}

Refusal check_review(const json::Value& value) {
  if (value.is_null()) return {};
  model::ReviewState review;
  json::Error unread;
  if (!json::from_value(value, review, unread)) return bad_value("review", unread.message);
  if (!has_time_form(review.due)) return bad_value("review", "must be an RFC 3339 timestamp");
  // isfinite is needed beside the comparisons, as infinity would pass them. An interval of 0 is
  // good, an ease of 0 is not.
  const bool is_good =
      std::isfinite(review.interval_days) && review.interval_days >= 0 && std::isfinite(review.ease) && review.ease > 0;
  return is_good ? Refusal() : bad_value("review", "interval_days must be >= 0 and ease > 0");
}

// Also the fields that only a new highlight brings.
Refusal check(std::string_view field, const json::Value& value) {
  const std::string* text = value.text();
  const auto needs = [&](bool is_good, std::string_view reason) {
    return is_good ? Refusal() : bad_value(field, reason);
  };
  // Text within the limit or null, which empties the field. The limit counts bytes, not
  // characters.
  const auto text_or_null = [&](std::size_t limit) {
    return text ? needs(text->size() <= limit, at_most(limit)) : needs(value.is_null(), "must be a string or null");
  };
  // Unlike the note, the text itself can't be null, so that case is turned away before
  // text_or_null could accept it.
  if (field == "text") return text ? text_or_null(longest_text) : needs(false, "must be a string");
  if (field == "note") return text_or_null(longest_text);
  if (field == "colour" || field == "source_title") return text_or_null(longest_detail);
  if (field == "kind" || field == "source")
    return needs(text && is_field_name(*text), "must match [a-z][a-z0-9_]{0,63}");
  if (field == "book_id")
    return needs(value.is_null() || (text && model::Id::parse(*text)), "must be a book UUID or null");
  if (field == "source_key")
    return needs(text && text->size() <= longest_key && !trim(*text).empty(),
                 "must be a non-empty string of " + at_most(longest_key));
  if (field == "source_authors") {
    const json::Value::List* authors = value.list();
    return needs(authors && authors->size() <= most_source_authors &&
                     std::ranges::all_of(*authors,
                                         [](const json::Value& author) {
                                           return author.text() && author.text()->size() <= longest_detail;
                                         }),
                 "must be an array of at most " + std::to_string(most_source_authors) + " strings");
  }
  if (field == "highlighted_at")
    return text ? needs(has_time_form(*text), "must be an RFC 3339 timestamp")
                : needs(value.is_null(), "must be an RFC 3339 timestamp or null");
  if (field == "favourite" || field == "hidden_at_source") return needs(value.boolean(), "must be a boolean");
  if (field == "location") return check_location(value);
  if (field == "review") return check_review(value);
  // A field that no rule above names is not refused here.
  return {};
}

// Where a subtitle, an edition or the number of a volume begins.
std::size_t end_of_name(std::string_view title) { return std::min(title.find_first_of("([:"), title.find(" - ")); }

}  // namespace

model::Highlight read_highlight(const model::Id& id, const model::EntityState& state) {
  const auto text = [&](std::string_view field) { return text_of(state, field); };
  const auto is_set = [&](std::string_view field) {
    const bool* truth = value_of(state, field).boolean();
    return truth && *truth;
  };
  model::Highlight highlight;
  highlight.id = id;
  // A book id that does not parse leaves the highlight without a book, the same as none at all.
  if (const auto book = model::Id::parse(text("book_id").value_or(""))) highlight.book_id = book;
  highlight.source = text("source").value_or("");
  highlight.source_key = text("source_key").value_or("");
  highlight.source_title = text("source_title");
  if (const auto* authors = value_of(state, "source_authors").list()) {
    // Entries that are not text are skipped one by one, and the other authors stay.
    for (const json::Value& author : *authors)
      if (author.text()) highlight.source_authors.push_back(*author.text());
  }
  highlight.kind = text("kind").value_or("highlight");
  highlight.text = text("text").value_or("");
  highlight.note = text("note");
  highlight.location = read<model::Location>(value_of(state, "location"));
  highlight.colour = text("colour");
  highlight.highlighted_at = text("highlighted_at");
  highlight.favourite = is_set("favourite");
  highlight.tags = members(state, "tags");
  highlight.review = read<model::ReviewState>(value_of(state, "review"));
  highlight.hidden_at_source = is_set("hidden_at_source");
  highlight.deleted = state.deleted.has_value();
  return highlight;
}

// The source key can't change after creation, so its op id is that of the creating operation. A
// book_id with the same op id came with it; another op id means a later write, which counts as a
// decision even if it emptied the field.
bool has_chosen_book(const model::EntityState& state) {
  const auto book = state.fields.find("book_id"), made = state.fields.find("source_key");
  return book != state.fields.end() && made != state.fields.end() && book->second.op_id != made->second.op_id;
}

std::string manual_key(std::string_view id) { return "manual:" + std::string(id); }
std::string reader_key(std::string_view id) { return "rd:" + std::string(id); }

std::string kobo_key(std::string_view device, std::string_view annotation) {
  return "kobo:" + std::string(device) + ":" + std::string(annotation);
}

std::string kindle_key(std::string_view device, std::string_view title, std::string_view author, std::string_view kind,
                       std::string_view place) {
  constexpr std::size_t longest_book = 448;  // leaves room for the rest. A collection may have many authors
  std::string book = normalise_title(title) + "/" + normalise_author(author);
  // A long book is cut to 448 - 17 = 431 bytes, and key_beside adds 17 that are derived from the
  // whole of it. So two long books with the same beginning still get different keys, and of the
  // 512 bytes 64 are left for the prefix, the device, the kind and the place.
  if (book.size() > longest_book) book = key_beside(cut_bytes(book, longest_book - 17), book);
  return "kc:" + std::string(device) + ":" + book + ":" + std::string(kind) + ":" + std::string(place);
}

std::string key_beside(std::string_view key, std::string_view words) {
  // The ending is "t" and 16 hex digits, 17 bytes, and depends on the words alone.
  const std::string end = "t" + hex(blake3(words)).substr(0, 16);
  // A key that already has this ending is returned as it is, so a second call with the same words
  // changes nothing. A key of 505 bytes is cut to 495 so that the result stays within 512.
  return key.ends_with(end) ? std::string(key) : std::string(cut_bytes(key, longest_key - end.size())) + end;
}

std::string normalise_title(std::string_view title) {
  // Without a subtitle end_of_name is npos, and substr then takes the whole title.
  std::vector<std::string> parts = words(title.substr(0, end_of_name(title)));
  // "The Hobbit (Illustrated)" becomes "hobbit". A title that is nothing but an article keeps it,
  // else "A" would become empty and match other empty titles.
  if (parts.size() > 1 && (parts[0] == "a" || parts[0] == "an" || parts[0] == "the")) parts.erase(parts.begin());
  return joined(parts, " ");
}

std::string normalise_addition(std::string_view title) {
  // npos has to be brought down to the size, because substr throws for a start beyond the end.
  // "Dune: Deluxe Edition" gives "deluxe edition", a plain "Dune" gives an empty text.
  return joined(words(title.substr(std::min(end_of_name(title), title.size()))), " ");
}

std::string normalise_author(std::string_view author) {
  std::vector<std::string> parts = words(author);
  // Sorting makes "Tolkien, J. R. R." and "J. R. R. Tolkien" both "j r r tolkien".
  std::ranges::sort(parts);
  return joined(parts, " ");
}

std::uint64_t shuffle_key(std::uint64_t seed, std::string_view id) {
  const Digest digest = sha256(std::to_string(seed) + ":" + lower_ascii(id));
  std::uint64_t key = 0;
  // The first eight bytes of the digest, the first of them highest. The order of bytes is part of
  // the result: another one would shuffle differently for the same seed.
  for (int byte = 0; byte < 8; ++byte) key = key << 8 | digest[byte];
  return key;
}

// The refusal comes before the value is looked at, so even writing the same source again is
// refused.
Refusal check_highlight_field(std::string_view field, const json::Value& value) {
  return field == "source" || field == "source_key" ? fixed_at_create(field) : check(field, value);
}

Refusal check_new_highlight(const json::Value& value) {
  const json::Value::Object* members = value.object();
  if (!members) return bad_value("create", "value must be an object");
  // Presence is tested first, since the loop below sees only the members that are there. After
  // that the first bad member decides the refusal.
  for (const std::string_view required : {"source", "source_key"})
    if (!members->contains(required)) return bad_value(required, "required in create");
  for (const auto& [field, member] : *members) {
    // Tags are a set and change by their own operations, so they can't come along in the value of
    // a create.
    Refusal refusal = field == "tags" ? use_set_ops(field) : check(field, member);
    if (refusal) return refusal;
  }
  return {};
}

}  // namespace core::sync
