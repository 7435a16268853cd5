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
        case 1: wanted = newest, list.refresh(); break;
        case 2:
        case 3: list.more(); break;
        default: answerOne();
      }
      EXPECT_EQ(std::set(list.rows->begin(), list.rows->end()).size(), list.rows->size());
      EXPECT_EQ(list.isRefreshing || list.isLoadingMore, !running.empty());
    }
    answerAll();
    EXPECT_TRUE(wanted == 0 || *list.error || list.rows->front() >= wanted) << "old rows, and no word of it";
    may_fail = false;
    const std::size_t shown = list.rows->size();
    truth.erase(truth.begin() + 1);
    list.refresh();
    answerAll();
    EXPECT_GE(list.rows->size(), std::min(shown, truth.size()));
    EXPECT_FALSE(list.error);
    for (int i = 0; i < 20; ++i) list.more(), answerAll();
    EXPECT_EQ(*list.rows, truth);
    EXPECT_FALSE(list.hasMore);
  }
}

TEST_F(PagedTest, AfterAResetNothingOfTheOldListArrives) {
  int filter = 1;
  Paged<int> list([&](const model::Cursor&) { return core::Call<model::Page<int>>(model::Page<int>{{filter}, "on"}); },
                  [](int row) { return std::to_string(row); });
  list.refresh();
  answerAll();
  list.more();
  filter = 2;
  list.reset();
  list.refresh();
  answerAll();
  EXPECT_EQ(*list.rows, std::vector{2});
  EXPECT_TRUE(list.hasMore);
}

}  // namespace app
