#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/model/library/format.h"
#include "core/model/reading/status.h"
#include "core/model/refs.h"

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

enum class BookStatus { pending, ready, failed };
JSON_DECLARE(BookStatus);

enum class LinkMethod { identifier, user, agent };
JSON_DECLARE(LinkMethod);

enum class MatchedBy { identifier, title_author };
JSON_DECLARE(MatchedBy);

struct Author {
  std::string name;
  std::optional<std::string> sort;
};
JSON_DECLARE(Author);

// What an identifier is a number of: one of four known schemes, or any other by its name.
struct IdentifierScheme {
  enum Kind { isbn, asin, uuid, doi, other };
  Kind kind = isbn;
  std::string name;  // of another scheme

  bool operator==(const IdentifierScheme&) const = default;
};
bool json_read(json::Reader&, IdentifierScheme&);
void json_write(json::Writer&, const IdentifierScheme&);

struct Identifier {
  IdentifierScheme scheme;
  std::string value;
};
JSON_DECLARE(Identifier);

struct Series {
  std::string name;
  std::optional<double> index;
};
JSON_DECLARE(Series);

struct SeriesRef {
  Id id;
  std::string name;
  std::optional<double> position;
  std::optional<std::string> label;
  std::optional<std::uint32_t> total;
};
JSON_DECLARE(SeriesRef);

struct BookMetadata {
  std::string title;
  std::vector<Author> authors;
  std::optional<std::string> language, publisher, published, description;
  std::vector<Identifier> identifiers;
  std::optional<Series> series;
  std::vector<std::string> tags, subjects;
};
JSON_DECLARE(BookMetadata);

// Tags, then subjects, for a book file that leaves the library: the first written form of each.
std::vector<std::string> export_subjects(const BookMetadata& book);

// A book of the library that another one has the name of, or a part of it. They may be two: it is only for showing, for
// asking, and for not adding the same once more.
struct PossibleBook {
  Id id;
  bool operator==(const PossibleBook&) const = default;
};

struct WorkSnapshot {
  std::string title;
  std::vector<std::string> authors;
};
JSON_DECLARE(WorkSnapshot);

struct CanonicalAuthor {
  Id id;
  std::string name;
  std::optional<std::string> sort_name;
};
JSON_DECLARE(CanonicalAuthor);

struct CanonicalMetadata {
  std::optional<std::string> title, subtitle;
  std::vector<CanonicalAuthor> authors;
  std::optional<Series> series;
  std::optional<SeriesRef> series_ref;
  std::optional<std::string> publisher, published, language, description;
  std::optional<std::uint32_t> page_count;
  std::vector<Identifier> identifiers;
  std::vector<std::string> subjects;
  std::optional<Id> cover_id;
  std::map<std::string, std::string> sources;
};
JSON_DECLARE(CanonicalMetadata);

struct CatalogLinkValue {
  Id edition_id, work_id;
  std::string method;
  float confidence = 0;
  std::optional<CanonicalMetadata> canonical;
};
JSON_DECLARE(CatalogLinkValue);

struct CatalogSuggestion {
  Id edition_id, work_id;
  float confidence = 0;
  std::string title;
  std::vector<std::string> authors;
  std::optional<std::string> first_published, publisher;
  std::optional<Id> cover_id;
};
JSON_DECLARE(CatalogSuggestion);

struct LinkRequest {
  Id edition_id;
};
JSON_DECLARE(LinkRequest);

// A library book as the service keeps it.
struct Book {
  Id id;
  core::BlobHash blake3;
  std::uint64_t size = 0;
  std::string media_type;
  std::optional<BookFormat> format;
  BookStatus status{};
  BookMetadata metadata;
  bool has_cover = false;
  std::vector<std::string> collections;
  std::optional<Id> work_id;
  std::optional<BookReading> reading;
  std::string created_at;
};
JSON_DECLARE(Book);

struct LibraryLink {
  Id book_id, edition_id, work_id;
  LinkMethod method{};
  float confidence = 0;
  std::optional<MatchedBy> matched_by;
  std::string created_at, updated_at;
};
JSON_DECLARE(LibraryLink);

// What the library keeps of a book in its database.
struct BookDocument {
  BookMetadata metadata;
  std::vector<std::string> collections;
  std::optional<std::string> status, blake3;
  std::optional<std::int64_t> size;
  std::optional<std::string> media_type;
  std::optional<Id> work_id;
  std::optional<std::string> cover_version, protection;
  std::vector<std::string> genres, hidden_genres, other_subjects;
};
JSON_DECLARE(BookDocument);

// A book of the library, as lists and pages show it.
struct BookSummary : BookDocument {
  Id id;
  std::optional<std::string> created_hlc, modified_hlc;
  bool has_pending = false;  // changes that the service has not seen

  bool operator==(const BookSummary&) const = default;
};

}  // namespace model
