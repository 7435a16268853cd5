/*
 * Tests the list of people opened last, which lives in people-recent.json in the data folder. The
 * tests compare what add(), remove() and list() return with the file itself, also when that file
 * is damaged or several threads change the list at once.
 */
#include "core/service/recent_people.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "core/base/files.h"
#include "tests/support/folder.h"

namespace service {
namespace {

using People = RecentPeople::People;

struct Recent : testing::Test {
  support::Folder folder;
  const std::filesystem::path file = folder / "people-recent.json";
  RecentPeople people{folder.path};
};

TEST_F(Recent, TheTenOpenedLastStayNewestFirst) {
  EXPECT_EQ(people.list(), People());
  people.clear();
  // Eleven go in, so h1 drops out and h2 becomes the oldest.
  for (int i = 1; i <= 11; ++i) people.add({"h" + std::to_string(i), "Name"});
  EXPECT_EQ(people.list().size(), 10u);
  EXPECT_EQ(people.list().back().handle, "h2");

  people.add({"h5", "New name"});
  // Handles are compared with their case: H5 goes in front as another person, and h5 moves to
  // second place.
  const People after = people.add({"H5", "Somebody else"});
  EXPECT_EQ(after.size(), 10u);
  EXPECT_EQ(after[1], (model::ProfileSummary{"h5", "New name"}));
  EXPECT_EQ(std::ranges::count(after, "h5", &model::ProfileSummary::handle), 1);
  // A new object on the same folder sees the same list, so it was saved.
  EXPECT_EQ(RecentPeople(folder.path).list(), after);

  EXPECT_EQ(people.remove("nobody"), after);
  for (const auto& person : after) people.remove(person.handle);
  people.add({"ann", "Ann"});
  EXPECT_EQ(core::read_file(file, 1000), R"([{"handle":"ann","display_name":"Ann"}])");
  people.clear();
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(Recent, ADamagedFileIsSetAsideByTheNextChange) {
  const std::string damaged = R"([{"handle":"ann","display_name":"Ann"},{"handle":"bo"}])";
  std::ofstream(file) << damaged;
  // The second entry has no display_name. That spoils the whole list, but reading alone leaves the
  // file as it is.
  EXPECT_EQ(people.list(), People());
  EXPECT_EQ(core::read_file(file, 1000), damaged);
  EXPECT_EQ(people.add({"cy", "Cy"}), (People{{"cy", "Cy"}}));
  EXPECT_EQ(core::read_file(folder / "people-recent.json.damaged", 1000), damaged);
}

TEST_F(Recent, ChangesMadeTogetherAllCount) {
  std::vector<std::jthread> threads;
  for (int i = 0; i < 10; ++i) threads.emplace_back([this, i] { people.add({"h" + std::to_string(i), "Name"}); });
  // Destroying a jthread joins it, so all ten have finished here.
  threads.clear();
  EXPECT_EQ(people.list().size(), 10u);
}

}  // namespace
}  // namespace service
