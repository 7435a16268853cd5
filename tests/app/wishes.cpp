/*
 * Tests wishes, values that are shown at once while they wait to reach the service, against a
 * simple model kept beside them. The first test plays many mixed steps on two keys that share one
 * toast center, and after each step compares what is shown with the last wish in the model. It
 * then answers what is still running and compares the model with the service's truth. The other
 * two tests use fixed wishes to check what is named as unsent and in what order callers hear of
 * the ends.
 */
#include "app/wishes.h"

#include "tests/app/late.h"

namespace app {

using WishesTest = Late;

// Two values, each wish another number, a removal a negative one. Whatever is wished, held, undone, refused and read
// again.
TEST_F(WishesTest, TheLastWishIsShownAndReachesTheServiceOrItsFailureIsSaid) {
  for (int round = 0; round < 300 && !HasFailure(); ++round) {
    // The scheduler drops the delayed actions it is given, so no toast runs out by time and the
    // test itself decides when one is dismissed or acted on.
    ToastCenter toasts(nullptr, [](std::chrono::milliseconds, const Action&) {}, [] { return false; });
    Wishes wishes(toasts);
    struct Thing {
      WishKey<int> key;
      int truth = 0, said = 0;
      Wishes::Moment asked = 0;
      std::optional<int> last = 0, before_hold{};  // nothing: refused, or given up for a removal that was undone
      bool is_sent = false;
    } things[] = {{{"a"}}, {{"b"}}};
    int refusals = 0, said_so = 0;
    const bool may_fail = round % 2;
    const auto rate = [&](Thing& thing, int stars) {
      const auto send = [&, stars] {
        // is_sent stands from the sending until the answer clears it, so a second request for the
        // same thing in between fails the test.
        EXPECT_FALSE(std::exchange(thing.is_sent, true)) << "two at a time";
        return request(may_fail, [&] { return thing.truth = stars; });
      };
      return WishRequest("rate it", send, [&, stars](const core::Result<int>& done) {
        thing.is_sent = false;
        if (done) return;
        // If the value from before a held removal is refused meanwhile, an undo has nothing to go
        // back to, so the model forgets it too.
        if (thing.before_hold == stars) thing.before_hold.reset();
        if (thing.last != stars) return;
        thing.last.reset();
        refusals += stars > 0;
      });
    };
    const auto dismiss = [&] {
      said_so += toasts.current && toasts.current->message.starts_with("Couldn't rate it.");
      toasts.dismiss();
    };
    for (int step = 1; step < 30; ++step) {
      Thing& thing = things[below(2)];
      const bool is_held = toasts.current && toasts.current->message == thing.key.text;
      switch (below(8)) {
        case 0: wishes.want(thing.key, *(thing.last = step), rate(thing, step)); break;
        case 1:
          // A removal repeated while its toast stands keeps the first before_hold: wishes 3, -5,
          // -6 and then an undo lead back to 3.
          if (!is_held) thing.before_hold = thing.last;
          wishes.hold(thing.key, *(thing.last = -step), thing.key.text, rate(thing, -step));
          break;
        case 2:
          if (is_held) toasts.performAction(), thing.last = thing.before_hold;
          break;
        case 3: dismiss(); break;
        case 4: thing.said = thing.truth, thing.asked = wishes.now(); break;
        default: answerOne();
      }
      for (const Thing& each : things)
        EXPECT_TRUE(!each.last || wishes.shown(each.key, each.said, each.asked) == each.last) << "step " << step;
    }
    bool is_answered = false;
    wishes.sendAll([&] { is_answered = true; });
    EXPECT_EQ(is_answered, running.empty());
    answerAll();
    EXPECT_TRUE(is_answered);
    while (toasts.current) dismiss();
    EXPECT_TRUE(said_so || !refusals);  // equal ones are said once
    EXPECT_TRUE(running.empty());
    for (const Thing& each : things) {
      EXPECT_EQ(each.truth, each.last.value_or(each.truth));
      EXPECT_EQ(wishes.shown(each.key, each.said, each.asked), each.truth);
      EXPECT_EQ(wishes.shown(each.key, 99, wishes.now()), 99) << "a newer word of the service holds";
    }
  }
}

TEST_F(WishesTest, WhatWasNotSentIsNamedOnceAndAsItWasWishedLast) {
  ToastCenter toasts(nullptr, [](std::chrono::milliseconds, const Action&) {}, [] { return false; });
  Wishes wishes(toasts);
  const auto want = [&](const char* thing, int value, const char* what) {
    wishes.want(WishKey<int>{thing}, value, WishRequest(what, [this] { return request(false, [] { return 0; }); }));
  };
  want("a", 1, "like that"), want("a", 0, "unlike that"), want("b", 0, "unlike that"), want("c", 2, "rate it");
  wishes.sendAll([] {});
  // The wish of 1 for a gave way to 0, so "like that" is gone, and a and b share one "unlike
  // that".
  EXPECT_EQ(wishes.unsent(), (std::vector<std::string>{"rate it", "unlike that"}));
  answerAll();
  EXPECT_TRUE(wishes.unsent().empty());
}

TEST_F(WishesTest, ACallerThatTellsOfItsWishHearsOfEveryEnd) {
  ToastCenter toasts(nullptr, [](std::chrono::milliseconds, const Action&) {}, [] { return false; });
  Wishes wishes(toasts);
  std::string ends;
  for (const char note : {'a', 'b', 'c'}) {
    const auto ended = [&ends, note](const core::Result<int>& stored) { ends += note, ends += stored ? "+ " : "- "; };
    const auto send = [this] { return request(false, [] { return 0; }); };
    wishes.want(WishKey<char>{"note"}, note, WishRequest("save it", send, ended).toldByCaller());
  }
  answerAll();
  // b is overtaken by c while a is under way, so it ends unstored before a and c are stored.
  EXPECT_EQ(ends, "b- a+ c+ ");
}

}  // namespace app
