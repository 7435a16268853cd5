/*
 * Drives CoverStore through a fake client and a decoder that finishes only on demand, so that
 * fetches, decodes and leaving views can overlap in a chosen order. A test calls want(), which
 * returns the action that ends the view, then runs the loop to deliver fetch answers and finishes
 * the waiting decodes. The results are read from the store's slots, and from the decoder's record
 * of which file each picture came from and which pictures are still alive.
 */
#include "app/ui/design/covers.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "tests/fakes/cover_client.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"
#include "view/probe.h"

using namespace app;
using interface::CoverSize;

namespace {

// Decodes when the test says so. Each picture is a new object, `dpi` times as large as what was asked for.
class SlowDecoder final : public Decoder {
 public:
  struct Work {
    std::string path;
    Size most;
    Answer answer;
    bool cancelled = false;
  };
  std::vector<std::shared_ptr<Work>> waiting;
  std::map<const Bitmap*, std::pair<std::string, double>> made;  // from which file, how high
  // Weak, so that counting the living pictures does not keep them alive.
  std::vector<std::weak_ptr<const Bitmap>> pictures;
  std::size_t asked = 0;
  double bytes_per_picture = 0;  // 0: as large as asked

  std::function<void()> file(const std::string& path, Size most, double, Answer answer) override {
    ++asked;
    waiting.push_back(std::make_shared<Work>(path, most, std::move(answer)));
    // The action shares ownership of the work, so it may be called even after finish() has removed
    // the work from the list.
    return [work = waiting.back()] { work->cancelled = true; };
  }
  std::function<void()> bytes(std::string, Size, Answer) override { return {}; }

  void finish(std::size_t i) {
    const auto work = waiting[i];
    // Removed before the answer is called, because the answer may ask for another decode and so
    // change `waiting`. The local pointer keeps the work alive.
    waiting.erase(waiting.begin() + long(i));
    if (work->cancelled) return;
    const auto held = std::make_shared<char>();
    // Shares ownership with `held` but points to it as a Bitmap. The address serves only as an
    // identity and must not be dereferenced.
    const Picture picture(held, reinterpret_cast<const Bitmap*>(held.get()));
    made[picture.get()] = {work->path, work->most.h};
    pictures.push_back(picture);
    // At four bytes a pixel, a row of bytes_per_picture / 4 pixels takes just the wanted number of
    // bytes.
    const Size size = bytes_per_picture ? Size{bytes_per_picture / 4, 1} : work->most;
    work->answer({picture, size, 0x112233});
  }
  void finishAll() {
    while (!waiting.empty()) finish(waiting.size() - 1);
  }
  std::size_t alive() const {
    return std::size_t(std::ranges::count_if(pictures, [](const auto& picture) { return !picture.expired(); }));
  }
};

struct Covers : testing::Test {
  support::TestLoop loop;
  fakes::FakeLibrary library;
  fakes::FakeCoverClient client{library};
  SlowDecoder decoder;
  // Declared last and so destroyed first, while the client and the decoder it was given still
  // exist.
  CoverStore store{client, decoder};
  const core::Id book = fakes::id(1);

  const Bitmap* shown(const core::Id& id, CoverSize size = CoverSize::thumbnail) {
    // A raw pointer, null when there is no picture. It owns nothing, so a look does not change
    // what alive() counts.
    return store.slot(id, size).picture.peek().get();
  }
};

// Views come and go, files are replaced while others are on their way, decodes end in any order.
TEST_F(Covers, AtRestEachVisibleCoverShowsItsNewestFileLargeEnoughWithinTheBudget) {
  std::mt19937 random(support::seed());
  // `n` must not be 0, which is why the callers check for empty lists first.
  const auto below = [&](std::size_t n) { return std::size_t(random() % n); };
  struct Seen {
    core::Id book;
    double pixels;
    Action leave;
  };
  decoder.bytes_per_picture = double(CoverStore::budget / 3);
  for (int round = 0; round < 50; ++round) {
    client.files.clear();
    for (int i = 1; i < 4; ++i)  // the first book has none
      client.at_service[{fakes::id(i), CoverSize::thumbnail}] = std::to_string(round);
    std::vector<Seen> seen;
    for (int step = 0; step < 60; ++step) {
      const core::Id id = fakes::id(int(below(4)));
      switch (below(6)) {
        case 0:
        case 1: {
          const double pixels = double(100 * (1 + below(5)));
          seen.push_back({id, pixels, store.want(id, CoverSize::thumbnail, pixels)});
          break;
        }
        case 2:
          if (seen.empty()) break;
          // Moves a random view to the end, so that views leave in any order and pop_back()
          // removes the right one.
          std::swap(seen[below(seen.size())], seen.back());
          seen.back().leave();
          seen.pop_back();
          break;
        case 3:  // another cover, which the core has fetched and will tell
          // The name is unique, such as 7/12 for step 12 of round 7, so the check below can tell
          // the newest file from a replaced one.
          client.at_service[{id, CoverSize::thumbnail}] = std::to_string(round) + '/' + std::to_string(step);
          static_cast<void>(client.fetchCover(id, CoverSize::thumbnail));
          break;
        case 4: loop.run_steps(); break;
        default:
          if (!decoder.waiting.empty()) decoder.finish(below(decoder.waiting.size()));
      }
    }
    // The first run delivers fetch answers, which may start decodes; the second delivers what is
    // left after these have ended.
    loop.run_steps();
    decoder.finishAll();
    loop.run_steps();
    std::set<core::Id> visible;
    for (const Seen& view : seen) {
      const auto file = client.files.find({view.book, CoverSize::thumbnail});
      if (file == client.files.end()) {
        // Books 1 to 3 have a cover at the service from the start of the round, so only book 0 may
        // be without a file.
        EXPECT_EQ(view.book, fakes::id(0));
        continue;
      }
      visible.insert(view.book);
      ASSERT_TRUE(shown(view.book));
      EXPECT_EQ(decoder.made[shown(view.book)].first, file->second);
      EXPECT_GE(decoder.made[shown(view.book)].second, view.pixels);
    }
    // Three pictures fill the budget, and those in sight may come on top of it.
    EXPECT_LE(decoder.alive(), 3 + visible.size());
    for (const Seen& view : seen) view.leave();
  }
}

TEST_F(Covers, PicturesThatNobodySeesGoOldestFirstWhenTheyPassTheBudget) {
  decoder.bytes_per_picture = double(CoverStore::budget / 10);
  for (int i = 0; i < 30; ++i) {
    client.files[{fakes::id(i), CoverSize::thumbnail}] = std::to_string(i);
    const Action leave = store.want(fakes::id(i), CoverSize::thumbnail, 300);
    decoder.finishAll();
    // The action of book 3 is destroyed without being called, which does not end its view.
    if (i != 3) leave();  // one stays in sight
  }
  // Ten unseen pictures fill the budget, books 20 to 29, and book 3 is the eleventh.
  EXPECT_EQ(decoder.alive(), 11u);
  EXPECT_TRUE(shown(fakes::id(3)));
  EXPECT_FALSE(shown(fakes::id(19)));
  EXPECT_TRUE(shown(fakes::id(20)));
  // The tint outlives the dropped picture.
  EXPECT_TRUE(store.slot(fakes::id(19), CoverSize::thumbnail).tint.peek());
  store.dropUnseen();
  EXPECT_EQ(decoder.alive(), 1u);
}

TEST_F(Covers, AMissingFileIsFetchedOnceForAllViewsAndAgainAfterAFailure) {
  client.at_service[{book, CoverSize::thumbnail}] = "cover";
  library.errors["fetchCover"] = {};
  const Action first = store.want(book, CoverSize::thumbnail, 100),
               second = store.want(book, CoverSize::thumbnail, 200);
  loop.run_steps();
  EXPECT_EQ(library.asked("fetchCover"), 1);
  first();
  second();
  library.errors.clear();
  const Action third = store.want(book, CoverSize::thumbnail, 100);
  loop.run_steps();
  decoder.finishAll();
  EXPECT_TRUE(shown(book));
  // The failed fetch gave the decoder nothing to do, so the one decode belongs to the third view.
  EXPECT_EQ(decoder.asked, 1u);
  third();
}

TEST_F(Covers, AFetchThatEndsLateDoesNotBringTheOldCoverBack) {
  client.at_service[{book, CoverSize::thumbnail}] = "old";
  const Action first = store.want(book, CoverSize::thumbnail, 100);  // its answer waits in the loop
  client.files[{book, CoverSize::thumbnail}] = "new";
  const Action second = store.want(book, CoverSize::thumbnail, 100);
  decoder.finishAll();
  loop.run_steps();
  // Finishes any decode that the late answer may have started, so that an old cover would show up
  // in the check below.
  decoder.finishAll();
  EXPECT_EQ(decoder.made[shown(book)].first, "new");
  first();
  second();
}

TEST_F(Covers, AViewTradesItsPlaceholderForThePicture) {
  client.files[{book, CoverSize::thumbnail}] = "cover";
  Probe page(BookCover{.book = book, .title = "The Salt Road", .author = "Ann Lee", .width = 120});
  page.with(covers, &store).with(pixelsPerPoint, 2);
  ASSERT_FALSE(decoder.waiting.empty());
  // 120 points at 2 pixels each are 240 pixels across; a cover half as high again needs 360.
  EXPECT_GE(decoder.waiting.back()->most.h, 360);
  EXPECT_TRUE(page.has("The Salt Road, by Ann Lee"));
  decoder.finishAll();
  page.settle();
  EXPECT_TRUE(shown(book));
  EXPECT_TRUE(page.has("The Salt Road, by Ann Lee"));
}

}  // namespace
