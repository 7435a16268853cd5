/*
 * Lays down the JSON form of the import types through the codec's macros: the words for each
 * enum's values, and the fields of each record that are read or written. The records cover the
 * state of an import, its rows in pages, undoing, publishing, fixing a row and the import of
 * highlights. A field that is not listed here has no part in the JSON.
 */
#include "core/model/social/imports.h"

#include "core/json/codec.h"

namespace model {

// The macros get the words alone, without the enumerators, so the words must stay in the order of
// the enum's declaration. ImportFormat is a closed set; the open ones below end in "unknown".
JSON_ENUM(ImportFormat, "auto", "goodreads", "storygraph", "generic")
JSON_OPEN_ENUM(ImportState, "matching", "done", "failed", "queued", "running", "paused", "undone", "unknown")
JSON_OPEN_ENUM(ImportPass, "parse", "isbn", "title", "lookup", "create", "retry", "unknown")
JSON_OPEN_ENUM(ImportOutcome, "added", "created", "kept_existing", "failed", "invalid", "skipped", "unknown")
JSON_OPEN_ENUM(ImportMatchedBy, "isbn", "title", "lookup", "created", "chosen", "unknown")
JSON_RECORD(ImportCounts, F(added), F(created), F(kept_existing), F(failed), F(invalid), F(skipped))
JSON_RECORD(ImportSummary, F(id), F(format), F(created_at), F(state), F(rows), F(pending), F(matched), F(unmatched),
            F(invalid), F(published), F(skipped), F(lookups_used), F(lookup_budget), F(audience), F(counts), F(pass),
            F(reason), F(resume_at), F(updated_at), F(finished_at))
JSON_RECORD(Page<ImportSummary>, F(items, tolerant), F(next_cursor))
JSON_RECORD(ImportedRow, F(id), F(line), F(title), F(authors), F(work), F(pending_review, dflt), F(cover_url), F(shelf),
            F(shelves, dflt), F(half_stars), F(confidence), F(matched_by), F(outcome), F(error))
JSON_RECORD(ImportedRowPage, F(items, tolerant), F(next_cursor), F(resume))
JSON_RECORD(UndoneImport, F(removed), F(kept))
JSON_RECORD(PublishFailure, F(draft_id), F(message))
JSON_RECORD(PublishRateLimited, F(action), F(retry_after), F(remaining))
JSON_RECORD(PublishResult, F(published), F(failures), F(rate_limited))
JSON_RECORD(FixImportRow, F(work_id), F(skip))
JSON_RECORD(UpdateImport, F(audience))
JSON_RECORD(PublishImport, F(audience), F(draft_ids))
JSON_RECORD(HighlightImportError, F(line), F(message))
JSON_RECORD(HighlightImport, F(id), F(format), F(state), F(created_at), F(finished_at), F(rows), F(pending), F(created),
            F(updated), F(unchanged), F(invalid), F(matched), F(unmatched), F(errors, dflt))

}  // namespace model
