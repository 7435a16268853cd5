/*
 * Checks that a search keeps its hits when loading more of them fails. The fake catalog finds one
 * book for "emma" and promises more, but its calls for more and for a retry fail, as does a search
 * for other words. So a single text leads to hits with a notice, and a changed one to a plain
 * failure.
 */
#include "app/ui/library/work_search.h"

#include <gtest/gtest.h>

#include "tests/support/loop.h"

namespace app {
namespace {

struct Catalog final : interface::CatalogSearchClient {
  using Outcome = model::CatalogSearchOutcome;
  std::unique_ptr<CatalogSearchClient> another() const override { return std::make_unique<Catalog>(*this); }
  Search searchCatalog(std::string text) override {
    const auto query = model::normalize_query(text);
    // A text that gives no query is unequal as well, so `*query` below is read only when it holds
    // "emma".
    if (query != "emma") return lost();
    return core::Result<Outcome>(Outcome{
        .query = *query, .items = {{.title = "Emma"}}, .more_coming = true, .phase = model::CatalogPhase::results});
  }
  Search searchCatalogMore(std::string) override { return lost(); }
  Search retryCatalogSearch(std::string) override { return lost(); }
  void cancelCatalogSearch() override {}

 private:
  static Search lost() { return core::Result<Outcome>(std::unexpect, core::ErrorCategory::unavailable, "Away."); }
};

TEST(WorkSearch, WhatWasFoundStaysWhenTheRestCannotBeLoaded) {
  support::TestLoop loop;
  Catalog catalog;
  WorkSearch search(&catalog);
  const auto shows = [&] {
    loop.run_steps();
    return search.phase == WorkSearch::Phase::results && search.hits->size() == 1 && !search.moreComing &&
           search.notice.peek().has_value();
  };
  search.text = "emma ";
  EXPECT_TRUE(shows());
  search.retry();
  EXPECT_TRUE(shows());

  search.text = "emmas";
  EXPECT_FALSE(shows()) << "that was found for other words";
  EXPECT_EQ(*search.failure, "Away.");
}

}  // namespace
}  // namespace app
