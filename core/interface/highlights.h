/*
 * Declares how the program works with highlights: finding and changing them, reviewing them,
 * moving them in and out as files, and sharing one as a quote. A query yields highlights whose ids
 * the other calls take, and the calls that change one answer with a highlight, so a caller can
 * replace its copy without asking again. Import takes two steps: the start hands over the bytes,
 * then the wait follows the job by its id.
 */
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/base/call.h"
#include "core/model/highlights/summary.h"
#include "core/model/social/pages.h"

namespace model {
// The declaration is enough for the signatures below. Code that makes or reads a HighlightImport
// must include the full type.
struct HighlightImport;  // highlights/import.h
}

namespace interface {

// `book_id` may be left out; linkHighlight takes a book for a highlight that already exists.
struct NewHighlight {
  std::optional<core::Id> book_id;
  std::string text;
  std::optional<std::string> note;
};

enum class HighlightExportFormat { markdown, csv, json };
struct HighlightExportFile {
  std::string filename, content_type, bytes;
  bool operator==(const HighlightExportFile&) const = default;
};

class HighlightsClient {
 public:
  using Highlights = std::vector<model::Highlight>;
  virtual ~HighlightsClient() = default;
  virtual core::Result<model::Highlight> highlight(const core::Id& id) = 0;
  virtual core::Call<Highlights> highlights(model::HighlightQuery) = 0;
  // Both limits have the same type, so swapping them compiles: books first, then tags.
  virtual core::Call<model::HighlightSummary> highlightSummary(std::uint32_t most_books, std::uint32_t most_tags) = 0;
  virtual core::Call<model::HighlightCounts> highlightCounts() = 0;
  virtual core::Call<std::vector<model::Facet>> highlightTags() = 0;
  virtual core::Call<std::vector<std::pair<core::Id, std::uint32_t>>> highlightBooks() = 0;  // with their numbers

  virtual core::Call<model::Highlight> createHighlight(NewHighlight) = 0;
  virtual core::Call<model::Highlight> setHighlightNote(core::Id, std::optional<std::string> note) = 0;
  virtual core::Call<model::Highlight> setHighlightFavourite(core::Id, bool favourite) = 0;
  virtual core::Call<model::Highlight> setHighlightTags(core::Id, std::vector<std::string> tags) = 0;
  virtual core::Call<model::Highlight> linkHighlight(core::Id, std::optional<core::Id> book) = 0;
  virtual core::Call<void> deleteHighlight(core::Id) = 0;

  virtual core::Call<model::ReviewSession> reviewSession() = 0;
  virtual core::Call<model::Highlight> chooseReview(core::Id, model::ReviewChoice) = 0;
  virtual core::Call<model::Highlight> setHighlightInReview(core::Id, bool include) = 0;
  virtual std::uint32_t dailyReviewSize() = 0;
  // Show the answer and not `size`, since the two may differ.
  virtual core::Call<std::uint32_t> setDailyReviewSize(std::uint32_t size) = 0;  // the size that counts now

  virtual core::Call<HighlightExportFile> exportHighlights(HighlightExportFormat, std::optional<core::Id> book) = 0;
  // The service takes the file in as a job. Waiting reports each of its states, and gives up after ten minutes.
  using ImportReport = std::function<void(model::HighlightImport)>;
  virtual core::Call<model::HighlightImport> startHighlightImport(std::string bytes, std::string filename) = 0;
  virtual core::Call<model::HighlightImport> waitForHighlightImport(core::Id job, ImportReport) = 0;

  // A highlight as a quote for others. `max_chars` is the service's, or 0 while that is not known.
  virtual core::Result<model::QuotePreview> quotePreview(const core::Id&, const std::string& comment,
                                                         std::uint32_t max_chars) = 0;
  // Feeds `max_chars` of quotePreview; until it has answered, pass 0 there.
  virtual core::Call<std::uint32_t> quoteMaxChars() = 0;
  // When a send is tried again, pass the same `attempt` with the same text, or the quote may be
  // posted twice.
  virtual core::Call<model::Quote> shareQuote(core::Id, std::optional<model::Audience>,
                                              std::optional<std::string> comment, bool spoiler,
                                              core::Id attempt = {}) = 0;  // see SocialClient::postReview
};

}  // namespace interface
