/*
 * Defines the JSON form of the records that catalog and author pages are made of.
 */
#include "core/model/catalog/pages.h"

#include "core/json/codec.h"

namespace model {

// An author link has no keys in its JSON, so the order of the fields here decides which value is
// which.
JSON_TUPLE(AuthorLink, F(name), F(author_id))
JSON_DOCUMENT(CatalogWork, F(id), F(title), F(authors), F(author_ids), F(first_published), F(description),
              F(editions_count), F(library_book_id), F(subjects), F(series_line), F(series_id), F(pending))
JSON_DOCUMENT(BibliographyEntry, F(work_id), F(title), F(year), F(series_index), F(position_label), F(library_book_id),
              F(status, tolerant), F(coauthors), F(summary), F(pending))
JSON_DOCUMENT(BibliographyGroup, F(title), F(is_series), F(series_id), F(entries))
JSON_DOCUMENT(AuthorSeriesSummary, F(id), F(name), F(books_line), F(work_ids), F(progress_line), F(progress))

}  // namespace model
