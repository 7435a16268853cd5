/*
 * Plain data for two kinds of import, of books and of highlights, and for the requests and answers
 * around them. ImportSummary tells how far a whole import has come, ImportedRow what became of one
 * line, and the publish types deal with drafts by their ids. Nothing here computes anything.
 * Counters start at zero, and an optional keeps "not told" apart from a zero or an empty text.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

// The underscore is there because auto is a keyword. As the first enumerator, auto_ is also what
// format{} gives in a new ImportSummary.
enum class ImportFormat { auto_, goodreads, storygraph, generic };
JSON_DECLARE(ImportFormat);

// matching has the value 0, so a state that nobody has set reads as matching, not as unknown.
enum class ImportState { matching, done, failed, queued, running, paused, undone, unknown };
JSON_DECLARE(ImportState);

enum class ImportPass { parse, isbn, title, lookup, create, retry, unknown };
JSON_DECLARE(ImportPass);

enum class ImportOutcome { added, created, kept_existing, failed, invalid, skipped, unknown };
JSON_DECLARE(ImportOutcome);

enum class ImportMatchedBy { isbn, title, lookup, created, chosen, unknown };
JSON_DECLARE(ImportMatchedBy);

// The counters bear the names of the ImportOutcome enumerators other than unknown; a new outcome
// that is to be counted needs one here too.
struct ImportCounts {
  std::uint64_t added = 0, created = 0, kept_existing = 0, failed = 0, invalid = 0, skipped = 0;
};
JSON_DECLARE(ImportCounts);

struct ImportSummary {
  Id id;
  ImportFormat format{};
  std::string created_at;
  ImportState state{};
  std::uint64_t rows = 0, pending = 0, matched = 0, unmatched = 0, invalid = 0, published = 0, skipped = 0,
                lookups_used = 0, lookup_budget = 0;
  std::optional<Audience> audience;
  std::optional<ImportCounts> counts;
  std::optional<ImportPass> pass;
  std::optional<std::string> reason, resume_at, updated_at, finished_at;
};
JSON_DECLARE(ImportSummary);
JSON_DECLARE(Page<ImportSummary>);

struct ImportedRow {
  Id id;
  std::uint32_t line = 0;
  std::string title;
  std::vector<std::string> authors;
  std::optional<WorkRef> work;
  bool pending_review = false;
  std::optional<std::string> cover_url;
  std::optional<Shelf> shelf;
  std::vector<std::string> shelves;
  std::optional<std::uint8_t> half_stars;
  std::optional<double> confidence;
  std::optional<ImportMatchedBy> matched_by;
  std::optional<ImportOutcome> outcome;
  std::optional<std::string> error;
};
JSON_DECLARE(ImportedRow);

struct ImportedRowPage {
  std::vector<ImportedRow> items;
  Cursor next_cursor;
  std::string resume;  // asks for the rows that come later, when this is the last page
};
JSON_DECLARE(ImportedRowPage);

struct UndoneImport {
  std::uint64_t removed = 0, kept = 0;  // books; kept are those that the reader has changed since
};
JSON_DECLARE(UndoneImport);

struct PublishFailure {
  Id draft_id;
  std::string message;
};
JSON_DECLARE(PublishFailure);

struct PublishRateLimited {
  std::string action;
  std::uint64_t retry_after = 0, remaining = 0;
};
JSON_DECLARE(PublishRateLimited);

// One result can carry all three at once, so look at failures and rate_limited even when published
// is not 0.
struct PublishResult {
  std::uint64_t published = 0;
  std::vector<PublishFailure> failures;
  std::optional<PublishRateLimited> rate_limited;
};
JSON_DECLARE(PublishResult);

struct FixImportRow {
  std::optional<Id> work_id;
  std::optional<bool> skip;
};
JSON_DECLARE(FixImportRow);

struct UpdateImport {
  Audience audience{};
};
JSON_DECLARE(UpdateImport);

// No draft_ids and an empty list are different values; do not pass an empty list to mean that none
// were given.
struct PublishImport {
  std::optional<Audience> audience;
  std::optional<std::vector<Id>> draft_ids;
};
JSON_DECLARE(PublishImport);

struct HighlightImportError {
  std::uint64_t line = 0;
  std::string message;
};
JSON_DECLARE(HighlightImportError);

// Here format and state are strings, not ImportFormat and ImportState.
struct HighlightImport {
  Id id;
  std::string format, state, created_at;
  std::optional<std::string> finished_at;
  std::uint32_t rows = 0, pending = 0, created = 0, updated = 0, unchanged = 0, invalid = 0, matched = 0, unmatched = 0;
  std::vector<HighlightImportError> errors;
};
JSON_DECLARE(HighlightImport);

}  // namespace model
