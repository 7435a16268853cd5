/*
 * Drives the page of a book or a catalog work through its visible controls, with fake services
 * behind it. Tests set the data, failures and held calls first, open the page, and let it rest
 * after each action so that answers arrive before anything is checked. Later changes reach the
 * page through a library reload, a navigation refresh or a live update. The last test needs no
 * page and checks the timing of the enrichment watch on the test clock.
 */
#include "app/ui/library/enrichment.h"
#include "tests/app/ui/screen.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct BookPages : Screen {
  const core::Id id = fakes::id(2), work = fakes::id(900);
  Probe window{Detail{library}, {1200, 1400}};

  // Settles twice, so that work begun by the first pass can finish in the second.
  void rest() { settle(window), settle(window); }
  void open() { library.navigation.openBook(id), rest(); }
  // Leaves the book without a work but with a suggestion for one, and is called before the page
  // opens. The work has two offers, one with a web link and one with a local file link.
  void suggest() {
    fakes.library.book(id).work_id.reset();
    fakes.book_page.sources = {.summary = "From the file", .suggestion = {{.work_id = work, .title = "Winter"}}};
    fakes.buy.menus[work] = {{{"Shop", "Print", "cart", "https://example.org/1"}, {"Odd", "", "cart", "file:///etc"}},
                             "Paid links"};
  }
};

TEST_F(BookPages, WhatBelongsToTheWorkComesAndGoesWithTheMatch) {
  suggest();
  open();
  EXPECT_FALSE(window.has("buy-menu"));
  window.press("Yes, Match It");
  rest();
  EXPECT_FALSE(window.has("Yes, Match It"));
  window.menu("buy-menu").press("Odd");
  window.menu("buy-menu").press("Shop · Print");
  // Both offers were pressed, but only the web link may reach the desktop, so the local file link
  // must have been dropped.
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>{"open https://example.org/1"});
  window.menu("More actions").press("Not This Book");
  rest();
  EXPECT_FALSE(window.has("buy-menu"));
}

TEST_F(BookPages, AFailedMatchIsToldWhereverItsButtonStands) {
  suggest();
  fakes.library.errors["confirmLinkSuggestion"] = {core::ErrorCategory::unavailable, "Away."};
  open();
  window.press("Yes, Match It");
  rest();
  EXPECT_TRUE(window.text().contains("Couldn't change the match."));
  fakes.library.errors.clear();
  // The button has to outlive the failure, or there would be nothing to press for this second try.
  window.press("Yes, Match It");
  rest();
  EXPECT_FALSE(window.has("Yes, Match It"));
}

TEST_F(BookPages, AChangeOfTheMatchGoesOnThoughThePageCloses) {
  suggest();
  fakes.library.errors["confirmLinkSuggestion"] = {core::ErrorCategory::unavailable, "Away."};
  fakes.library.hold("confirmLinkSuggestion");
  open();
  // The call is held, so the page is already closed when the failure arrives. The message must
  // then appear without it.
  window.press("Yes, Match It").press("Back");
  rest();
  EXPECT_EQ(top(), "");
  fakes.library.release("confirmLinkSuggestion");
  loop.until([&] { return settle(window), window.text().contains("Couldn't change the match."); });
}

TEST_F(BookPages, FollowsChangesAndClosesWithItsBook) {
  fakes.library.book(id).metadata.description = "One.\n\nTwo.\n\nThree.";
  fakes.library.book(id).genres = {"Sea Stories"};
  // A reading entry without a status makes the menu offer to add the book to a shelf.
  fakes.library.reading[id] = {};
  open();
  EXPECT_TRUE(window.has("Two."));
  // Only the start of a long description is shown, so the third paragraph stays out.
  EXPECT_FALSE(window.has("Three."));
  EXPECT_TRUE(window.find("The Salt Road, Ann Lee, Book 1").pressable);
  // The book's own entry in the series leads nowhere, since its page is the one already open.
  EXPECT_FALSE(window.find("Winter Light, Ann Lee, this book").pressable);
  window.menu("Reading status: Add to Shelf").press("Read");
  rest();
  EXPECT_TRUE(window.has("Reading status: Read"));
  window.contextMenu("Sea Stories").press("Hide on This Book");
  rest();
  EXPECT_TRUE(window.has("1 hidden"));

  // Once the book is gone from the library, the reload alone must close its page.
  std::erase_if(fakes.library.books, [&](const model::BookSummary& book) { return book.id == id; });
  library.reload();
  rest();
  EXPECT_EQ(top(), "");
}

TEST_F(BookPages, APendingWorkFillsInAndAnUnknownOneSaysSo) {
  fakes.book_page.works[work] = {.id = work, .title = "Winter", .pending = true};
  library.navigation.openWork(work, "");
  rest();
  EXPECT_TRUE(window.has("Loading the description"));
  fakes.book_page.works[work] = {.id = work, .title = "Winter", .description = {"Snow falls."}};
  // The live update names the work on show, which makes the page ask again and replace the waiting
  // text.
  fakes.live.send(model::CatalogUpdated{"work", work});
  rest();
  EXPECT_TRUE(window.has("Snow falls."));

  fakes.book_page.works.clear();
  library.navigation.refresh();
  rest();
  EXPECT_FALSE(window.has("Snow falls."));
  EXPECT_TRUE(window.has("That book isn't in the catalog."));
  EXPECT_FALSE(window.has("Ratings & reviews"));

  // A library book now carries the work's id, so the same page finds the reader's own copy and
  // shows their reading, though the catalog still lacks the work.
  fakes.library.book(id).work_id = work;
  fakes.library.reading[id] = {.status = model::Shelf::read};
  library.navigation.refresh();
  rest();
  EXPECT_FALSE(window.has("That book isn't in the catalog."));
  EXPECT_TRUE(window.has("Your reading"));
}

// Checks both rhythms of the watch: its own timed checks, and the gap of 800 ms it keeps between
// checks set off by updates.
TEST_F(BookPages, TheWatchChecksThreeTimesAndKeepsItsGap) {
  int asked = 0;
  // Held in an optional so that the test can destroy the watch while a check is still due.
  std::optional<EnrichmentWatch> watch;
  watch.emplace(
      library, 800ms, [&](const model::CatalogUpdated& change) { return change.id == work; }, [&] { ++asked; });
  const auto after = [&](std::chrono::milliseconds time) { return computer.wait(time), asked; };
  const auto tell = [&](const core::Id& about) { fakes.live.send(model::CatalogUpdated{"work", about}); };
  watch->follow(true);
  // Each wait starts where the last one ended, so the checks fall 4, 12 and 30 seconds after the
  // start, and each is tested 1 ms before it is due. The last minute shows that no fourth one
  // follows.
  for (const auto& [time, count] :
       {std::pair(3999ms, 0), {1ms, 1}, {7999ms, 1}, {1ms, 2}, {17999ms, 2}, {1ms, 3}, {60000ms, 3}})
    EXPECT_EQ(after(time), count);
  tell(id);
  EXPECT_EQ(after(0ms), 3);
  // The first update is answered at once, making 4. The other two fall within the gap and share
  // one check when it ends, making 5.
  tell(work), tell(work), tell(work);
  EXPECT_EQ(after(0ms), 4);
  EXPECT_EQ(after(799ms), 4);
  EXPECT_EQ(after(1ms), 5);
  // This update falls within the new gap, so its check is still waiting when the watch is
  // destroyed and must never run.
  tell(work);
  watch.reset();
  EXPECT_EQ(after(60s), 5);
}

}  // namespace
