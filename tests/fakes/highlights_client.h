/*
 * Serves highlights, their daily review, imports and quotes to tests from the list in a shared
 * FakeLibrary. Highlights themselves live in that library, while this class holds only what
 * surrounds them: the summary, the review's progress and the quotes shared so far. A test prepares
 * or inspects these public fields directly, and the methods read and change the same ones.
 */
#pragma once
#include "core/base/text.h"
#include "core/interface/highlights.h"
#include "core/model/highlights/import.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeHighlightsClient final : public interface::HighlightsClient {
  using Id = core::Id;
  using Highlight = model::Highlight;

 public:
  explicit FakeHighlightsClient(FakeLibrary& library) : library_(library) {}

  model::HighlightSummary summary;  // but for its total
  // How many highlights one review holds, counting those already reviewed. A test that writes it
  // directly goes around the limits of 1 to 50 in `setDailyReviewSize`.
  std::uint32_t review_size = 5;
  // Filled by `chooseReview`. Nothing in this class empties it, so a test that wants a fresh
  // review clears it itself.
  std::map<Id, model::ReviewChoice> reviewed;

  core::Result<Highlight> highlight(const Id& id) override;
  core::Call<Highlights> highlights(model::HighlightQuery query) override;
  core::Call<model::HighlightSummary> highlightSummary(std::uint32_t, std::uint32_t) override;
  core::Call<model::HighlightCounts> highlightCounts() override;
  core::Call<std::vector<model::Facet>> highlightTags() override;
  core::Call<std::vector<std::pair<Id, std::uint32_t>>> highlightBooks() override;

  core::Call<Highlight> createHighlight(interface::NewHighlight input) override;
  core::Call<Highlight> setHighlightNote(Id id, std::optional<std::string> note) override;
  core::Call<Highlight> setHighlightFavourite(Id id, bool favourite) override;
  core::Call<Highlight> setHighlightTags(Id id, std::vector<std::string> tags) override;
  core::Call<Highlight> linkHighlight(Id id, std::optional<Id> book) override;
  core::Call<void> deleteHighlight(Id id) override;

  core::Call<model::ReviewSession> reviewSession() override;
  core::Call<Highlight> chooseReview(Id id, model::ReviewChoice choice) override;
  core::Call<Highlight> setHighlightInReview(Id id, bool include) override;
  // Read directly, without going through the library, so it is neither counted by `asked` nor able
  // to fail.
  std::uint32_t dailyReviewSize() override { return review_size; }
  core::Call<std::uint32_t> setDailyReviewSize(std::uint32_t size) override;

  core::Call<interface::HighlightExportFile> exportHighlights(interface::HighlightExportFormat,
                                                              std::optional<Id> book) override;
  // The whole file is one passage.
  core::Call<model::HighlightImport> startHighlightImport(std::string bytes, std::string) override;
  core::Call<model::HighlightImport> waitForHighlightImport(Id job, ImportReport report) override;

  std::uint32_t quote_max_chars = 600;
  // Quotes in the order they were shared, for a test to look into.
  std::vector<model::Quote> shared;
  core::Result<model::QuotePreview> quotePreview(const core::Id& id, const std::string&, std::uint32_t most) override;
  core::Call<std::uint32_t> quoteMaxChars() override;
  core::Call<model::Quote> shareQuote(core::Id id, std::optional<model::Audience> audience,
                                      std::optional<std::string> comment, bool spoiler, core::Id) override;

 private:
  Highlight& find(const Id& id);
  // Runs `change` on the stored highlight and answers with a copy of it as changed. An unknown id
  // fails before `change` is called. The captures by reference are good because the library does
  // the work before `later` returns.
  template <class F>
  core::Call<Highlight> edit(const char* method, const Id& id, F change) {
    return library_.later(method, [&] {
      change(find(id));
      return find(id);
    });
  }
  template <class F>
  std::uint32_t count(F counts) const {
    return static_cast<std::uint32_t>(std::ranges::count_if(library_.highlights, counts));
  }
  // What is still to be reviewed, within what `review_size` leaves after `reviewed`.
  Highlights due() const;
  static bool matches(const Highlight& each, const model::HighlightQuery& query);

  FakeLibrary& library_;
};

}  // namespace fakes
