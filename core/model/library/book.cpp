/*
 * Turns the library's book records to and from JSON, and gathers the subjects for a book file that
 * leaves the library. The record macros list the fields by name, while an identifier's scheme is
 * read and written by hand, as it can be a bare word or an object. Both directions of that code
 * share one table of words, so json_read takes back what json_write puts out.
 */
#include "core/model/library/book.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"
#include "core/model/library/genres.h"

namespace model {
namespace {

// A word's index here is its Kind in both directions, so the order must be that of the enum.
// `other` comes after them and has no word, which is why json_write tests for it before it
// indexes.
constexpr std::string_view schemes[] = {"isbn", "asin", "uuid", "doi"};

}  // namespace

JSON_ENUM(BookStatus, "pending", "ready", "failed")
JSON_ENUM(LinkMethod, "identifier", "user", "agent")
JSON_ENUM(MatchedBy, "identifier", "title_author")
JSON_RECORD(Author, F(name), F(sort))

bool json_read(json::Reader& reader, IdentifierScheme& to) {
  constexpr std::string_view expected = "enum IdentifierScheme";
  std::string_view word;
  // A scheme comes as "isbn", as {"isbn": null} or as {"other": "name"}.
  const bool is_object = reader.next() == json::Reader::Next::object;
  if (!is_object) {
    if (!reader.text(word, expected)) return false;
  } else if (!reader.open('{', expected) || !reader.more('{') || !reader.key(word)) {
    return reader.fail("expected value");
  }
  const auto known = std::ranges::find(schemes, word);
  if (known != std::end(schemes)) {
    if (is_object && !reader.null()) return reader.wrong_type("unit");
    to = {static_cast<IdentifierScheme::Kind>(known - schemes), {}};
  } else if (is_object && word == "other") {
    // The key has been compared by now, so its view can take the value, which is then copied into
    // the name.
    if (!reader.text(word)) return false;
    to = {IdentifierScheme::other, std::string(word)};
  } else {
    return reader.fail("unknown variant `" + std::string(word) +
                       "`, expected one of `isbn`, `asin`, `uuid`, `doi`, `other`");
  }
  // An object names just one scheme, so one that has more after its first entry is refused.
  if (is_object && reader.more('{')) return reader.fail("expected value");
  return !reader.failed();
}

void json_write(json::Writer& writer, const IdentifierScheme& from) {
  if (from.kind != IdentifierScheme::other) return writer.text(schemes[from.kind]);
  writer.open('{');
  writer.key("other");
  writer.text(from.name);
  writer.close('}');
}

JSON_RECORD(Identifier, F(scheme), F(value))
JSON_RECORD(Series, F(name), F(index))
JSON_RECORD(SeriesRef, F(id), F(name), F(position), F(label), F(total))
JSON_RECORD(BookMetadata, F(title), F(authors, dflt), F(language), F(publisher), F(published), F(description),
            F(identifiers, dflt), F(series), F(tags, dflt), F(subjects, omit))

std::vector<std::string> export_subjects(const BookMetadata& book) {
  std::vector<std::string> subjects;
  std::set<std::string> seen;
  // Tags go first, so their spelling wins: the tag "Sea Stories" and the subject "sea stories"
  // give just "Sea Stories".
  for (const auto* list : {&book.tags, &book.subjects}) {
    for (const std::string& text : *list) {
      const std::string_view subject = core::trim(text);
      // Blank texts are dropped before they reach `seen`, and insert answers false for a key that
      // is already there.
      if (!subject.empty() && seen.insert(genres::subject_key(subject)).second) subjects.emplace_back(subject);
    }
  }
  return subjects;
}

JSON_RECORD(WorkSnapshot, F(title), F(authors, omit))
JSON_RECORD(CanonicalAuthor, F(id), F(name), F(sort_name))
JSON_RECORD(CanonicalMetadata, F(title), F(subtitle), F(authors, dflt), F(series), F(series_ref), F(publisher),
            F(published), F(language), F(description), F(page_count), F(identifiers, dflt), F(subjects, dflt),
            F(cover_id), F(sources, dflt))
JSON_RECORD(CatalogLinkValue, F(edition_id), F(work_id), F(method), F(confidence), F(canonical))
JSON_RECORD(CatalogSuggestion, F(edition_id), F(work_id), F(confidence), F(title), F(authors, dflt), F(first_published),
            F(publisher), F(cover_id))
JSON_RECORD(LinkRequest, F(edition_id))
JSON_RECORD(Book, F(id), F(blake3), F(size), F(media_type), F(format), F(status), F(metadata), F(has_cover, dflt),
            F(collections, dflt), F(work_id), F(reading), F(created_at))
JSON_RECORD(LibraryLink, F(book_id), F(edition_id), F(work_id), F(method), F(confidence), F(matched_by), F(created_at),
            F(updated_at))
JSON_DOCUMENT(BookDocument, F(metadata, dflt), F(collections, dflt), F(status, dflt), F(blake3, dflt), F(size, dflt),
              F(media_type, dflt), F(work_id, dflt), F(cover_version, dflt), F(protection, omit), F(genres, omit),
              F(hidden_genres, omit), F(other_subjects, omit))

}  // namespace model
