/*
 * Checks that lists and grids build little more than the rows in sight, and that what is being
 * read keeps its place while content around it grows, shrinks, moves or goes. A test typically
 * mounts a small view in a Probe of fixed size, scrolls it, changes a Prop the view reads,
 * settles, and compares where a tagged element now stands. Places are counted from the top of the
 * window, so an unchanged y means that the scroll offset took up the difference. Settling has to
 * come between a change and the question, since the tests read the layout it leaves behind.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/support/seed.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/probe.h"

using namespace view;

namespace {

// Looks at the element itself before its children, depth first, so of nested scrolls the outermost
// is found. The result is null if the kind occurs nowhere below.
Element* first(Element& e, Kind kind) {
  if (e.kind() == kind) return &e;
  for (auto& child : e.children)
    if (Element* found = first(*child, kind)) return found;
  return nullptr;
}
// The page must hold a scroll, as the result is dereferenced at once.
Element& scrollOf(Probe& page) { return *first(page.tree().root(), Kind::scroll); }

struct Item {
  std::string id;
  double height;
  bool operator==(const Item&) const = default;
};

// The Props are what a test changes; place and made are written back by FeedView, which holds a
// bare pointer, so a Feed has to outlive the Probe that shows it.
struct Feed {
  Prop<std::vector<Item>> rows;
  Prop<double> above{0};
  Prop<std::string> to;
  ScrollPlace place;
  int made = 0;
};

struct FeedView {
  Feed* feed;
  bool from_end = false;
  View body() const {
    // The list puts 4 between rows, so rows of 46 begin 50 apart. The spacer is there only while
    // above is more than 0.
    return Scroll(Axis::vertical,
                  VStack({.gap = 0},
                         {
                             If(feed->above > 0, [&] { return Filled({}, Clear).frame(10, feed->above); }),
                             LazyList(4, {feed->rows->size(), [this](size_t i) { return feed->rows->at(i).id; },
                                          [this](size_t i) {
                                            // Counts buildings rather than distinct rows: one
                                            // built twice counts twice.
                                            ++feed->made;
                                            const Item& row = feed->rows->at(i);
                                            return Filled({}, Clear).frame(10, row.height).tag(row.id);
                                          }}),
                         }),
                  {.startAtEnd = from_end,
                   .moved = [this](const ScrollPlace& p) { feed->place = p; },
                   .to = feed->to.bind(),
                   .toward = Top});
  }
};

// An id is the first index as text. It stays with its row when later edits shift the indices.
std::vector<Item> rows(size_t n, double height) {
  std::vector<Item> out;
  for (size_t i = 0; i < n; ++i) out.push_back({std::to_string(i), height});
  return out;
}

}  // namespace

TEST(Lazy, OnlyRowsInSightAndAMarginExist) {
  Feed feed;
  feed.rows = rows(20'000, 46);
  Probe page(FeedView{&feed}, {400, 500});
  EXPECT_EQ(feed.made, 13);  // 650 / 50
  // Gaps stand between rows only, so the last row adds 46 and not 50.
  EXPECT_EQ(feed.place.length, 20'000 * 50 - 4);

  // Row 10000 begins at 10'000 * 50 = 500'000, hence 20 above the top. With 150 of margin on both
  // sides, what lies between 499'870 and 500'670 exists: 9997 ends at 499'896 and 10013 begins at
  // 500'650, but 9996 ends at 499'846 and 10014 begins at 500'700.
  EXPECT_TRUE(scrollBy(scrollOf(page), 0, 500'020));
  page.settle();
  EXPECT_EQ(page.place("10000").y, -20);
  EXPECT_TRUE(page.has("9997"));
  EXPECT_FALSE(page.has("9996"));
  EXPECT_TRUE(page.has("10013"));
  EXPECT_FALSE(page.has("10014"));
  EXPECT_EQ(feed.place.offset, 500'020);

  // Too long a scroll stops at the end and still returns true, because it moved something. From
  // the end, even 1 more returns false.
  EXPECT_TRUE(scrollBy(scrollOf(page), 0, 1e9));
  page.settle();
  EXPECT_EQ(page.place("19999").bottom(), 500);
  EXPECT_FALSE(scrollBy(scrollOf(page), 0, 1));

  // Three rows are 3 * 50 - 4 = 146 high, less than the window, so the offset has to fall back to
  // 0.
  feed.rows = rows(3, 46);
  page.settle();
  EXPECT_EQ(page.place("0").y, 0);
}

TEST(Lazy, AnIdIsScrolledToBeforeItsRowExists) {
  Feed feed;
  std::vector<Item> all = rows(1000, 20);
  // Heights run from 20 to 219, so the place of row 700 cannot be had by multiplying one row's
  // height.
  for (size_t i = 0; i < all.size(); ++i) all[i].height = 20 + double(i * 37 % 200);
  feed.rows = all;
  Probe page(FeedView{&feed}, {400, 500});
  // The binding works both ways: the id is emptied again once its row stands at the top.
  feed.to = "700";
  page.settle();
  EXPECT_EQ(page.place("700").y, 0);
  EXPECT_EQ(feed.to.get(), "");
  EXPECT_TRUE(scrollTo(scrollOf(page), "999", AllSides));
  page.settle();
  EXPECT_NEAR(page.place("999").bottom(), 500, 0.01);
  // The ids end at "999", and an unknown one is refused instead of scrolling somewhere near.
  EXPECT_FALSE(scrollTo(scrollOf(page), "1000", Center));
}

// A page with reviews at its end, of which Tab has passed each one before it came round to the top.
struct Reviews {
  size_t count;
  Prop<double>& summary;
  View body() const {
    // Reviews are buttons so that Tab stops at them, which means their rows must be built as the
    // focus comes along.
    const auto review = [](size_t i) {
      return Button(Filled({}, Clear).frame(10, 40 + double(i * 37 % 200)), [] {}).label(std::to_string(i));
    };
    return Scroll(Axis::vertical,
                  VStack({.gap = 0},
                         {Filled({}, Clear).frame(10, 100), Button("Rate", [] {}), Filled({}, Clear).frame(10, summary),
                          LazyList(4, {count, [](size_t i) { return std::to_string(i); }, review}),
                          Filled({}, Clear).frame(10, 700)}));
  }
};

TEST(Lazy, WhatGrowsInSightDoesNotMoveThePageOnToItsList) {
  for (const size_t count : {3, 30}) {
    Prop<double> summary{600};
    Probe page(Reviews{count, summary}, {400, 500});
    // There are count + 1 stops, Rate and the reviews, so one Tab more comes round to Rate again:
    // 5 for 3 reviews.
    for (size_t i = 0; i < count + 2; ++i) page.key("Tab");
    ASSERT_TRUE(page.find("Rate").focused);
    const double at = page.find("Rate").place.y;
    // The summary lies between Rate and the list. Its 50 more must push the list down, not Rate
    // up, even though the focus was in the list before.
    summary = 650;
    page.settle();
    EXPECT_EQ(page.find("Rate").place.y, at) << count;
  }
}

TEST(Lazy, AConversationOpensAtItsEndAndStaysThere) {
  Feed feed;
  feed.rows = rows(200, 30);
  // The last row is three times as high as the others, so an end reckoned from their height would
  // be 60 short.
  feed.rows.edit([](auto& r) { r[199].height = 90; });
  Probe page(FeedView{&feed, true}, {400, 500});
  EXPECT_EQ(page.place("199").bottom(), 500);
  feed.rows.edit([](auto& r) { r.push_back({"new", 120}); });
  page.settle();
  EXPECT_EQ(page.place("new").bottom(), 500);

  // No longer at the end, the page stops following it: "new" now ends at 600, and a row added
  // behind it must leave it there.
  scrollBy(scrollOf(page), 0, -100);
  page.settle();
  feed.rows.edit([](auto& r) { r.push_back({"newer", 120}); });
  page.settle();
  EXPECT_EQ(page.place("new").bottom(), 600);
}

struct PageWithReviews {
  Prop<double>& above;
  Prop<double>& description;
  Prop<size_t>& reviews;
  View body() const {
    const auto space = [](double height) { return Filled({}, Clear).frame(10, height); };
    const auto review = [space](size_t) { return space(100); };
    // The 900 at the end keep the page long enough to be scrolled past the reviews.
    return Scroll(Axis::vertical,
                  VStack({.gap = 0}, {space(above), Icon("book").frame(20, 30).tag("about"), space(description),
                                      LazyList(0, {reviews, {}, review}).tag("reviews"), space(900)}));
  }
};

TEST(Lazy, WhatIsReadOnAPageStaysWhileOtherPartsChange) {
  Prop<double> above{300}, description{100};
  Prop<size_t> reviews{10};
  Probe page(PageWithReviews{above, description, reviews}, {400, 500});
  const auto change = [&](auto& what, double to) {
    what = to;
    page.settle();
  };
  // The icon begins at 300 and so stands at 10. When 200 are added above it, the offset has to go
  // from 290 to 490.
  scrollBy(scrollOf(page), 0, 290);
  change(above, 500);
  EXPECT_EQ(page.place("about").y, 10);
  change(description, 400);
  change(reviews, 11);  // long afterwards
  EXPECT_EQ(page.place("about").y, 10);

  // The offset becomes 980 and the reviews begin at 500 + 30 + 400 = 930, hence -50. Taking 300
  // away above must lower the offset to 680.
  scrollBy(scrollOf(page), 0, 490);
  page.settle();
  EXPECT_EQ(page.place("reviews").y, -50);
  change(above, 200);
  EXPECT_EQ(page.place("reviews").y, -50);
}

struct Turned {  // a page that becomes narrow
  Prop<bool>& narrow;
  View body() const {
    // The stack around the narrow text makes it another element in the tree, not the old one with
    // a new height.
    const View text = Icon("book").frame(20, narrow ? 300 : 800);
    return Scroll(Axis::vertical, VStack({.gap = 0}, {narrow ? VStack({text}) : text, Icon("book").frame(20, 900)}));
  }
};

TEST(Lazy, WhatStandsFurtherDownMovesNobodyWhenTheTextInSightIsReplaced) {
  Prop<bool> narrow{false};
  Probe page(Turned{narrow}, {400, 500});
  // The second icon begins at 800 and stands at 400 now. Holding on to it when the text shrinks to
  // 300 would pull the offset down to 0, away from what was being read.
  scrollBy(scrollOf(page), 0, 400);
  narrow = true;
  page.settle();
  EXPECT_EQ(scrollOf(page).scrolled.y, 400);
}

struct Votes {
  Prop<std::vector<size_t>>& order;
  Prop<double>& note;
  View body() const {
    const auto row = [this](size_t i) {
      const std::string id = std::to_string(i);
      // Words are 30 + note high, which makes a row 100 at first, more than the 40 of the picture
      // beside them.
      const View words = VStack({.gap = 0}, {Icon("pencil").frame(20, 30).tag(id), Icon("book").frame(20, note)});
      return HStack({Icon("book").frame(20, 40), words}).id(id);
    };
    return Scroll(Axis::vertical, VStack({.gap = 0}, {ForEach(*order, row)}));
  }
};

TEST(Lazy, APageDoesNotGoAfterARowThatMovesAway) {
  const std::vector<size_t> all{0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  Prop<std::vector<size_t>> order{all};
  Prop<double> note{70};
  Probe page(Votes{order, note}, {400, 300});
  // Row 5 is first in sight at -10, row 6 follows at 90. Following row 5 to the front would throw
  // the page back to its beginning.
  scrollBy(scrollOf(page), 0, 510);
  order = {5, 0, 1, 2, 3, 4, 6, 7, 8, 9};
  page.settle();
  EXPECT_EQ(page.place("6").y, 90);
  // Now row 4 is the first in sight and goes to the end. Row 6 moves up from 600 to 500, so the
  // offset has to drop by 100 to keep it at 90.
  order = {5, 0, 1, 2, 3, 6, 7, 8, 9, 4};
  page.settle();
  EXPECT_EQ(page.place("6").y, 90);
  order = all;
  page.settle();
  // Goes to exactly 500 from wherever the page stands, so row 5 begins at the top edge.
  scrollBy(scrollOf(page), 0, 500 - scrollOf(page).scrolled.y);
  // Rows grow from 100 to 200, so row 6 belongs at 200. The picture in row 5 slides from 30 to 80
  // within its row; holding on to that would put row 6 at 150.
  note = 170;  // the pictures beside are centred
  page.settle();
  EXPECT_EQ(page.place("6").y, 200);
}

struct Groups {
  Prop<double>& above;
  Prop<std::vector<size_t>>& sizes;
  View body() const {
    const auto group = [this](size_t g) {
      const auto book = [g](size_t i) {
        return Icon("book").frame(90, 100).tag(std::to_string(g) + "." + std::to_string(i));
      };
      // At a width of 400 a grid has 4 columns, so 20 books take 5 lines and a group is 40 + 500 =
      // 540 high.
      return VStack({.gap = 0}, {Icon("folder").frame(20, 40),
                                 LazyGrid({.least = 100, .gap = 0, .row_gap = 0}, {sizes->at(g), {}, book})});
    };
    return Scroll(Axis::vertical,
                  VStack({.gap = 0}, {Icon("book").frame(20, above), LazyList(0, {sizes->size(), {}, group})}));
  }
};

TEST(Lazy, GroupsStayWhereTheyAreWhileOthersChange) {
  Prop<double> above{300};
  Prop<std::vector<size_t>> sizes{std::vector<size_t>(8, 20)};
  Probe page(Groups{above, sizes}, {400, 500});
  // Small steps build the groups on the way. After 1400, the first book of group 2, at 300 + 2 *
  // 540 + 40 = 1420, stands at 20.
  for (int i = 0; i < 70; ++i) {
    scrollBy(scrollOf(page), 0, 20);
    page.settle();
  }
  const auto first = [&] { return page.all("2.0").at(0).place.y; };
  ASSERT_EQ(first(), 20);
  above = 500;
  page.settle();
  EXPECT_EQ(first(), 20);
  // 28 books take 7 lines, so group 1 grows by 200 above the watched book; with none it shrinks to
  // its folder of 40.
  sizes = {20, 28, 20, 20, 20, 20, 20, 20};
  page.settle();
  EXPECT_EQ(first(), 20);
  sizes = {20, 0, 20, 20, 20, 20, 20, 20};  // folded
  page.settle();
  EXPECT_EQ(first(), 20);
  // This time the watched group itself loses lines, below the book that is watched.
  sizes = {20, 0, 4, 20, 20, 20, 20, 20};
  page.settle();
  EXPECT_EQ(first(), 20);
}

// Whatever changes above or below: what is read now does not move.
TEST(Lazy, TheFirstRowInSightKeepsItsPlace) {
  for (unsigned round = 0; round < 10; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Each round has a seed of its own, derived from the common one, so the round named in the
    // trace can be repeated.
    std::mt19937 random(support::seed() + round);
    // Gives 0 to n - 1, so n must not be 0. The rows cannot run out: 50 steps take at most 50 of
    // 300.
    const auto below = [&](size_t n) { return size_t(random() % n); };
    Feed feed;
    std::vector<Item> all = rows(300, 0);
    for (Item& row : all) row.height = 10 + double(below(300));
    feed.rows = all;
    Probe page(FeedView{&feed}, {400, 500});
    scrollBy(scrollOf(page), 0, 20'000);
    page.settle();
    int names = 0;
    for (int step = 0; step < 50; ++step) {
      const double before = feed.place.offset;
      const auto seen = semantics(page.tree().root()).children;
      // The margin above holds rows too; the first whose bottom is below the top edge is the one
      // being read.
      const auto top = std::find_if(seen.begin(), seen.end(), [](const Spoken& s) { return s.place.bottom() > 0; });
      ASSERT_NE(top, seen.end());
      const std::string watched = top->tag;
      const double at = top->place.y;
      double moved = 0;
      switch (below(6)) {
        case 0:
          moved = double(below(400)) - 200;
          scrollBy(scrollOf(page), 0, moved);
          break;
        case 1: page.resize(300 + double(below(200)), 500); break;
        case 2: feed.above = double(below(300)); break;
        case 3:
          feed.rows.edit([&](auto& r) {
            r.insert(r.begin() + long(below(r.size())), {"n" + std::to_string(names++), 10 + double(below(300))});
          });
          break;
        case 4:
          feed.rows.edit([&](auto& r) {
            const size_t i = below(r.size());
            // The watched row is spared here and in the next case, since its own going or growing
            // would leave nothing to compare.
            if (r[i].id != watched) r.erase(r.begin() + long(i));
          });
          break;
        case 5:
          feed.rows.edit([&](auto& r) {
            Item& row = r[below(r.size())];
            if (row.id != watched) row.height = 10 + double(below(300));
          });
          break;
      }
      page.settle();
      if (before <= 0 || feed.place.offset <= 0 || feed.place.left() <= 0.01) continue;  // at an end it has to give way
      // A scroll may carry the watched row out of what is built; after other changes it has to
      // exist.
      if (moved != 0 && !page.has(watched)) continue;
      // Scrolling down by 50 takes a row up by 50, hence the minus.
      ASSERT_NEAR(page.place(watched).y, at - moved, 0.01) << step;
    }
  }
}

TEST(Lazy, ARowThatMovesAwayTakesNobodyAlong) {
  Feed feed;
  feed.rows = rows(200, 20);
  Probe page(FeedView{&feed}, {100, 200});
  scrollBy(scrollOf(page), 0, 24 * 50);
  page.settle();
  const auto leaves = [&](int row) {
    // Takes an index, not an id: the row there goes to the end and those behind it move up by one.
    feed.rows.edit([&](auto& now) { std::rotate(now.begin() + row, now.begin() + row + 1, now.end()); });
    page.settle();
  };
  EXPECT_EQ(page.place("51").y, 24);
  // Row 50 stood at 0. With it gone, row 51 stays at 24 and row 49 comes in at 0 above it.
  leaves(50);  // the first in sight
  EXPECT_EQ(page.place("51").y, 24) << page.dump();
  EXPECT_EQ(page.place("49").y, 0);
  // Index 50 now holds row 51, the second in sight, so the first one has to stay.
  leaves(50);  // the second
  EXPECT_EQ(page.place("49").y, 0) << page.dump();
}

TEST(Lazy, AGridThatGrowsAboveDoesNotSlideToItsBeginning) {
  struct Covers {
    const Prop<int>* first;
    View body() const {
      // The ids keep to their cells while indices shift: with first at -4, index 0 is "-4" and
      // cell "200" has index 204.
      const auto id = [this](size_t i) { return std::to_string(first->peek() + int(i)); };
      return Scroll(
          LazyGrid({.least = 90, .gap = 10, .row_gap = 10},
                   {size_t(1000 - *first), id, [id](size_t i) { return Filled({}, Clear).frame(90, 90).tag(id(i)); }}));
    }
  };
  Prop<int> first(0);
  Probe page(Covers{&first}, {390, 300});
  scrollBy(scrollOf(page), 0, 5000);
  page.settle();
  const double before = page.place("200").y;
  // Cells are added at the front one by one. With four of them, cell 200 slips into the next line
  // and the offset has to grow by 100.
  for (int i = 1; i <= 50; ++i) {
    first = -i;
    page.settle();
    ASSERT_EQ(page.place("200").y, before);
  }
}

TEST(Lazy, GridsInsideAListBuildWhatIsInSight) {
  int made = 0;
  const View page_view =
      Scroll(LazyList(10, {50, {}, [&](size_t section) {
                             return VStack({Text("Section " + std::to_string(section)),
                                            LazyGrid({.least = 90, .gap = 10, .row_gap = 10},
                                                     {200, {}, [&made, section](size_t i) {
                                                        ++made;
                                                        return Filled({}, Clear).frame(90, 90).tag(
                                                            std::to_string(section) + "/" + std::to_string(i));
                                                      }})});
                           }}));
  Probe page(page_view, {390, 500});
  // A window of 500 and its margin of 150 take up to 8 lines of 4, far fewer than the 200 cells of
  // one section.
  EXPECT_LE(made, 4 * 8);
  EXPECT_TRUE(page.has("0/20"));
  EXPECT_FALSE(page.has("0/40"));
  made = 0;
  for (int i = 0; i < 100; ++i) {
    scrollBy(scrollOf(page), 0, 100);
    page.settle();
  }
  // Scrolling 10'000 passes about 100 lines of 4, so the limit fails if cells are built over again
  // on the way.
  EXPECT_LE(made, 4 * 110);
  EXPECT_TRUE(page.has("Section 2")) << page.dump();
}

TEST(Lazy, RowsAreNotMadeFromWhatHasGone) {
  Prop<std::vector<std::vector<int>>> sections{{{1, 2, 3}, {4, 5, 6, 7}, {8}}};
  struct Sections {
    Prop<std::vector<std::vector<int>>>* all;
    View body() const {
      return Scroll(LazyList(0, {all->get().size(), {}, [this](size_t s) {
                                   // Rows look up their sections by index with at(), which throws
                                   // if a list that has gone or shrunk is still asked for its old
                                   // rows.
                                   return LazyList(0, {all->get().at(s).size(), {}, [this, s](size_t i) {
                                                         return Text(std::to_string(all->get().at(s).at(i)));
                                                       }});
                                 }}));
    }
  };
  Probe page(Sections{&sections});
  EXPECT_TRUE(page.has("7"));
  // "7" was index 3 of section 1, which now has one entry, and section 2 has gone altogether.
  sections.set({{1, 2, 3}, {4}});
  EXPECT_NO_THROW(page.settle());
  EXPECT_FALSE(page.has("7"));
  sections.set({});
  EXPECT_NO_THROW(page.settle());
}

TEST(Lazy, ARowThatIsTypedInStaysWhileItIsOutOfSight) {
  Prop<std::string> text;
  Probe page(Scroll(LazyList(0, {1000,
                                 {},
                                 [&](size_t i) {
                                   return i == 3 ? Field(text.bind(), {.hint = "Note"}) : Text(std::to_string(i));
                                 }})),
             {400, 500});
  Element& field = *page.find("Note").element;
  // The focus is what keeps row 3 built. The same address afterwards shows that the field was
  // kept, not made anew.
  page.tree().input().fieldFocused(field, true);
  scrollBy(scrollOf(page), 0, 5000);
  page.settle();
  EXPECT_EQ(page.find("Note").element, &field);
  // Without the focus the next scroll lets the row go, so the reference is not used after this.
  page.tree().input().fieldFocused(field, false);
  scrollBy(scrollOf(page), 0, 100);
  page.settle();
  EXPECT_FALSE(page.has("Note"));
}
