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
  std::uint32_t review_size = 5;
  std::map<Id, model::ReviewChoice> reviewed;

  core::Result<Highlight> highlight(const Id& id) override {
    return library_.now("highlight", [&] { return find(id); });
  }
  core::Call<Highlights> highlights(model::HighlightQuery query) override {
    return library_.later("highlights", [&] {
      Highlights found;
      for (const Highlight& each : library_.highlights)
        if (matches(each, query) && found.size() != query.limit) found.push_back(each);
      return found;
    });
  }
  core::Call<model::HighlightSummary> highlightSummary(std::uint32_t, std::uint32_t) override {
    return library_.later("highlightSummary", [&] {
      summary.total = count([](const Highlight&) { return true; });
      return summary;
    });
  }
  core::Call<model::HighlightCounts> highlightCounts() override {
    return library_.later("highlightCounts", [&] {
      return model::HighlightCounts{.all = count([](const Highlight&) { return true; }),
                                    .favourites = count([](const Highlight& each) { return each.favourite; }),
                                    .unmatched = count([](const Highlight& each) { return !each.book_id; }),
                                    .due = static_cast<std::uint32_t>(due().size())};
    });
  }
  core::Call<std::vector<model::Facet>> highlightTags() override {
    return library_.later("highlightTags", [&] {
      std::map<std::string, std::uint32_t> counts;
      for (const Highlight& each : library_.highlights)
        for (const std::string& tag : each.tags) ++counts[tag];
      std::vector<model::Facet> facets;
      for (const auto& [tag, count] : counts) facets.push_back({tag, count});
      return facets;
    });
  }
  core::Call<std::vector<std::pair<Id, std::uint32_t>>> highlightBooks() override {
    return library_.later("highlightBooks", [&] {
      std::map<Id, std::uint32_t> counts;
      for (const Highlight& each : library_.highlights)
        if (each.book_id) ++counts[*each.book_id];
      return std::vector<std::pair<Id, std::uint32_t>>(counts.begin(), counts.end());
    });
  }

  core::Call<Highlight> createHighlight(interface::NewHighlight input) override {
    return library_.later("createHighlight", [&] {
      if (input.text.empty() && !input.note)
        throw core::Failure(core::CoreError::invalid({{"text", "Enter a quote or a note."}}));
      Highlight created;
      created.id = library_.new_id();
      created.source = "manual";
      created.kind = input.text.empty() ? "note" : "highlight";
      created.text = input.text;
      created.note = input.note;
      created.book_id = input.book_id;
      return library_.highlights.emplace_back(std::move(created));
    });
  }
  core::Call<Highlight> setHighlightNote(Id id, std::optional<std::string> note) override {
    return edit("setHighlightNote", id, [&](Highlight& each) { each.note = note; });
  }
  core::Call<Highlight> setHighlightFavourite(Id id, bool favourite) override {
    return edit("setHighlightFavourite", id, [&](Highlight& each) { each.favourite = favourite; });
  }
  core::Call<Highlight> setHighlightTags(Id id, std::vector<std::string> tags) override {
    return edit("setHighlightTags", id, [&](Highlight& each) { each.tags = tags; });
  }
  core::Call<Highlight> linkHighlight(Id id, std::optional<Id> book) override {
    return edit("linkHighlight", id, [&](Highlight& each) { each.book_id = book; });
  }
  core::Call<void> deleteHighlight(Id id) override {
    return library_.later("deleteHighlight", [&] { std::erase(library_.highlights, find(id)); });
  }

  core::Call<model::ReviewSession> reviewSession() override {
    return library_.later("reviewSession", [&] {
      model::ReviewSession session{.items = due(), .done = static_cast<std::uint32_t>(reviewed.size())};
      session.total = session.done + static_cast<std::uint32_t>(session.items.size());
      return session;
    });
  }
  core::Call<Highlight> chooseReview(Id id, model::ReviewChoice choice) override {
    return edit("chooseReview", id, [&](Highlight&) { reviewed[id] = choice; });
  }
  core::Call<Highlight> setHighlightInReview(Id id, bool include) override {
    return edit("setHighlightInReview", id, [&](Highlight& each) {
      if (!each.review) each.review.emplace();
      each.review->retired = !include;
    });
  }
  std::uint32_t dailyReviewSize() override { return review_size; }
  core::Call<std::uint32_t> setDailyReviewSize(std::uint32_t size) override {
    return library_.later("setDailyReviewSize", [&] { return review_size = std::clamp(size, 1u, 50u); });
  }

  core::Call<interface::HighlightExportFile> exportHighlights(interface::HighlightExportFormat,
                                                              std::optional<Id> book) override {
    return library_.later("exportHighlights", [&] {
      std::string text;
      for (const Highlight& each : library_.highlights)
        if (!book || each.book_id == book) text += each.text + "\n";
      return interface::HighlightExportFile{"Highlights.md", "text/markdown", text};
    });
  }
  // The whole file is one passage.
  core::Call<model::HighlightImport> startHighlightImport(std::string bytes, std::string) override {
    return library_.later("startHighlightImport", [&] {
      library_.highlights.push_back({.id = library_.new_id(), .source = "import_csv", .text = bytes});
      return model::HighlightImport{.id = library_.new_id(), .state = "processing", .rows = 1, .pending = 1};
    });
  }
  core::Call<model::HighlightImport> waitForHighlightImport(Id job, ImportReport report) override {
    return library_.later("waitForHighlightImport", [&] {
      report({.id = job, .state = "processing", .rows = 1});
      return model::HighlightImport{.id = job, .state = "done", .rows = 1, .created = 1, .unmatched = 1};
    });
  }

  std::uint32_t quote_max_chars = 600;
  std::vector<model::Quote> shared;
  core::Result<model::QuotePreview> quotePreview(const core::Id& id, const std::string&, std::uint32_t most) override {
    return library_.now("quotePreview", [&] {
      const Highlight& highlight = find(id);
      model::QuotePreview preview{.max_chars = most ? most : 600};
      preview.text = core::cut(highlight.text, preview.max_chars);
      preview.truncated = preview.text != highlight.text;
      preview.chars = static_cast<std::uint32_t>(core::length(preview.text));
      if (highlight.book_id) {
        preview.attribution = "— " + library_.book(*highlight.book_id).metadata.title;
        preview.work_id = library_.book(*highlight.book_id).work_id;
      } else {
        preview.issues = {{"highlight", "Link this highlight to a book in your library first."}};
      }
      return preview;
    });
  }
  core::Call<std::uint32_t> quoteMaxChars() override {
    return library_.later("quoteMaxChars", [&] { return quote_max_chars; });
  }
  core::Call<model::Quote> shareQuote(core::Id id, std::optional<model::Audience> audience,
                                      std::optional<std::string> comment, bool spoiler) override {
    return library_.later("shareQuote", [&] {
      return shared.emplace_back(model::Quote{.id = library_.new_id(),
                                              .text = find(id).text,
                                              .comment = comment,
                                              .spoiler = spoiler,
                                              .audience = audience.value_or(model::Audience::followers)});
    });
  }

 private:
  Highlight& find(const Id& id) {
    return FakeLibrary::find(library_.highlights, id, "highlight " + id.text() + " not found");
  }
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
  Highlights due() const {
    Highlights due;
    for (const Highlight& each : library_.highlights) {
      const bool is_out = reviewed.contains(each.id) || (each.review && each.review->retired);
      if (!is_out && due.size() + reviewed.size() < review_size) due.push_back(each);
    }
    return due;
  }
  static bool matches(const Highlight& each, const model::HighlightQuery& query) {
    const std::string search = core::lower(core::trim(query.search.value_or("")));
    return (!query.book_id || each.book_id == query.book_id) &&
           (!query.tag || std::ranges::count(each.tags, *query.tag)) &&
           (!query.colour || each.colour == query.colour) && (!query.favourites_only || each.favourite) &&
           (!query.unmatched_only || !each.book_id) && (!query.has_note || each.note.has_value() == *query.has_note) &&
           core::lower(each.text + "\n" + each.note.value_or("")).contains(search);
  }

  FakeLibrary& library_;
};

}  // namespace fakes
