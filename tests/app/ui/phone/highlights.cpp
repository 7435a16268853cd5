/*
 * Checks the highlights on the phone: their home, the lists by scope, the cards and the page of a
 * single highlight. The fixture puts five highlights and a matching summary into the fake and
 * reloads, because the library model already exists by then. The lists share one HighlightsModel,
 * so the list in sight decides what it holds, and several tests go to another list and back to see
 * that scope, filters and scroll position are right again.
 */
#include "tests/app/ui/phone/phone.h"

namespace app {
namespace {

// "passage 1" to 4 are of the first book, in two chapters; 5 is of no book.
struct PhoneHighlights : Phone {
  HighlightsModel& model = library.get<HighlightsModel>();
  // The fake's own list: tests prepare it here and also read from it what the page has changed.
  // After a direct change, reload() brings it to the model.
  std::vector<model::Highlight>& stored = fakes.library.highlights;
  const route::Highlights home{}, ofBook{{HighlightScope::book, fakes::id(1).text()}};

  // Starts at 501, apart from the books' ids: mark(2) is id 502.
  static core::Id mark(int number) { return fakes::id(500 + number); }
  void add(int number, std::optional<core::Id> book) {
    stored.push_back({.id = mark(number), .book_id = book, .text = "passage " + std::to_string(number)});
  }
  // Works before there is a window, which settle() does not; the constructor depends on that.
  void reload() { library.reload(), loop.run_steps(); }
  Probe& press(const std::string& name) { return window->press(name), settle(); }

  PhoneHighlights() {
    for (int number = 1; number <= 4; ++number) {
      add(number, fakes::id(1));
      // Passages 1 and 2 fall into Salt, 3 and 4 into Sand.
      stored.back().location.emplace().chapter = number < 3 ? "Salt" : "Sand";
    }
    add(5, {});
    stored[1].note = "a thought";
    fakes.highlights.summary.book_count = 2;
    // Has to agree with the highlights added above: four with one note for the book, and one for
    // an entry without a book id, which therefore leads to the unmatched list.
    fakes.highlights.summary.books = {
        {.book_id = fakes::id(1), .title = "The Salt Road", .authors = {"Ann Lee"}, .count = 4, .notes = 1},
        {.title = "Walden", .count = 1}};
    reload();
  }
};

}  // namespace

TEST_F(PhoneHighlights, TheHomeLeadsToTheReviewTheBooksAndEachHighlight) {
  Probe& page = open(home);
  EXPECT_TRUE(page.has("The Salt Road · Sand"));
  const std::pair<const char*, PhoneRoute> ways[] = {
      {"Start today's review", route::dailyReview},
      {"All books with highlights", route::highlightBooks},
      {"The Salt Road, 4 highlights", ofBook},
      {"Walden, 1 highlight", route::Highlights{{HighlightScope::unmatched}}},
      {"passage 2", route::Highlight{mark(2)}},
      {"Note: a thought", route::Highlight{mark(2)}}};
  // Going back after each press makes the ways independent of each other. The passage and its note
  // lead to the same highlight.
  for (const auto& [name, to] : ways) {
    press(name);
    EXPECT_TRUE(isOnTop(to)) << name;
    press("Back");
  }
  press("All books with highlights"), press("Walden, Not linked to a book, 1");
  EXPECT_TRUE(page.has("passage 5") && !page.has("passage 1")) << page.text();
}

TEST_F(PhoneHighlights, ACardStarsAndCopiesWithoutOpening) {
  Probe& page = open(route::Highlights{{HighlightScope::unmatched}});
  press("Add to Favourites");
  EXPECT_TRUE(stored[4].favourite);
  page.menu("Share").press("Copy");
  // Passage 5 has neither a book nor a source title, so the copied text names an unknown book.
  EXPECT_EQ(computer.desktop.copied, "“passage 5”\n— Unknown book");
  page.longPress("passage 5").menu().press("Delete");
  EXPECT_TRUE(settle().has("No highlights here"));
  // One page on the stack is the list itself: starring, copying and deleting have opened nothing.
  EXPECT_EQ(phone.path(PhoneTab::library).size(), 1u);
}

TEST_F(PhoneHighlights, TheListInSightOwnsScopeFiltersAndSearch) {
  Probe& page = open(home);
  page.type("Search", "passage 3");
  EXPECT_TRUE(settle().has("1 found"));
  page.type("Search", "whales");
  EXPECT_TRUE(settle().has("0 found") && page.has("No Results for “whales”"));

  // The searched list stays behind on the library tab while the book's list opens on home; the
  // word "whales" must not follow it.
  phone.show(ofBook, PhoneTab::home);
  settle();
  EXPECT_TRUE(page.has("passage 1") && !page.has("passage 5") && page.has("1, note")) << page.text();
  // Two passages belong to this chapter, but its heading stands once.
  EXPECT_EQ(page.all("SAND").size(), 1u);
  press("With notes"), press("passage 2");
  // Counted with the filter on and a highlight open. Going back must show the filtered list
  // without another request.
  const int lists = fakes.library.asked("highlights");
  press("Back");
  EXPECT_TRUE(page.has("passage 2") && !page.has("passage 1"));
  EXPECT_EQ(fakes.library.asked("highlights"), lists);

  press("tab-library");
  // All five are back: neither the book, the filter for notes nor the old search narrows this
  // list.
  EXPECT_EQ(model.items->size(), 5u);
  EXPECT_EQ(fakes.library.asked("highlights"), lists + 1);
  press("Shuffle"), press("passage 2"), press("Back");
  EXPECT_TRUE(page.has("Shuffled"));
}

TEST_F(PhoneHighlights, ALongListIsLazyAndKeepsItsPlaceWhileAnotherHasTheModel) {
  for (int number = 6; number <= 2'000; ++number) add(number, {});
  reload();
  Probe& page = open(home);
  page.scroll("highlights-review-card", 5'000);
  // There is a Share button to each card, so fewer than 20 of them among 2,000 highlights means
  // that cards far from sight are not built.
  EXPECT_LT(page.all("Share").size(), 20u);
  const std::string before = settle().text();
  // The line break keeps "passage 20" from matching. If passage 2 were still in sight, the list
  // would not have moved and the checks below would prove nothing.
  ASSERT_FALSE(before.contains("passage 2\n"));
  const double y = page.all("Share").front().place.y;

  open(ofBook);
  // Holds the answer back while the long list returns, so its position has to outlast the time
  // without its items.
  fakes.library.hold("highlights");
  press("Back");
  fakes.library.release("highlights");
  loop.until([&] { return *model.isListed; });
  EXPECT_EQ(settle().text(), before);
  EXPECT_NEAR(page.all("Share").front().place.y, y, 1);
}

TEST_F(PhoneHighlights, ACardWithLongTextsKeepsItsButtonsOnTheScreen) {
  // Unbroken words of 300 and 200 letters offer no space to wrap at, which is the hardest case for
  // the width.
  stored[4].text = std::string(300, 'w'), stored[4].source_title = std::string(200, 'm');
  reload();
  Probe& page = open(route::Highlights{{HighlightScope::unmatched}}, 360).with(textScale, 2.0);
  const Rect share = page.place("Share");
  EXPECT_LE(share.x + share.w, 360 - QvlSpace::pageCompact);
}

TEST_F(PhoneHighlights, OnlyAHighlightThatIsNotFoundIsCalledDeleted) {
  open(ofBook);
  Probe& page = open(route::Highlight{mark(5)});  // not in the list
  press("Delete Highlight");
  // The highlight is in the store again, yet the page must go on hiding it.
  add(5, {}), reload();  // as the core does, until the time to undo is over
  EXPECT_FALSE(settle().has("passage 5"));
  stored.pop_back(), reload();
  EXPECT_TRUE(settle().has("Highlight deleted") && !page.has("Couldn't Load the Highlight"));
  press("Undo");
  EXPECT_TRUE(page.has("passage 5"));

  // An error other than not_found must show its own message, since the highlight may still exist.
  fakes.library.errors["highlight"] = {core::ErrorCategory::internal, "The library is locked."};
  reload();
  EXPECT_TRUE(settle().has("The library is locked.") && !page.has("Highlight deleted")) << page.text();
}

TEST_F(PhoneHighlights, TheFirstHighlightIsAddedFromTheMenuAndBringsTheReview) {
  stored.clear();
  reload();
  // Leaves a book's list on another tab; the highlight added from the home below must not take
  // over that book.
  phone.show(ofBook, PhoneTab::home);
  open(PhoneTab::home);
  Probe& page = open(home);
  EXPECT_TRUE(page.has("No highlights yet"));
  page.menu("highlights-more").press("Add Highlight");
  page.sheet().type("Quote", "By hand").press("Add");
  settle(), settle();
  EXPECT_FALSE(page.hasSheet());
  EXPECT_FALSE(stored.at(0).book_id);
  EXPECT_TRUE(page.has("Start today's review")) << page.text();
}

}  // namespace app
