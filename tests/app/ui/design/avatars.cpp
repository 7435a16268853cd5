/*
 * Checks how avatar sizes are rounded up to buckets, how initials are picked and when AvatarStore
 * asks for a picture again. The store gets a fetcher that records each address and returns
 * whatever `answer` holds, with a fake clock and decoder. Answers arrive when the loop runs, so
 * each step of the test loads, runs the loop and then counts the fetches.
 */
#include "app/ui/design/avatars.h"

#include <gtest/gtest.h>

#include <limits>

#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace app {

using namespace std::chrono_literals;

TEST(Avatars, OnePictureServesAllSizesOfABucket) {
  const std::pair<double, std::uint32_t> cases[] = {
      {0.5, 64},  {64, 64},   {64.2, 128}, {128, 128},
      {129, 256}, {257, 512}, {5000, 512}, {std::numeric_limits<double>::infinity(), 512}};
  for (const auto& [pixels, bucket] : cases) EXPECT_EQ(avatarBucket(pixels), bucket) << pixels;
}

TEST(Avatars, InitialsAreOfTheFirstTwoWords) {
  EXPECT_EQ(initialsOf("Ann", "x"), "A");
  EXPECT_EQ(initialsOf(" étienne  de la Boétie", "x"), "ÉD");
  EXPECT_EQ(initialsOf("  ", "ann_reads"), "A");
  EXPECT_EQ(initialsOf("", ""), "");
}

TEST(Avatars, AFailureIsLeftAloneForAMinuteAndAPictureIsKept) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  std::vector<std::string> fetched;
  core::Result<std::string> answer = std::unexpected(core::CoreError{.message = "offline"});
  AvatarStore store(
      [](const std::string& handle, std::uint32_t pixels) { return handle + '/' + std::to_string(pixels); },
      [&](std::string address) {
        fetched.push_back(std::move(address));
        // `answer` is captured by reference, so each assignment below changes what later fetches
        // give.
        return core::Call<std::string>(answer);
      },
      computer.surroundings());
  const auto load = [&](double pixels) { store.load("ann", pixels), loop.run_steps(); };

  store.load("ann", 40);
  store.load("ann", 60);  // while the first is on its way
  loop.run_steps();
  computer.wait(59s);
  load(40);
  EXPECT_EQ(fetched, std::vector<std::string>{"ann/64"});

  answer = "no picture";
  // Now the fetch succeeds but the decoding fails. That counts as a failure too, so the two loads
  // below make one fetch.
  computer.decoder.broken = {"no picture"};
  computer.wait(1s);
  load(40);
  load(40);
  EXPECT_EQ(fetched.size(), 2);

  answer = "picture";
  computer.wait(60s);
  Probe page{View(AvatarView{"Ann", "ann", 40}).environment(avatars, &store)};
  loop.run_steps();
  load(40);
  EXPECT_EQ(fetched.size(), 3);
  EXPECT_TRUE(store.picture("ann", 64).peek());
  // 65 pixels belong to the bucket of 128, which was not loaded.
  EXPECT_FALSE(store.picture("ann", 65).peek());
}

}  // namespace app
