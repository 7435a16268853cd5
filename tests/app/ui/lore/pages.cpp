/*
 * Drives the lore directory, the pages of series, works and entities, and the lore on a book's
 * page through a probed window over fake clients. A test navigates, lets pending work settle, then
 * compares what the window shows with the calls that the fake lore client has logged. Failures and
 * delays are set and lifted by method name in the fake library, while the answers themselves are
 * changed in the fake lore client.
 */
#include "app/ui/lore/views.h"
#include "tests/app/ui/screen.h"

using namespace app;
using namespace std::chrono_literals;
namespace demo = fakes::lore_demo;

namespace {

struct LorePages : Screen {
  using Calls = std::vector<std::string>;
  const core::CoreError offline{core::ErrorCategory::unavailable, "Offline."};
  const std::string wren = demo::page().sections[0].entries[0].accessibility_label;
  Probe window{Detail{library}, {1000, 2400}};

  // The second round gives work that the first one started a chance to finish.
  void rest() { settle(window), settle(window); }
  bool shows(const std::string& words) { return window.text().contains(words); }
  // Takes the log and leaves it empty, so a bare `calls()` forgets what came before and the next
  // one holds only what the test did since.
  Calls calls() { return std::exchange(fakes.lore.calls, {}); }
  void failing(const std::string& method, bool fails) {
    // Both branches are cast to void because the conditional operator needs one type, and an
    // assignment and an erase yield different ones.
    fails ? void(fakes.library.errors[method] = offline) : void(fakes.library.errors.erase(method));
  }
  void openSeries() { openLore(library, demo::series()), rest(); }
  // The position at chapter 12 is what the log shows as "at 12". "Somebody" is only a name to go
  // by, which must not outlive a failed load.
  void openEntity(const char* id) { openLoreEntity(library, demo::id(id), "Somebody", demo::position(12)), rest(); }
  void openBook() {
    // The work has to be set before the book is opened, as it leads the page to its lore.
    fakes.library.book(fakes::id(2)).work_id = demo::id("w-glass");
    library.navigation.openBook(fakes::id(2)), rest();
  }
  void showSpoilers(bool on) { root.settings->setAlwaysShowSpoilers(on), rest(); }
};

TEST_F(LorePages, TheDirectoryLeadsToAPageThatFiltersUnfoldsAndHandsOnItsPosition) {
  library.navigation.goTo({"lore"}), rest();
  EXPECT_TRUE(window.has("Your books") && window.has("More lore"));
  window.press("The Orchard Cycle, 2 books · 6 entries"), rest();
  EXPECT_FALSE(shows("Tamsin"));
  window.press("Show 2 more");
  EXPECT_TRUE(shows("Tamsin"));
  window.press("Places");
  EXPECT_TRUE(shows("The River Gate") && !shows("Tamsin"));
  window.press("Places").press(wren), rest();
  // Three calls for the whole walk: unfolding and filtering ask for nothing, and the entity is
  // asked for at the position of the series page.
  EXPECT_EQ(calls(), (Calls{"directory", "lore s-orchard all", "entity e-wren at 12"}));
  EXPECT_TRUE(window.has("Rook, opens its entry"));
}

TEST_F(LorePages, WhoComesBackToTheDirectoryFindsABookThatHasComeSince) {
  library.navigation.goTo({"lore"}), rest();
  // The book is added after the first visit, so the second finds it only by asking again.
  fakes.lore.directory_answer.push_back({{false, fakes::id(2), "Emma"}, "1 book", true});
  library.navigation.goTo({}), rest();
  library.navigation.goTo({"lore"}), rest();
  EXPECT_TRUE(window.has("Emma, 1 book"));
}

TEST_F(LorePages, ASearchWaitsForAPauseAndOnlyTheLastOneShows) {
  openSeries(), calls();
  // Each pause ends 1 ms short of the 250 ms delay, so each new text has to start the wait afresh.
  // The last millisecond then sends " pell " alone, trimmed.
  for (const char* text : {"p", "pe", " pell "}) window.type("lore-search", text), computer.wait(249ms);
  computer.wait(1ms), rest();
  EXPECT_EQ(calls(), Calls{"search s-orchard pell"});
  EXPECT_TRUE(shows("Old Pellam"));

  failing("loreSearch", true);
  window.type("lore-search", "ash"), computer.wait(250ms), rest();
  EXPECT_TRUE(shows("Offline.") && !shows("Old Pellam"));

  // Escape comes while the search is still held, so its late answer must not bring the results
  // back.
  failing("loreSearch", false), fakes.library.hold("loreSearch");
  window.type("lore-search", "pell"), computer.wait(250ms);
  window.key("Escape"), fakes.library.release("loreSearch"), rest();
  EXPECT_TRUE(!window.has("Results") && window.has(wren));
}

TEST_F(LorePages, APositionIsSavedOrSaysWhyNotAndEveryPageDropsWhatItHad) {
  fakes.lore.overview_answer = demo::overview();
  openBook();
  ASSERT_TRUE(window.has("book-overview") && window.has(wren));
  window.press("lore-all"), rest();
  window.press("lore-change-position");
  EXPECT_FALSE(window.sheet().has("Use my reading progress instead"));
  window.sheet().menu("lore-position-book").press("Book 2: The Iron Orchard");
  window.sheet().menu("lore-position-chapter").press("Finished chapter 29");
  window.sheet().menu("lore-position-book").press("Book 1: The Glass Orchard");  // which has no such chapter
  failing("setLorePosition", true), calls();
  window.sheet().press("Save"), rest();
  // Chapter 29 was chosen for the second book. The first has no such chapter, so the choice falls
  // back to 0 instead of being carried over.
  EXPECT_EQ(calls(), Calls{"set w-glass 0"});
  EXPECT_TRUE(window.sheet().text().contains("Offline."));

  // Now the position is saved but the loads after it fail. Neither the lore page nor the book page
  // behind it may keep content from the old position.
  failing("setLorePosition", false), failing("lore", true), failing("bookOverview", true);
  window.sheet().press("Save"), rest();
  EXPECT_TRUE(!window.hasSheet() && window.has("Couldn't load lore"));
  window.press("Back"), rest();
  EXPECT_FALSE(shows("Wren"));

  failing("lore", false), library.reload(), rest();
  window.press("lore-change-position").sheet().press("Use my reading progress instead"), rest();
  EXPECT_TRUE(std::ranges::count(calls(), "clear w-glass"));
}

TEST_F(LorePages, APositionThatGoesBackElsewhereReachesAnOpenEntityAndOneThatGoesOnLeavesItAlone) {
  openSeries();
  window.press(wren), rest();
  // The entity was opened at 12. Going on to 14 leaves it there, while 3 lies before 12, so it is
  // asked for again with "-" in its place.
  for (const auto& [chapter, asked] : {std::pair(14u, "entity e-wren at 12"), {3u, "entity e-wren at -"}}) {
    fakes.lore.page_answer.position = demo::position(chapter), calls();
    library.reload(), rest(), rest();
    Calls all = calls();
    std::erase_if(all, [](const std::string& call) { return !call.starts_with("entity"); });
    ASSERT_FALSE(all.empty());
    EXPECT_EQ(all.back(), asked);
  }
}

TEST_F(LorePages, AfterTwoRevealsEachFailingOrNotEveryPassageCanStillBeRevealed) {
  fakes.lore.entity_answer = demo::crown();
  const model::LoreBlockView passages[] = {std::get<model::LoreBlockView>(demo::crown().infobox[1].values[0]),
                                           demo::crown().sections[1].blocks[0]};
  for (int which = 0; which < 8; ++which) {
    // Three bits give the eight cases: 5 is binary 101, so the first reveal fails, the second
    // works, and the passages are pressed in swapped order.
    const bool firstFails = which & 1, secondFails = which & 2, swapped = which & 4;
    SCOPED_TRACE(which);
    library.navigation.goTo({}), library.toasts.dismiss();
    openEntity("e-crown");
    failing("loreEntity", firstFails), window.press(passages[swapped].accessibility_label);
    failing("loreEntity", secondFails), window.press(passages[!swapped].accessibility_label), rest();
    EXPECT_EQ(shows("Couldn't reveal this."), firstFails || secondFails);

    failing("loreEntity", false), calls();
    for (const auto& passage : passages) window.press(passage.accessibility_label), rest();
    const Calls again = calls();
    // Only failed reveals are asked for again: one call in case 5, two in case 3, none in case 0.
    // The last call names both passages, so neither reveal undoes the other.
    ASSERT_EQ(again.size(), std::size_t(firstFails + secondFails));
    EXPECT_TRUE(again.empty() || (again.back().contains("d-leader") && again.back().contains("d-c2")));
  }
  window.contextMenu(passages[1].accessibility_label).press(passages[1].reveal_through_label), rest();
  EXPECT_TRUE(calls().back().ends_with("through w-glass:18"));
}

TEST_F(LorePages, TheSwitchRevealsOnOpenPagesAndHidesAgainThoughTheServiceIsAway) {
  openEntity("e-wren");
  showSpoilers(true);
  EXPECT_TRUE(shows("burns the guild's archive"));
  failing("loreEntity", true), showSpoilers(false);
  EXPECT_TRUE(window.has("Couldn't load this entry") && !shows("Wren") && !shows("Somebody"));
  EXPECT_EQ(calls().back(), "entity e-wren at 12");

  // An entity that isn't found is shown as not yet reached, not as a failed load.
  fakes.library.errors["loreEntity"] = {core::ErrorCategory::not_found, "No."};
  library.reload(), rest();
  EXPECT_TRUE(window.has("lore-not-yet"));
}

TEST_F(LorePages, AServiceThatAlwaysHidesMoreIsAskedFourTimes) {
  showSpoilers(true);
  const auto entity = library.get<Lore>().open<LoreEntityModel>(demo::id("e-crown"), "", LorePosition());
  // Each answer makes the next one hide a fresh id, so asking for the hidden ones would never end
  // by itself. One load and four further requests are the limit.
  entity->entity.react([&] { fakes.lore.entity_answer.hidden_ids = {fakes.library.new_id()}; });
  entity->load();
  loop.until([&] { return fakes.library.asked("loreEntity") > 4; });
  rest();
  EXPECT_EQ(fakes.library.asked("loreEntity"), 1 + 4);
}

TEST_F(LorePages, EachLoadThatIsLeftHalfWayAndBegunAgainEndsInContent) {
  fakes.lore.overview_answer = demo::overview();
  // Each row names the call to hold, the way to open the page, and something that is there only
  // once it has loaded.
  const std::tuple<const char*, Action, std::string> loads[] = {
      {"loreDirectory", [&] { library.navigation.goTo({"lore"}), rest(); }, "Your books"},
      {"lore", [&] { openSeries(); }, wren},
      {"lore", [&] { openBook(); }, wren},
      {"bookOverview", [&] { openBook(); }, "book-overview"},
      {"loreEntity", [&] { openEntity("e-wren"); }, "lore-infobox"}};
  for (const auto& [method, open, content] : loads) {
    SCOPED_TRACE(method);
    fakes.library.hold(method), open();
    library.navigation.goTo({}), rest();
    open();
    library.get<Lore>().positionChanged(), rest();  // cancels once more, with the page open
    // A load that was cancelled shows neither content nor an error.
    EXPECT_FALSE(window.has(content) || shows("Couldn't"));
    fakes.library.release(method);
    loop.until([&] { return window.settle(), window.has(content); });
    library.navigation.goTo({}), rest();
  }
}

TEST_F(LorePages, ABookShowsTheLoreOfItsPresentWorkOrElseItsDescription) {
  fakes.library.book(fakes::id(2)).metadata.description = "A blurb.";
  fakes.lore.overview_answer = demo::overview();
  openBook();
  EXPECT_TRUE(window.has("Story so far") && !window.has("A blurb."));

  // The book now belongs to another work without lore, so a reload must follow the new id and fall
  // back to the description.
  fakes.lore.page_answer = demo::empty_page(), fakes.lore.overview_answer.reset();
  fakes.library.book(fakes::id(2)).work_id = demo::id("w-quiet");
  library.reload(), rest();
  EXPECT_TRUE(window.has("A blurb.") && !shows("Wren") && !window.has("lore-all"));
  EXPECT_TRUE(std::ranges::count(calls(), "lore w-quiet character"));
}

}  // namespace
