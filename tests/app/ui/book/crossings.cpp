// Matching, refusing, editing and syncing under an open page, with late and failing answers.
#include <random>

#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

namespace app {
namespace {

// The parameter is added to the seed, so each instance walks a different but repeatable path of
// steps.
struct BookPageCrossings : Screen, testing::WithParamInterface<unsigned> {};
// The range leaves out its end, so twelve walks run, with parameters 1 to 12.
INSTANTIATE_TEST_SUITE_P(, BookPageCrossings, testing::Range(1u, 13u));

// Takes sixty random steps that change data, press buttons, and hold or fail calls, then checks
// that the page agrees with what the fakes hold at the end.
TEST_P(BookPageCrossings, AtRestAllBelongsToThePresentWork) {
  const core::Id id = fakes::id(2), works[] = {fakes::id(900), fakes::id(901)};
  const char* const calls[] = {"bookPage", "buyLinks", "confirmLinkSuggestion", "rejectLinkSuggestion", "unlinkBook"};
  // The work's id is put into the offer's name, so the last check can tell which work a menu was
  // loaded for.
  for (const core::Id& work : works) fakes.buy.menus[work] = {{{"Shop", work.text(), "cart", ""}}, "Paid links"};
  model::BookSummary& book = fakes.library.book(id);
  book.work_id.reset();
  model::MetadataSources& sources = fakes.book_page.sources.emplace();
  Probe window{Detail{library}, {1200, 1400}};
  library.navigation.openBook(id);
  settle(window), settle(window);

  std::mt19937 random(support::seed() + GetParam());
  // At a random step the button may be missing or disabled, and then the step does nothing.
  const auto press = [&](const std::string& name) {
    if (window.has(name) && window.find(name).enabled) window.press(name);
  };
  const auto sync = [&](const std::function<void()>& change) { change(), library.reload(); };
  for (int step = 0; step < 60; ++step) {
    const core::Id& work = works[random() % 2];
    switch (random() % 9) {
      case 0: sync([&] { sources.suggestion = {{.work_id = work, .title = "Winter"}}; }); break;
      // The link and the removal of the suggestion are made together before one reload, so the
      // library is not reloaded between them.
      case 1: sync([&] { book.work_id = work, sources.linked = true, sources.suggestion.reset(); }); break;
      case 2: sync([&] { book.metadata.title = "Title " + std::to_string(step); }); break;
      case 3: press("Yes, Match It"); break;
      case 4: press("Not This Book"); break;
      case 5:
        if (auto more = window.menu("More actions"); more.has("Not This Book")) more.press("Not This Book");
        break;
      case 6: fakes.library.hold(calls[random() % 5]); break;
      case 7: fakes.library.release(calls[random() % 5]); break;
      default:
        // Index 2 to 4 picks one of the three calls that change the match. Erasing returns 0 when
        // no error was set, so the step turns failure on, and otherwise it has just turned it off.
        if (const char* change = calls[2 + random() % 3]; !fakes.library.errors.erase(change))
          fakes.library.errors[change] = core::Failure(core::ErrorCategory::unavailable, "Away.").error();
    }
    settle(window);
  }

  // A held answer would keep the page from coming to rest. Errors set by the walk stay in place.
  for (const char* call : calls) fakes.library.release(call);
  // The buy menu is opened last, after the earlier checks have shown that it stands exactly when
  // the book has a work.
  const auto is_right = [&] {
    settle(window);
    if (!window.has(book.metadata.title) || window.has("buy-menu") != bool(book.work_id)) return false;
    if (window.has("Yes, Match It") != bool(sources.suggestion)) return false;
    if (sources.suggestion && !window.find("Yes, Match It").enabled) return false;
    return !book.work_id || window.menu("buy-menu").has("Shop · " + book.work_id->text());
  };
  EXPECT_NO_THROW(loop.until(is_right)) << window.text();
}

}  // namespace
}  // namespace app
