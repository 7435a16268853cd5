/*
 * Answers questions about highlights from the list in the shared FakeLibrary, and makes its
 * changes in that same list, so that other fakes see them. Nearly everything runs inside `later`
 * or `now`, which count the call, return an error the test has set, and turn a thrown
 * core::Failure into a failed result. Lookups by id go through `find`, and the setters through
 * `edit`. The daily review is worked out afresh by `due` from the list, `reviewed` and
 * `review_size`.
 */
#include "tests/fakes/highlights_client.h"

namespace fakes {

// Uses `now`, so the answer comes at once and a hold on this method has no effect.
auto FakeHighlightsClient::highlight(const Id& id) -> core::Result<Highlight> {
  return library_.now("highlight", [&] { return find(id); });
}

auto FakeHighlightsClient::highlights(model::HighlightQuery query) -> core::Call<Highlights> {
  return library_.later("highlights", [&] {
    Highlights found;
    // Matches come in library order. With a limit of 2, a third match is passed over.
    for (const Highlight& each : library_.highlights)
      if (matches(each, query) && found.size() != query.limit) found.push_back(each);
    return found;
  });
}

core::Call<model::HighlightSummary> FakeHighlightsClient::highlightSummary(std::uint32_t, std::uint32_t) {
  return library_.later("highlightSummary", [&] {
    // Only the total is counted here, and it is written into the public `summary` too; the other
    // fields are answered as the test left them.
    summary.total = count([](const Highlight&) { return true; });
    return summary;
  });
}

core::Call<model::HighlightCounts> FakeHighlightsClient::highlightCounts() {
  return library_.later("highlightCounts", [&] {
    // `due` is bounded by the review size, unlike the other counts: with 8 fresh highlights and a
    // size of 5, `all` is 8 and `due` is 5.
    return model::HighlightCounts{.all = count([](const Highlight&) { return true; }),
                                  .favourites = count([](const Highlight& each) { return each.favourite; }),
                                  .unmatched = count([](const Highlight& each) { return !each.book_id; }),
                                  .due = static_cast<std::uint32_t>(due().size())};
  });
}

core::Call<std::vector<model::Facet>> FakeHighlightsClient::highlightTags() {
  return library_.later("highlightTags", [&] {
    // The map sorts by tag, so the facets come in the order of their names and not of their
    // counts.
    std::map<std::string, std::uint32_t> counts;
    for (const Highlight& each : library_.highlights)
      for (const std::string& tag : each.tags) ++counts[tag];
    std::vector<model::Facet> facets;
    for (const auto& [tag, count] : counts) facets.push_back({tag, count});
    return facets;
  });
}

auto FakeHighlightsClient::highlightBooks() -> core::Call<std::vector<std::pair<Id, std::uint32_t>>> {
  return library_.later("highlightBooks", [&] {
    // Highlights without a book are left out, so these counts can add up to less than the number
    // of highlights.
    std::map<Id, std::uint32_t> counts;
    for (const Highlight& each : library_.highlights)
      if (each.book_id) ++counts[*each.book_id];
    return std::vector<std::pair<Id, std::uint32_t>>(counts.begin(), counts.end());
  });
}

auto FakeHighlightsClient::createHighlight(interface::NewHighlight input) -> core::Call<Highlight> {
  return library_.later("createHighlight", [&] {
    // The failure is thrown before an id is taken or the list is touched. A note alone is enough;
    // it then gets the kind "note".
    if (input.text.empty() && !input.note)
      throw core::Failure(core::CoreError::invalid({{"text", "Enter a quote or a note."}}));
    Highlight created;
    created.id = library_.new_id();
    created.source = "manual";
    created.kind = input.text.empty() ? "note" : "highlight";
    created.text = input.text;
    created.note = input.note;
    created.book_id = input.book_id;
    // The lambda returns by value, so the caller gets a copy and the list keeps its own.
    return library_.highlights.emplace_back(std::move(created));
  });
}

auto FakeHighlightsClient::setHighlightNote(Id id, std::optional<std::string> note) -> core::Call<Highlight> {
  return edit("setHighlightNote", id, [&](Highlight& each) { each.note = note; });
}

auto FakeHighlightsClient::setHighlightFavourite(Id id, bool favourite) -> core::Call<Highlight> {
  return edit("setHighlightFavourite", id, [&](Highlight& each) { each.favourite = favourite; });
}

auto FakeHighlightsClient::setHighlightTags(Id id, std::vector<std::string> tags) -> core::Call<Highlight> {
  return edit("setHighlightTags", id, [&](Highlight& each) { each.tags = tags; });
}

// Passing no book unlinks the highlight, which then counts as unmatched.
auto FakeHighlightsClient::linkHighlight(Id id, std::optional<Id> book) -> core::Call<Highlight> {
  return edit("linkHighlight", id, [&](Highlight& each) { each.book_id = book; });
}

core::Call<void> FakeHighlightsClient::deleteHighlight(Id id) {
  return library_.later("deleteHighlight", [&] { std::erase(library_.highlights, find(id)); });
}

core::Call<model::ReviewSession> FakeHighlightsClient::reviewSession() {
  return library_.later("reviewSession", [&] {
    // With a size of 5, two reviewed and ten still open, `due` gives 3 items, so done is 2 and the
    // total stays 5.
    model::ReviewSession session{.items = due(), .done = static_cast<std::uint32_t>(reviewed.size())};
    session.total = session.done + static_cast<std::uint32_t>(session.items.size());
    return session;
  });
}

auto FakeHighlightsClient::chooseReview(Id id, model::ReviewChoice choice) -> core::Call<Highlight> {
  // `edit` looks the highlight up first, so an unknown id leaves `reviewed` as it was. Any choice
  // takes the highlight out of this session, but only `never_again` retires it, and that replaces
  // its earlier review record.
  return edit("chooseReview", id, [&](Highlight& each) {
    reviewed[id] = choice;
    if (choice == model::ReviewChoice::never_again) each.review = {.retired = true};
  });
}

auto FakeHighlightsClient::setHighlightInReview(Id id, bool include) -> core::Call<Highlight> {
  return edit("setHighlightInReview", id, [&](Highlight& each) {
    // A highlight may have no review record yet, and `retired` needs one to be stored in.
    // Including a highlight doesn't bring it back into the session if it is already in `reviewed`.
    if (!each.review) each.review.emplace();
    each.review->retired = !include;
  });
}

core::Call<std::uint32_t> FakeHighlightsClient::setDailyReviewSize(std::uint32_t size) {
  // The answer is the size actually kept: 0 becomes 1 and 80 becomes 50.
  return library_.later("setDailyReviewSize", [&] { return review_size = std::clamp(size, 1u, 50u); });
}

core::Call<interface::HighlightExportFile> FakeHighlightsClient::exportHighlights(interface::HighlightExportFormat,
                                                                                  std::optional<Id> book) {
  return library_.later("exportHighlights", [&] {
    std::string text;
    // Without a book all highlights are written, one text after another, each ended by a line
    // break. Notes are not written.
    for (const Highlight& each : library_.highlights)
      if (!book || each.book_id == book) text += each.text + "\n";
    return interface::HighlightExportFile{"Highlights.md", "text/markdown", text};
  });
}

core::Call<model::HighlightImport> FakeHighlightsClient::startHighlightImport(std::string bytes, std::string) {
  return library_.later("startHighlightImport", [&] {
    // The passage is in the library as soon as the import is started, not when it is waited for.
    // The job gets an id of its own, different from that of the passage.
    library_.highlights.push_back({.id = library_.new_id(), .source = "import_csv", .text = bytes});
    return model::HighlightImport{.id = library_.new_id(), .state = "processing", .rows = 1, .pending = 1};
  });
}

core::Call<model::HighlightImport> FakeHighlightsClient::waitForHighlightImport(Id job, ImportReport report) {
  return library_.later("waitForHighlightImport", [&] {
    // Reports once, before the answer is ready and even when that answer is held back. The job's
    // id isn't checked, so any id is answered as done.
    report({.id = job, .state = "processing", .rows = 1});
    return model::HighlightImport{.id = job, .state = "done", .rows = 1, .created = 1, .unmatched = 1};
  });
}

core::Result<model::QuotePreview> FakeHighlightsClient::quotePreview(const core::Id& id, const std::string&,
                                                                     std::uint32_t most) {
  return library_.now("quotePreview", [&] {
    const Highlight& highlight = find(id);
    // A `most` of 0 stands for 600 characters.
    model::QuotePreview preview{.max_chars = most ? most : 600};
    preview.text = core::cut(highlight.text, preview.max_chars);
    // Comparing the texts shows whether the cut took anything away.
    preview.truncated = preview.text != highlight.text;
    preview.chars = static_cast<std::uint32_t>(core::length(preview.text));
    // A highlight without a book still gets its preview, with an issue added. One linked to a book
    // that the library lacks fails as a whole, because `book` throws.
    if (highlight.book_id) {
      preview.attribution = "— " + library_.book(*highlight.book_id).metadata.title;
      preview.work_id = library_.book(*highlight.book_id).work_id;
    } else {
      preview.issues = {{"highlight", "Link this highlight to a book in your library first."}};
    }
    return preview;
  });
}

core::Call<std::uint32_t> FakeHighlightsClient::quoteMaxChars() {
  return library_.later("quoteMaxChars", [&] { return quote_max_chars; });
}

core::Call<model::Quote> FakeHighlightsClient::shareQuote(core::Id id, std::optional<model::Audience> audience,
                                                          std::optional<std::string> comment, bool spoiler, core::Id) {
  return library_.later("shareQuote", [&] {
    // `find` throws before anything is added, so `shared` holds only quotes of known highlights.
    // The text is taken whole, and the audience falls back to followers.
    return shared.emplace_back(model::Quote{.id = library_.new_id(),
                                            .text = find(id).text,
                                            .comment = comment,
                                            .spoiler = spoiler,
                                            .audience = audience.value_or(model::Audience::followers)});
  });
}

// The reference points into the library's vector, so it must not be kept past a call that adds or
// removes highlights.
auto FakeHighlightsClient::find(const Id& id) -> Highlight& {
  return FakeLibrary::find(library_.highlights, id, "That highlight isn't in your library.");
}

auto FakeHighlightsClient::due() const -> Highlights {
  Highlights due;
  for (const Highlight& each : library_.highlights) {
    const bool is_out = reviewed.contains(each.id) || (each.review && each.review->retired);
    // Reviewed highlights use up places too: with a size of 5 and 2 reviewed, at most 3 are due,
    // taken in library order.
    if (!is_out && due.size() + reviewed.size() < review_size) due.push_back(each);
  }
  return due;
}

bool FakeHighlightsClient::matches(const Highlight& each, const model::HighlightQuery& query) {
  // No search, or one of spaces only, becomes an empty text, which every highlight contains.
  const std::string search = core::lower(core::trim(query.search.value_or("")));
  // Each filter lets everything through when it isn't set. `has_note` has three cases: unset
  // ignores notes, true asks for one, false asks for none. The line break between text and note
  // keeps the end of one and the start of the other from forming a word.
  return (!query.book_id || each.book_id == query.book_id) &&
         (!query.tag || std::ranges::count(each.tags, *query.tag)) && (!query.colour || each.colour == query.colour) &&
         (!query.favourites_only || each.favourite) && (!query.unmatched_only || !each.book_id) &&
         (!query.has_note || each.note.has_value() == *query.has_note) &&
         core::lower(each.text + "\n" + each.note.value_or("")).contains(search);
}

}  // namespace fakes
