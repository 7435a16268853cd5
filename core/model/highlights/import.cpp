/*
 * Checks the size of a highlight file and puts an import job's progress, result and errors into
 * words.
 */
#include "core/model/highlights/import.h"

#include <algorithm>

#include "core/base/words.h"

namespace model {

std::optional<std::string> highlight_file_issue(std::uint64_t bytes) {
  if (bytes == 0) return "The file is empty.";
  // A file of exactly 10485760 bytes still passes.
  if (bytes > largest_highlight_file) return "The file is larger than 10 MB. Split the export and import the parts.";
  return {};
}

std::string summary(const HighlightImport& job) {
  using std::to_string;
  // Comes first, since a failed job counts as finished too.
  if (has_failed(job)) return "The import failed.";
  // With 10 rows and 4 pending it shows 6 of 10. The min() keeps the difference from dropping
  // below 0 if more are pending than there are rows.
  if (!is_finished(job))
    return "Importing… " + to_string(job.rows - std::min(job.pending, job.rows)) + " of " + to_string(job.rows) +
           " rows";
  std::string line = to_string(job.created) + " new, " + to_string(job.updated) + " updated, " +
                     to_string(job.unchanged) + " unchanged";
  if (job.unmatched) line += " · " + to_string(job.unmatched) + " not matched to a book";
  if (job.invalid) line += " · " + core::counted(job.invalid, "row") + " skipped";
  return line;
}

std::vector<std::string> error_lines(const HighlightImport& job) {
  std::vector<std::string> lines;
  for (const HighlightImportError& error : job.errors)
    if (lines.size() < 10) lines.push_back("line " + std::to_string(error.line) + ": " + error.message);
  return lines;
}

}  // namespace model
