/*
 * Holds the plain data in which the catalog's works, series, authors, search pages and buying
 * links pass through JSON. The structs have no methods; functions such as catalog_hit,
 * catalog_work and merge_series turn them into what a page shows. A type stands below the ones it
 * holds by value, since those must be complete first, and JSON_DECLARE follows each to tie it to
 * the codec. An optional member keeps "not given" apart from an empty text or a zero, while a list
 * can only be empty.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/library/book.h"
#include "core/model/page.h"

namespace model {

enum class WorkStatus { active, pending_review, merged, hidden };
JSON_DECLARE(WorkStatus);

// is_pending accepts `pending` alone, so `refreshing` and `unknown` do not mark a page as
// unfinished. `complete` comes first and is therefore what a value-initialised state holds.
enum class EnrichmentState { complete, pending, refreshing, unavailable, unknown };
JSON_DECLARE(EnrichmentState);

enum class ReleasePrecision { day, month, year };
JSON_DECLARE(ReleasePrecision);

enum class BuyFormat { print, ebook, audiobook, other };
JSON_DECLARE(BuyFormat);

enum class ProviderSearchState { not_needed, complete, pending, unavailable, off, other };
JSON_DECLARE(ProviderSearchState);

struct Enrichment {
  EnrichmentState state{};
  std::optional<std::string> fetched_at;
};
JSON_DECLARE(Enrichment);

struct WorkRelease {
  std::string date;
  // Starts as `day`, the first enumerator, so it has to be set whenever `date` is known less
  // exactly.
  ReleasePrecision precision{};
  bool forthcoming = false;
  std::optional<std::string> source;
};
JSON_DECLARE(WorkRelease);

struct SeriesRating {
  std::uint32_t count = 0;
  // In half stars, unlike SeriesEntry::rating: stars_of turns 8 into 4. It can be absent while
  // `count` is set, and entry_of then still copies the count.
  std::optional<float> mean_half_stars;
};
JSON_DECLARE(SeriesRating);

struct CatalogAuthor {
  Id id;
  // catalog_work and merge_series compare `role` with "aut" to choose whose names they show or
  // link.
  std::string name, sort_name, role;
};
JSON_DECLARE(CatalogAuthor);

struct CatalogIdentifier {
  std::string scheme, value;
};
JSON_DECLARE(CatalogIdentifier);

struct FieldProvenance {
  std::string field, provider;
  std::optional<std::string> provider_ref;
  std::string fetched_at;
};
JSON_DECLARE(FieldProvenance);

struct Attribution {
  std::string provider, text;
  std::optional<std::string> url;
};
JSON_DECLARE(Attribution);

struct WorkSummary {
  Id id;
  std::string title;
  std::optional<std::string> original_title, title_language;
  std::vector<std::string> authors;
  // Text and not a date type, as it may be partial or vague: leading_year takes 1999 from
  // "1999-04" and nothing from "c. 1999".
  std::optional<std::string> first_published;
  std::optional<CatalogCover> cover;
};
JSON_DECLARE(WorkSummary);

struct Work {
  Id id;
  std::string title;
  std::optional<std::string> subtitle, original_title, title_language;
  std::string sort_title;
  std::vector<CatalogAuthor> authors;
  std::optional<std::string> original_language, first_published, description;
  std::vector<std::string> subjects;
  // catalog_work reads this and `series_ref` separately: the first gives the line of text, the
  // second the id, and either may come without the other.
  std::optional<Series> series;
  std::optional<SeriesRef> series_ref;
  WorkStatus status{};
  std::uint32_t editions_count = 0;
  std::optional<CatalogCover> cover;
  std::vector<FieldProvenance> provenance;
  std::vector<Attribution> attributions;
  std::optional<Id> redirected_from;
  std::optional<Enrichment> enrichment;
  std::optional<WorkRelease> release;
  std::string created_at, updated_at;
};
JSON_DECLARE(Work);

struct SeriesWork {
  Id id;
  std::string title;
  std::optional<std::string> original_title, title_language;
  // A double because shorter works stand at 0 or between books, as 1.5 does. A work without a
  // position counts as a main book and is sorted last.
  std::optional<double> position;
  std::optional<std::string> label;
  std::vector<std::string> authors;
  std::optional<std::string> first_published;
  std::optional<CatalogCover> cover;
  std::optional<SeriesRating> rating;
  // Becomes the entry's status only when no owned copy supplies one.
  std::optional<Shelf> viewer_shelf;
  std::optional<Enrichment> enrichment;
};
JSON_DECLARE(SeriesWork);

struct CatalogSeries {
  Id id;
  std::string name;
  std::optional<std::string> description;
  std::vector<CatalogAuthor> authors;
  std::vector<SeriesWork> works;
  // Not bound to the length of `works`; merge_series takes the larger of this and the number of
  // main books it finds.
  std::optional<std::uint32_t> total;
  std::vector<CatalogIdentifier> identifiers;
  std::vector<FieldProvenance> provenance;
  std::vector<Attribution> attributions;
  std::optional<Id> redirected_from;
  std::optional<Enrichment> enrichment;
};
JSON_DECLARE(CatalogSeries);

struct AuthorWork {
  Id id;
  std::string title;
  std::optional<std::string> original_title, title_language, first_published;
  std::optional<Series> series;
  std::optional<SeriesRef> series_ref;
  std::optional<CatalogCover> cover;
  std::vector<std::string> coauthors;
  std::uint32_t editions_count = 0;
  std::optional<Shelf> viewer_shelf;
  std::optional<std::string> summary;
  std::optional<Enrichment> enrichment;
};
JSON_DECLARE(AuthorWork);

struct AuthorSeries {
  Id id;
  std::string name;
  std::uint32_t works_count = 0;
  std::optional<std::uint32_t> total;
  std::vector<Id> work_ids;
};
JSON_DECLARE(AuthorSeries);

struct AuthorDetail {
  Id id;
  std::string name, sort_name;
  std::vector<std::string> alternate_names;
  std::optional<std::string> bio, birth_date, death_date, photo_url;
  std::uint32_t works_count = 0;
  std::optional<std::uint32_t> readers_count;
  std::optional<float> average_rating;
  std::vector<CatalogIdentifier> identifiers;
  std::vector<FieldProvenance> provenance;
  std::vector<Attribution> attributions;
  std::optional<std::string> refreshed_at;
  std::optional<Enrichment> enrichment;
  std::vector<AuthorSeries> series;
};
JSON_DECLARE(AuthorDetail);

struct AuthorResolveRequest {
  std::string name;
  std::vector<std::string> titles;
};
JSON_DECLARE(AuthorResolveRequest);

struct AuthorResolveResponse {
  std::optional<AuthorDetail> author;
};
JSON_DECLARE(AuthorResolveResponse);

struct CatalogSearchPage {
  std::vector<WorkSummary> items;
  // Being optional, it can tell a page that says nothing about providers from one that says
  // `not_needed`.
  std::optional<ProviderSearchState> provider_search;
  Cursor next_cursor;
};
JSON_DECLARE(CatalogSearchPage);
JSON_DECLARE(Page<AuthorWork>);

struct BuyLink {
  std::string store, label;
  BuyFormat format{};
  std::string url;
};
JSON_DECLARE(BuyLink);

struct BuyLinks {
  std::vector<BuyLink> links;
  std::vector<std::string> disclosures;
};
JSON_DECLARE(BuyLinks);

}  // namespace model
