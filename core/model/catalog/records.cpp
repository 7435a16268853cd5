/*
 * Defines the JSON form of the catalog's records: enums first, then the small records, then the
 * works, series, authors and pages built from them. Author pages and buy menus start from values
 * of these types. The lists name fields one by one, so a new member of a record takes part in the
 * JSON only once it is added here as well.
 */
#include "core/model/catalog/records.h"

#include "core/json/codec.h"

namespace model {

// The enum lists give only the JSON names, not the enumerators, so their order has to follow the
// declaration of each enum. For BuyFormat the order matters a second time: buy_menu uses the
// number of the format as an index into its table of captions, where print is 0, ebook 1,
// audiobook 2 and other 3. Moving a name means changing the enum and that table with it.
JSON_ENUM(WorkStatus, "active", "pending_review", "merged", "hidden")
JSON_OPEN_ENUM(EnrichmentState, "complete", "pending", "refreshing", "unavailable", "unknown")
JSON_ENUM(ReleasePrecision, "day", "month", "year")
JSON_OPEN_ENUM(BuyFormat, "print", "ebook", "audiobook", "other")
JSON_OPEN_ENUM(ProviderSearchState, "not_needed", "complete", "pending", "unavailable", "off", "other")
JSON_RECORD(Enrichment, F(state), F(fetched_at))
JSON_RECORD(WorkRelease, F(date), F(precision), F(forthcoming), F(source))
JSON_RECORD(SeriesRating, F(count), F(mean_half_stars))
JSON_RECORD(CatalogAuthor, F(id), F(name), F(sort_name), F(role))
JSON_RECORD(CatalogIdentifier, F(scheme), F(value))
JSON_RECORD(FieldProvenance, F(field), F(provider), F(provider_ref), F(fetched_at))
JSON_RECORD(Attribution, F(provider), F(text), F(url))
JSON_RECORD(WorkSummary, F(id), F(title), F(original_title), F(title_language), F(authors), F(first_published),
            F(cover))
JSON_RECORD(Work, F(id), F(title), F(subtitle), F(original_title), F(title_language), F(sort_title), F(authors),
            F(original_language), F(first_published), F(description), F(subjects, dflt), F(series), F(series_ref),
            F(status), F(editions_count), F(cover), F(provenance), F(attributions), F(redirected_from), F(enrichment),
            F(release), F(created_at), F(updated_at))
JSON_RECORD(SeriesWork, F(id), F(title), F(original_title), F(title_language), F(position), F(label), F(authors),
            F(first_published), F(cover), F(rating), F(viewer_shelf, tolerant), F(enrichment))
JSON_RECORD(CatalogSeries, F(id), F(name), F(description), F(authors), F(works, tolerant), F(total),
            F(identifiers, dflt), F(provenance), F(attributions), F(redirected_from), F(enrichment))
JSON_RECORD(AuthorWork, F(id), F(title), F(original_title), F(title_language), F(first_published), F(series),
            F(series_ref), F(cover), F(coauthors, dflt), F(editions_count), F(viewer_shelf, tolerant), F(summary),
            F(enrichment))
JSON_RECORD(AuthorSeries, F(id), F(name), F(works_count), F(total), F(work_ids, dflt))
JSON_RECORD(AuthorDetail, F(id), F(name), F(sort_name), F(alternate_names, dflt), F(bio), F(birth_date), F(death_date),
            F(photo_url), F(works_count), F(readers_count), F(average_rating), F(identifiers, dflt), F(provenance),
            F(attributions), F(refreshed_at), F(enrichment), F(series, dflt))
JSON_RECORD(AuthorResolveRequest, F(name), F(titles, omit))
JSON_RECORD(AuthorResolveResponse, F(author))
JSON_RECORD(CatalogSearchPage, F(items, tolerant), F(provider_search), F(next_cursor))
JSON_RECORD(Page<AuthorWork>, F(items, tolerant), F(next_cursor))
JSON_RECORD(BuyLink, F(store), F(label), F(format), F(url))
JSON_RECORD(BuyLinks, F(links), F(disclosures))

}  // namespace model
