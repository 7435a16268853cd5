/*
 * Tests the author and series pages and the smaller catalog views, with a fake catalog and a
 * library that can change under them. The fixture builds one author and one series that share
 * works, some of which the library owns. Tests alter the fakes, and then a reload, a refresh, a
 * live update or the passing of time has to bring the change to the page. Calls are made to fail
 * by method name until the errors are cleared.
 */
#include "app/ui/catalog/author_model.h"
#include "app/ui/catalog/explore_model.h"
#include "app/ui/catalog/views.h"
#include "app/ui/library/author_links.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;

struct CatalogPages : Screen {
  fakes::FakeBookPageClient& catalog = fakes.book_page;
  Probe page{Detail{library}, {1200, 2400}};
  const core::Id ann = id(200), saga = id(300);

  // Thaw has number 2.5 in the author's list but 4 in the series, so a label shows which source it
  // came from. Winter Light is missing from the author's list, though the library has it. All this
  // must be in place before the page first rests.
  CatalogPages() {
    const model::BibliographyGroup group{
        "River Saga",
        true,
        saga,
        {{.work_id = id(101), .title = "The Salt Road", .year = "2019", .series_index = 1, .library_book_id = id(1)},
         {.work_id = id(104), .title = "Thaw", .series_index = 2.5, .status = model::Shelf::want_to_read}}};
    catalog.authors = {{.id = ann,
                        .name = "Ann Lee",
                        .bio = {"Born.", "Wrote.", "Sailed."},
                        .works_count = 2,
                        .readers_count = 1234,
                        .average_rating = 4.3f,
                        .bibliography = {group}}};
    catalog.catalog_series[saga] = {.id = saga,
                                    .name = "River Saga",
                                    .authors = {{ann, "Ann Lee", "Lee, Ann", "author"}},
                                    .works = {{.id = id(101), .title = "The Salt Road", .position = 1},
                                              {.id = id(102), .title = "Winter Light", .position = 2},
                                              {.id = id(104), .title = "Thaw", .position = 4}}};
    rest();
  }
  void rest() { settle(page), settle(page); }
  // Empties the navigation path, so the next page is opened from the start and not on top of the
  // last.
  void back() {
    library.navigation.path = std::vector<std::shared_ptr<Page>>();
    rest();
  }
  void openAuthor(std::optional<core::Id> author = {}) { library.navigation.openAuthor("Ann Lee", author), rest(); }
  void openSeries() { library.navigation.openSeries("River Saga", saga), rest(); }
  void fail(const char* method) {
    fakes.library.errors[method] = core::Failure(core::ErrorCategory::unavailable, "The service is away.").error();
  }
  bool says(const std::string& text) { return page.text().contains(text); }
};

// The cases fix the edges: "Nora van Brell" gives NV because the surname starts at its particle,
// "J. R. Tolland" skips the middle initial, a hyphenated name is one word, digits are passed over,
// and letters outside the Latin alphabet are capitalised too.
TEST(Monogram, TakesTheFirstNameAndTheSurname) {
  const std::pair<std::string, std::string> cases[] = {
      {"Ada Quill", "AQ"},     {"Nora van Brell", "NV"}, {"van Brell", "VB"},
      {"J. R. Tolland", "JT"}, {"Lise-Marie", "L"},      {"3 Friends", "F"},
      {"1, 2.", ""},           {"лев толстой", "ЛТ"},    {"", ""}};
  for (const auto& [name, letters] : cases) EXPECT_EQ(monogram(name), letters) << name;
}

TEST_F(CatalogPages, AHitIsMarkedOnlyWhileTheLibraryHasIt) {
  ExploreModel& explore = library.get<ExploreModel>();
  const core::Id work = *fakes.library.books[0].work_id;
  explore.hits = std::vector<model::CatalogHit>{{.work_id = work, .title = "The Salt Road"}};
  library.reload(), rest();
  EXPECT_EQ(explore.hits->front().library_book_id, id(1));
  fakes.library.books.erase(fakes.library.books.begin());
  library.reload(), rest();
  // A reload has to clear the mark as well as set it, or the hit would point at a book that is
  // gone.
  EXPECT_EQ(explore.hits->front().library_book_id, std::nullopt);
}

TEST_F(CatalogPages, NamesAreJoinedAsInASentence) {
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"A"}, "by A"}, {{"A", "B"}, "by A and B"}, {{"A", "B", "C"}, "by A, B, and C"}};
  for (const auto& [names, line] : cases)
    EXPECT_TRUE(Probe(AuthorLinks(library.navigation, names, {})).has(line)) << line;
}

TEST_F(CatalogPages, AnAuthorLeadsToCopiesWorksAndSeries) {
  // An owned work opens the library book and one known only to the catalog opens the work. Winter
  // Light shows that a library book the bibliography lacks is listed too. The label has a no-break
  // space between "Book" and its number.
  const std::pair<std::string, std::string> ways[] = {
      {"The Salt Road, Book 1 · 2019, In your library", "book/" + book(1)},
      {"Thaw, Book 2.5, Want to Read", "work/" + book(104)},
      {"Winter Light, River Saga · Book\u00A02", "book/" + book(2)},
      {"Open the series River Saga", "series/" + saga.text()}};
  for (const auto& [name, key] : ways) {
    openAuthor();
    page.press(name);
    EXPECT_EQ(top(), key);
    back();
  }
  openAuthor();
  EXPECT_TRUE(page.contextMenu("Winter Light, River Saga · Book\u00A02").has("Send to Device"));
  EXPECT_TRUE(says("2 works  ·  2 in your library  ·  ★ 4.3  ·  1,234 readers")) << page.text();
  // Two of the three paragraphs are shown at first, and the last one waits behind the button.
  EXPECT_FALSE(says("Sailed."));
  page.press("More");
  EXPECT_TRUE(says("Sailed."));
}

TEST_F(CatalogPages, TheSidebarShowsEachAuthorsOwnPage) {
  library.navigation.selection = SidebarItem{SidebarItem::author, "Ann Lee"};
  openAuthor();
  EXPECT_EQ(top(), "") << "it is shown already";
  EXPECT_TRUE(says("Wrote."));
  // The same view has to turn to the new author. She is unknown to the catalog, so only what the
  // library knows of her can be shown.
  library.navigation.selection = SidebarItem{SidebarItem::author, "Cora Finch"};
  rest();
  EXPECT_TRUE(says("The catalog doesn't know this author yet"));
  EXPECT_TRUE(says("1 in your library"));
  // Giving her the first book raises the count from 1 to 2.
  fakes.library.books[0].metadata.authors = {{"Cora Finch"}};
  library.reload();
  rest();
  EXPECT_TRUE(says("2 in your library"));
}

// The stored author has the right name but id 201, while the one asked for is 200. With the
// service failing, a lookup by name alone would show the wrong person.
TEST_F(CatalogPages, AStoredNamesakeIsNeverShown) {
  catalog.photos[ann] = "ann.jpg";
  catalog.stored_photos[id(201)] = "other.jpg";
  // The first round is given the author's id by the caller, and the second has to find it through
  // the library.
  for (const bool from_library : {false, true}) {
    catalog.stored_authors["Ann Lee"] = {.id = id(201), .name = "Ann Lee", .bio = {"A chemist."}, .has_photo = true};
    catalog.authors[0].has_photo = true;
    if (from_library) catalog.author_ids["Ann Lee"] = ann;
    fail("authorProfile");
    openAuthor(from_library ? std::nullopt : std::optional(ann));
    EXPECT_FALSE(says("A chemist."));
    fakes.library.errors.clear();
    library.navigation.refresh();
    rest();
    EXPECT_TRUE(says("Wrote."));
    back();
  }
  // One photo is decoded in each round, and neither time is it the namesake's.
  EXPECT_EQ(computer.decoder.asked, (std::vector<std::string>{"ann.jpg", "ann.jpg"}));
}

// In the first round nothing has been stored, so the error shows. The successful visits at its end
// leave copies that the second round must show in place of the error.
TEST_F(CatalogPages, WithoutTheServiceOnlyPagesSeenBeforeShow) {
  for (const bool seen : {false, true}) {
    fail("authorProfile"), fail("seriesPage");
    openAuthor();
    EXPECT_EQ(says("Thaw"), seen);
    EXPECT_NE(says("The service is away."), seen);
    openSeries();
    EXPECT_EQ(says("Thaw"), seen);
    EXPECT_NE(says("The service is away."), seen);
    fakes.library.errors.clear();
    back(), openAuthor(), openSeries(), back();
  }
  // The service answers again and no longer has the series, so its answer must win over the copy
  // seen before.
  catalog.catalog_series.clear();
  openSeries();
  EXPECT_FALSE(says("Thaw"));
  EXPECT_TRUE(says("That series isn't in the catalog."));
}

TEST_F(CatalogPages, PendingPagesFillIn) {
  catalog.authors[0].pending = true;
  openAuthor();
  catalog.authors[0].bio = {"Found."};
  // Work 999 is not on this page, so the update must not make it load again. Work 104 is in the
  // bibliography, so the next update does.
  fakes.live.send(model::CatalogUpdated{"work", id(999)});
  rest();
  EXPECT_FALSE(says("Found."));
  fakes.live.send(model::CatalogUpdated{"work", id(104)});
  rest();
  EXPECT_TRUE(says("Found."));

  catalog.catalog_series[saga].enrichment = {model::EnrichmentState::pending};
  openSeries();
  EXPECT_TRUE(says("Looking for more books"));
  catalog.catalog_series[saga].enrichment.reset();
  // No update is sent this time, so the page has to look again by itself as time passes.
  computer.wait(4s);
  rest();
  EXPECT_FALSE(says("Looking for more books"));
}

TEST_F(CatalogPages, ASeriesFollowsTheLibraryWithoutTheService) {
  fakes.library.reading.clear();
  openSeries();
  EXPECT_TRUE(page.has("Start with: The Salt Road")) << page.text();
  // With the series call failing, the next book can only be worked out from the page already
  // loaded and the library's new reading status.
  fail("seriesPage");
  fakes.library.reading[id(1)].status = model::Shelf::read;
  library.reload();
  rest();
  EXPECT_TRUE(page.has("Next up: Winter Light")) << page.text();
  page.resize(600, 2400).press("Book 4, Thaw");
  EXPECT_EQ(top(), "work/" + book(104));
}

TEST_F(CatalogPages, OnlyAGroupThatTheCatalogKnowsHasALink) {
  library.browse.groupBy = model::GroupKey::series;
  rest();
  EXPECT_FALSE(page.has("Open the series River Saga"));
  // The heading gets its link only once the series name leads to a catalog id. Grouping by series
  // is not enough.
  catalog.series["River Saga"] = saga;
  library.reload();
  rest();
  page.press("Open the series River Saga");
  EXPECT_EQ(top(), "series/" + saga.text());
}

// Reads the work inside its body, so that changing it gives the same block a new work.
struct BlockOf {
  LibraryModel& library;
  const Prop<core::Id>& work;
  View body() const { return VStack({SeriesBlockView(library, id(300), *work, {})}); }
};

TEST_F(CatalogPages, TheBlockGoesWithItsWork) {
  Prop<core::Id> work{id(101)};
  Probe block(BlockOf{library, work});
  settle(block);
  EXPECT_TRUE(block.has("Next book: Winter Light")) << block.text();
  work = id(102);
  settle(block);
  // Position 3 does not exist in the series, so the book after position 2 is the one at 4.
  EXPECT_TRUE(block.has("Next book: Thaw"));
  block.press("Previous book: The Salt Road");
  EXPECT_EQ(top(), "book/" + book(1));
}

// Adds 200 entries with one title and counts how many are drawn. Some must be there, but fewer
// than 50, so rows far outside the window are not built.
TEST_F(CatalogPages, ALongBibliographyDrawsOnlyWhatIsNear) {
  auto& entries = catalog.authors[0].bibliography[0].entries;
  for (int i = 0; i < 200; ++i) entries.push_back({.work_id = id(1000 + i), .title = "Tale"});
  page.resize(1200, 1400);
  openAuthor();
  EXPECT_GT(page.all("Tale").size(), 0u);
  EXPECT_LT(page.all("Tale").size(), 50u);
}

}  // namespace
}  // namespace app
