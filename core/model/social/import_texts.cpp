/*
 * Chooses which import to show and puts its state, counts and rows into sentences for the reader.
 * The functions keep no state and work from the summary, row or preview they are given. is_running
 * and is_active sort the states for the choice and the wait note, while has_landed is the ground
 * for needs_check and can_fix. Values that are absent or unknown get a general wording, so callers
 * need not check for them first.
 */
#include "core/model/social/import_texts.h"

#include <algorithm>

#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/reading/status.h"

namespace model {
namespace {

constexpr std::uint64_t week_ms = 7 * 24 * 3'600'000;
// A lookup match with at least this confidence needs no check on that account.
constexpr double sure = 0.95;

std::string books(std::uint64_t count) { return core::grouped(count, "book"); }

// An unknown pass leaves the switch and gets the general phrase at the end, which import_headline
// also relies on when the summary names no pass.
std::string phase_text(ImportPass pass) {
  switch (pass) {
    case ImportPass::parse: return "Reading the file";
    case ImportPass::isbn:
    case ImportPass::title: return "Finding your books";
    case ImportPass::lookup: return "Looking up books we don’t have yet";
    case ImportPass::create: return "Adding books our catalog doesn’t have";
    case ImportPass::retry: return "Trying the failed rows again";
    case ImportPass::unknown: break;
  }
  return "Working through your file";
}

// An empty outcome equals none of these, so a row that is still being worked on has not landed.
bool has_landed(const ImportedRow& row) {
  using enum ImportOutcome;
  return row.outcome == added || row.outcome == created || row.outcome == kept_existing;
}

}  // namespace

bool is_running(const ImportSummary& summary) {
  using enum ImportState;
  return summary.state == matching || summary.state == queued || summary.state == running;
}

bool is_active(const ImportSummary& summary) { return is_running(summary) || summary.state == ImportState::paused; }

// Leaves out rows that are pending and those that are matched but not yet dealt with: 100 rows
// with 30 pending and 20 matched give 70 and then 50. The numbers are unsigned, so each std::min
// makes the result stop at 0 where it would otherwise wrap round.
std::uint64_t done_rows(const ImportSummary& summary) {
  const std::uint64_t begun = summary.rows - std::min(summary.rows, summary.pending);
  return begun - std::min(begun, summary.matched);
}

std::optional<ImportSummary> pick_current_import(std::span<const ImportSummary> imports, std::uint64_t now_ms) {
  // Without finished_at the age is taken from created_at, and a time that can't be parsed counts
  // as not recent. The week is added to the end, not taken from now_ms, so nothing can drop below
  // zero.
  const auto is_recent = [&](const ImportSummary& summary) {
    const auto ended = core::parse_time(summary.finished_at.value_or(summary.created_at));
    return (summary.state == ImportState::done || summary.state == ImportState::failed) && ended &&
           *ended + week_ms > now_ms;
  };
  // The whole list is searched for an active import before any ended one is considered, so a
  // paused import further down wins over one that finished today.
  auto found = std::ranges::find_if(imports, [](const ImportSummary& summary) { return is_active(summary); });
  if (found == imports.end()) found = std::ranges::find_if(imports, is_recent);
  return found == imports.end() ? std::nullopt : std::optional(*found);
}

// A match by title is flagged whatever its confidence, a match by lookup only below `sure`: 0.9 is
// flagged, and a missing confidence counts as 0.95 and is not. Matches by ISBN or by choice pass
// unless the book is newly created or its review is pending.
bool needs_check(const ImportedRow& row) {
  using enum ImportMatchedBy;
  return has_landed(row) &&
         (row.outcome == ImportOutcome::created || row.pending_review || row.matched_by == title ||
          row.matched_by == created || (row.matched_by == lookup && row.confidence.value_or(sure) < sure));
}

// Invalid and skipped rows can't be fixed, nor can those without an outcome.
bool can_fix(const ImportedRow& row) { return has_landed(row) || row.outcome == ImportOutcome::failed; }

std::string_view import_format_label(ImportFormat format) {
  switch (format) {
    case ImportFormat::goodreads: return "Goodreads export";
    case ImportFormat::storygraph: return "StoryGraph export";
    case ImportFormat::generic: return "Generic (title, author, ISBN…)";
    case ImportFormat::auto_: break;
  }
  return "Detect automatically";
}

// Gives two lines at most. Rows without a title are told apart by comparing the message with
// no_title, so row_of must use that same text. With 5 issues, 3 of them untitled, the second line
// speaks for the other 2 and quotes the first one's message as the example.
std::vector<std::string> left_out_lines(const ImportPreview& preview) {
  const std::size_t untitled = std::ranges::count(preview.invalid, no_title, &ImportRowIssue::message);
  std::vector<std::string> lines;
  if (untitled) lines.push_back(core::counted(untitled, "row has", "rows have") + " no title and will be left out.");
  const auto other = std::ranges::find_if(preview.invalid, [](const auto& issue) { return issue.message != no_title; });
  if (other != preview.invalid.end())
    lines.push_back(core::counted(preview.invalid.size() - untitled, "row") + " can't be read and will be left out (" +
                    other->message + ").");
  return lines;
}

// An unknown state shares the closing line with `done`.
std::string import_headline(const ImportSummary& summary) {
  switch (summary.state) {
    case ImportState::matching:
    case ImportState::running: return phase_text(summary.pass.value_or(ImportPass::unknown)) + "…";
    case ImportState::failed: return "The import stopped";
    case ImportState::queued: return "Starting your import…";
    case ImportState::paused: return "Paused";
    case ImportState::undone: return "Import undone";
    case ImportState::done:
    case ImportState::unknown: break;
  }
  return "Imported " + books(summary.published);
}

std::string import_progress_line(const ImportSummary& summary) {
  // Until the rows are counted, a line about "0 of 0" would say nothing.
  if (summary.rows == 0) return "Reading the file…";
  return books(summary.published) + " on your shelves so far, " + std::to_string(done_rows(summary)) + " of " +
         std::to_string(summary.rows) + " rows done.";
}

std::optional<std::string> import_paused_text(const ImportSummary& summary) {
  if (summary.state != ImportState::paused) return {};
  return summary.reason.value_or("The import is paused at the daily lookup limit.") +
         (summary.resume_at ? " It carries on by itself." : "");
}

// is_active covers running imports too, so is_running must be asked first; what is left for the
// second test is a paused import.
std::optional<std::string> import_wait_note(const ImportSummary& summary) {
  if (is_running(summary))
    return "Still importing your books. Big files can take a while; the import continues on our servers, so close this "
           "and check back later.";
  if (is_active(summary))
    return "The import is paused at the daily lookup limit. It carries on by itself when the limit resets.";
  return {};
}

// Missing counts are taken as zeros, and a zero adds no line, so the result may be empty.
std::vector<std::string> import_count_lines(const ImportSummary& summary) {
  const ImportCounts counts = summary.counts.value_or(ImportCounts());
  std::vector<std::string> lines;
  // `one` is for phrases whose wording changes with a single book; without it `many` serves for
  // every count.
  const auto add = [&](std::uint64_t count, const char* many, const char* one = nullptr) {
    if (count) lines.push_back(books(count) + (count == 1 && one ? one : many));
  };
  add(counts.added, " added to your shelves");
  add(counts.created,
      " we didn’t have yet: they’re on your shelves and wait for a quick check before others can find them",
      " we didn’t have yet: it’s on your shelves and waits for a quick check before others can find it");
  add(counts.kept_existing, " you already had here, left as they were", " you already had here, left as it was");
  add(counts.failed, " couldn’t be added (see below)");
  if (counts.invalid)
    lines.push_back(std::to_string(counts.invalid) + (counts.invalid == 1
                                                          ? " in the file had no title and was left out"
                                                          : " in the file had no title and were left out"));
  add(counts.skipped, " skipped");
  return lines;
}

// A row without an outcome is treated as unknown and reads as still importing. A failed row shows
// its own error if it has one.
std::string import_row_status(const ImportedRow& row) {
  switch (row.outcome.value_or(ImportOutcome::unknown)) {
    case ImportOutcome::added: return row.shelf ? "On " + std::string(reading_title(row.shelf)) : "Added";
    case ImportOutcome::created: return "Added; waiting for a quick check";
    case ImportOutcome::kept_existing: return "You already had it";
    case ImportOutcome::failed: return row.error.value_or("Couldn’t be added");
    case ImportOutcome::invalid: return "Line " + std::to_string(row.line) + " has no title";
    case ImportOutcome::skipped: return "Skipped";
    case ImportOutcome::unknown: break;
  }
  return "Importing…";
}

// The number removed is told even when it is 0, while kept books are mentioned only if there are
// some.
std::string import_undone_text(std::uint64_t removed, std::uint64_t kept) {
  const std::string text = "Import undone. " + books(removed) + " taken off your shelves.";
  if (kept == 0) return text;
  return text + " " + books(kept) +
         (kept == 1 ? " kept: you’d changed it since the import." : " kept: you’d changed them since the import.");
}

}  // namespace model
