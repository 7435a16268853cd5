/*
 * Checks how catalog_outcome turns hits and the state of the service's answer into what a search
 * screen shows: phase, notice, whether more is coming, and which hits are marked as library books.
 * The tests pass hits and a CatalogAnswer straight in, without running a search. The marks come
 * from the account that is passed in, so books have to be added to the desk before the call.
 */
#include "core/features/catalog/search.h"

#include <gtest/gtest.h>

#include "tests/core/features/desk.h"

namespace features {
namespace {

using core::Id;
using model::CatalogPhase;

TEST(CatalogSearch, SaysHowFarItHasCome) {
  const support::Desk desk;
  using enum CatalogAnswer;
  // A hit on hand gives results whatever the answer. Without one, the answer and the page decide:
  // to_come means searching on the first page, but on a next page it counts like failed and gives
  // unreachable with a notice.
  const struct {
    CatalogAnswer answer;
    bool is_next_page, has_hits;
    CatalogPhase phase;
    bool more_coming, has_notice;
  } cases[] = {
      {arrived, false, true, CatalogPhase::results, false, false},
      {arrived, true, false, CatalogPhase::no_results, false, false},
      {to_come, false, true, CatalogPhase::results, true, false},
      {to_come, false, false, CatalogPhase::searching, true, false},
      {to_come, true, true, CatalogPhase::results, false, true},
      {to_come, true, false, CatalogPhase::unreachable, false, true},
      {failed, false, true, CatalogPhase::results, false, true},
      {failed, false, false, CatalogPhase::unreachable, false, true},
  };
  for (const auto& each : cases) {
    // This is the row's index. It needs each to be a reference into cases; a copy would have no
    // place in the array.
    SCOPED_TRACE(&each - cases);
    const std::vector<model::CatalogHit> hits(each.has_hits ? 1 : 0);
    const auto outcome =
        catalog_outcome(*desk.core.accounts.current(), "dune", hits, true, each.answer, each.is_next_page);
    EXPECT_EQ(outcome.query, "dune");
    EXPECT_TRUE(outcome.cached);
    EXPECT_EQ(outcome.phase, each.phase);
    EXPECT_EQ(outcome.more_coming, each.more_coming);
    const std::string_view start = each.has_hits ? "These are books already in" : "Only books already in";
    // False both for a missing notice and for wrong words, so the next check is needed to catch a
    // notice with other words in a row that expects none.
    EXPECT_EQ(outcome.notice && outcome.notice->message.starts_with(start), each.has_notice);
    EXPECT_EQ(outcome.notice.has_value(), each.has_notice);
  }
}

TEST(CatalogSearch, MarksWhatIsInTheLibrary) {
  support::Desk desk;
  const Id work = Id::random(), other = Id::random();
  const json::Value link = json::Value::Object{{"work_id", work.text()}};
  // Both books link to the same work, and the mark is expected on the one added second, so the
  // first one added must not simply win.
  desk.add_book({{"title", "B"}, {"catalog_link", link}});
  const Id first = desk.add_book({{"title", "A"}, {"catalog_link", link}});
  const auto outcome =
      catalog_outcome(*desk.core.accounts.current(), "a",
                      {{work, "Dune", {"Ann", "Bo"}, "1999", {}}, {other, "Emma", {}, {}, Id::random()}}, false,
                      CatalogAnswer::arrived);
  EXPECT_EQ(outcome.items[0].library_book_id, first);
  EXPECT_EQ(byline(outcome.items[0]), "Ann, Bo · 1999");
  EXPECT_EQ(accessibility_label(outcome.items[0]), "Dune, by Ann, Bo, 1999, in your library");
  // With no authors, year or library book, the label is the bare title, without a stray comma or
  // "by".
  EXPECT_EQ(accessibility_label(outcome.items[1]), "Emma");
}

TEST(CatalogSearch, MarksABookWhoseMatchWaitsForTheReadersWordWhenItsNamesAreSure) {
  support::Desk desk;
  const struct {
    const char *title, *author;
    bool is_marked;
  } cases[] = {{"Emma", "Jane Austen", true}, {"Emma: A Retelling", "Ann Lee", false}};
  for (const auto& [title, author, is_marked] : cases) {
    // The suggestion names the same title and author in both rounds, so the book's own names
    // decide. The fresh work id keeps the first round's book, still in the desk, from matching in
    // the second.
    const model::CatalogSuggestion suggestion{Id::random(), Id::random(), 0.8F, "Emma", {"Jane Austen"}};
    const Id book = desk.add_book({{"title", title},
                                   {"authors", json::Value::List{json::Value::Object{{"name", author}}}},
                                   {"catalog_suggestion", json::to_value(suggestion)}});
    const auto outcome = catalog_outcome(*desk.core.accounts.current(), "emma", {{suggestion.work_id, "Emma"}}, false,
                                         CatalogAnswer::arrived);
    EXPECT_EQ(outcome.items[0].library_book_id, is_marked ? std::optional(book) : std::nullopt) << title;
  }
}

}  // namespace
}  // namespace features
