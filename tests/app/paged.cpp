/*
 * Runs Paged against small services written into the tests, whose rows and cursors the test can
 * change between question and answer. Answers wait in the fixture's loop until the test lets them
 * come, so rows can be added, or the list reset, while a page is on its way. The first test plays
 * random rounds against a model of the truth; the others trace one case each.
 */
#include "app/paged.h"

#include "tests/app/late.h"

namespace app {

using PagedTest = Late;

// The service counts its pages by place, so rows come again when others are put before them.
TEST_F(PagedTest, NoRowStandsTwiceAndARefreshCoversAllThatIsShown) {
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    std::vector<int> truth;
    int newest = 0, wanted = 0;  // `wanted`: the newest when a refresh was last asked for
    while (newest < 10) truth.insert(truth.begin(), ++newest);
    bool may_fail = true;
    const auto fetch = [&](const model::Cursor& cursor) {
      EXPECT_TRUE(running.empty()) << "two at a time";
      return request(may_fail, [&] {
        // The cursor is a place. If pages start at 0 and 3 and a row is put on top in between, the
        // row that was at 2 is now at 3 and is sent again.
        const std::size_t from = cursor ? std::stoul(*cursor) : 0;
        model::Page<int> page;
        for (std::size_t i = from; i < std::min(from + 3, truth.size()); ++i) page.items.push_back(truth[i]);
        const std::string ends[] = {"", cursor.value_or("")};  // the second would lead in a circle
        page.next_cursor = model::Cursor(from + 3 < truth.size() ? std::to_string(from + 3) : ends[below(2)]);
        return page;
      });
    };
    Paged<int> list(fetch, [](int row) { return std::to_string(row); });
    for (int step = 0; step < 30; ++step) {
      switch (below(7)) {
        case 0: truth.insert(truth.begin(), ++newest); break;
        case 1: wanted = newest, below(2) ? list.refresh() : list.refreshTop(); break;
        case 2:
        case 3: list.more(); break;
        default: answerOne();
      }
      // A set drops what is equal, so the sizes differ as soon as one row stands twice.
      EXPECT_EQ(std::set(list.rows->begin(), list.rows->end()).size(), list.rows->size());
      EXPECT_EQ(list.isRefreshing || list.isLoadingMore, !running.empty());
    }
    answerAll();
    // `newest` is at least 10 when the steps begin, so 0 means that no refresh was asked for.
    EXPECT_TRUE(wanted == 0 || *list.error || list.rows->front() >= wanted) << "old rows, and no word of it";
    may_fail = false;
    const std::size_t shown = list.rows->size();
    // A row goes missing below the top, so the refresh may end with fewer rows than before: with
    // 10 shown of 10, 9 are left and 9 are enough.
    truth.erase(truth.begin() + 1);
    list.refresh();
    answerAll();
    EXPECT_GE(list.rows->size(), std::min(shown, truth.size()));
    EXPECT_FALSE(list.error);
    // At most 30 rows join the first 10 and one was erased, so 13 pages of three hold them and 20
    // calls are plenty.
    for (int i = 0; i < 20; ++i) list.more(), answerAll();
    EXPECT_EQ(*list.rows, truth);
    EXPECT_FALSE(list.hasMore);
  }
}

TEST_F(PagedTest, NewsAtTheTopCostOnePageAndRowsBelowStay) {
  std::vector<int> truth{5, 4, 3, 2, 1, 0};
  int asked = 0;
  Paged<int> list(
      [&](const model::Cursor& cursor) {
        ++asked;
        const int from = cursor ? std::stoi(*cursor) : 99;  // the cursor names the last row
        model::Page<int> page;
        for (const int row : truth)
          if (row < from && page.items.size() < 2) page.items.push_back(row);
        if (page.items.back() > 0) page.next_cursor = model::Cursor(std::to_string(page.items.back()));
        return core::Call<model::Page<int>>(std::move(page));
      },
      [](int row) { return std::to_string(row); });
  list.refresh(), answerAll();
  list.more(), answerAll();
  truth.insert(truth.begin(), 6);
  asked = 0;
  // The new page is 6 and 5. It meets the 5 already shown, so 4, 3 and 2 can stay without being
  // fetched again.
  list.refreshTop(), answerAll();
  EXPECT_EQ(*list.rows, (std::vector{6, 5, 4, 3, 2}));
  EXPECT_EQ(asked, 1);
  truth.insert(truth.begin(), {9, 8, 7});
  // Now the first page is 9 and 8, which does not meet the 6. The gap must be closed too, or the
  // single more() below could not complete the list.
  list.refreshTop(), answerAll();
  list.more(), answerAll();
  EXPECT_EQ(*list.rows, truth);
  EXPECT_FALSE(list.hasMore);
}

// Where all rows of a page are hidden from this reader, it comes empty.
TEST_F(PagedTest, PagesWithoutRowsAreReadOnToTheNextThatHasSome) {
  int last = 7;
  Paged<int> list(
      [&](const model::Cursor& cursor) {
        const int at = cursor ? std::stoi(*cursor) : 0;
        model::Page<int> page;
        if (at == 3 || at == last) page.items = {at};
        // Each page leads to the next number, but only 3 and `last` have a row. One refresh thus
        // has to pass 0, 1 and 2 by itself.
        if (at != last) page.next_cursor = model::Cursor(std::to_string(at + 1));
        return core::Call<model::Page<int>>(std::move(page));
      },
      [](int row) { return std::to_string(row); });
  list.refresh(), answerAll();
  EXPECT_EQ(*list.rows, std::vector{3});
  list.more(), answerAll();
  EXPECT_EQ(*list.rows, (std::vector{3, 7}));
  EXPECT_FALSE(list.hasMore);
  last = -1;  // a service that never ends: the reader is asked at some time
  // No page is the last now. answerAll() returns only if the list stops reading empty pages on its
  // own.
  list.refresh(), answerAll();
  list.more(), answerAll();
  EXPECT_TRUE(list.hasMore);
}

TEST_F(PagedTest, AfterAResetNothingOfTheOldListArrives) {
  int filter = 1;
  Paged<int> list([&](const model::Cursor&) { return core::Call<model::Page<int>>(model::Page<int>{{filter}, "on"}); },
                  [](int row) { return std::to_string(row); });
  list.refresh();
  answerAll();
  // Left unanswered on purpose: this page was made with filter 1 and is still on its way when the
  // list is reset.
  list.more();
  filter = 2;
  list.reset();
  list.refresh();
  answerAll();
  EXPECT_EQ(*list.rows, std::vector{2});
  EXPECT_TRUE(list.hasMore);
}

}  // namespace app
