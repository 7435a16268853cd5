/*
 * Drives a ToastCenter through removals, undo, failures and news, first alone and then through a
 * ToastHost on a page. Time is simulated: the centre hands its timers to the fixture, and wait()
 * runs those that fall due. Requests to the client are answered only when the test loop runs, so
 * tests call run_steps() before they look at the outcome of a commit or an undo. Each removal
 * writes its callbacks into a list under its id, which shows how it ended and in what order.
 */
#include "app/ui/design/toasts.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "app/ui/design/toast_view.h"
#include "tests/fakes/undo_client.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"
#include "view/input.h"
#include "view/probe.h"
#include "view/touch.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct Toasts : testing::Test {
  support::TestLoop loop;
  fakes::FakeLibrary library;
  fakes::FakeUndoClient client{library};
  bool assistive = false;

  // Moves only inside wait(), so a test that never waits sees no timer fire.
  std::chrono::milliseconds now{0};
  // Sorted by due time; timers due at the same moment keep the order in which they were set.
  std::multimap<std::chrono::milliseconds, Action> timers;
  ToastCenter center{&client,
                     [this](std::chrono::milliseconds time, Action f) { timers.emplace(now + time, std::move(f)); },
                     [this] { return assistive; }};

  // Runs the timers up to and including the end of the span, each at its own due time, and lets
  // the loop work after each one. A timer set by an action on the way also runs if it falls within
  // the span.
  void wait(std::chrono::milliseconds time) {
    for (const auto end = now + time;; loop.run_steps()) {
      const auto next = timers.begin();
      if (next == timers.end() || next->first > end) {
        now = end;
        return;
      }
      // Noted before the clock moves, since the timer that follows may replace the toast. One that
      // is due at this very moment adds nothing, as no time has passed for the reader to see it.
      if (next->first > now) seen.insert(shown());
      now = next->first;
      // The timer leaves the map before its action runs, because the action may set new timers.
      timers.extract(next).mapped()();
    }
  }
  std::set<std::string> seen;  // whenever time passes or the reader acts
  std::string shown() { return center.current.get() ? center.current->message : ""; }

  std::map<std::uint64_t, std::vector<std::string>> ends;  // of each removal
  // Adds a book to the library, deletes it through the client and shows the toast for it. The
  // result is the toast's id, under which the callbacks note the end.
  std::uint64_t remove() {
    library.books.push_back(fakes::three_books()[0]);
    library.books.back().id = library.new_id();
    const auto toast = loop.result(client.deleteBooksUndoable({library.books.back().id}, assistive));
    const std::uint64_t id = toast->id;
    // Creates the empty list at once, so that a removal that never ends is found later as an empty
    // entry.
    ends[id];
    center.show(*toast, {.restore = [this, id](const model::UndoAction&) { ends[id].push_back("restored"); },
                         .failed = [this, id](const model::OptimisticFailure&) { ends[id].push_back("failed"); },
                         .committed = [this, id] { ends[id].push_back("committed"); }});
    return id;
  }
};
using Ends = std::vector<std::string>;

}  // namespace

TEST_F(Toasts, ARemovalIsFinalWhenItsTimeIsOver) {
  const auto id = remove();
  EXPECT_EQ(shown(), "Deleted “The Salt Road”");
  // An offer to undo lasts 6 s: at 5999 ms it is open, and one more millisecond commits it.
  wait(5999ms);
  EXPECT_EQ(ends[id], Ends{});
  wait(1ms);
  EXPECT_EQ(ends[id], Ends{"committed"});
  EXPECT_EQ(shown(), "");
}

TEST_F(Toasts, UndoPutsBackAndNeverCommits) {
  const auto id = remove();
  center.performAction();
  wait(1min);
  EXPECT_EQ(ends[id], Ends{"restored"});
  EXPECT_EQ(library.asked("commitUndo"), 0);

  remove();
  // Now the undo request itself fails, and the toast has to say why.
  library.errors["undo"].cause = core::Cause::disk_full;
  center.performAction();
  loop.run_steps();
  EXPECT_EQ(shown(), "Couldn't undo. This computer's disk is full. Make some room on it and try again.");
}

TEST_F(Toasts, ARemovalThatIsRefusedComesBackAndSaysWhy) {
  // The commit is refused only after the toast was closed, so the book must come back before the
  // failure is told.
  client.commit_failure = model::OptimisticFailure{"That book couldn't be deleted.", true};
  const auto id = remove();
  center.dismiss();
  loop.run_steps();
  EXPECT_EQ(ends[id], (Ends{"restored", "failed"}));
  EXPECT_EQ(shown(), "That book couldn't be deleted.");
  EXPECT_EQ(center.current->actionTitle, "");  // trying again is up to the reader
}

TEST_F(Toasts, FailuresAndNewsWaitForTheirTurnBehindAnOfferToUndo) {
  const auto first = remove();
  center.failure({"One"});
  center.info("Imported 2 books", "import");
  center.failure({"Two", true}, [] {});
  center.info("Imported 3 books", "import");  // in place of the one that waits
  wait(3s);
  // A new removal goes ahead of the waiting toasts and commits the one before it.
  const auto second = remove();  // ends the first
  loop.run_steps();
  EXPECT_EQ(ends[first], Ends{"committed"});
  EXPECT_EQ(shown(), "Deleted “The Salt Road”");
  wait(5999ms);
  EXPECT_EQ(ends[second], Ends{});
  wait(1ms);
  EXPECT_EQ(shown(), "One");
  wait(6s);
  // The later news took over the place of the earlier one, so it comes before "Two", which was
  // reported in between.
  EXPECT_EQ(shown(), "Imported 3 books");
  center.dismiss();
  EXPECT_EQ(shown(), "Two");
  EXPECT_EQ(center.current->actionTitle, "Retry");
}

TEST_F(Toasts, AToastOfTheSameIdIsChangedInPlace) {
  int closed = 0;
  center.info("Importing…", "import", "", {}, [&] { ++closed; });
  wait(9s);
  // The change restarts the 10 s: it comes at 9 s, so the toast stays at 18 s and ends at 19 s. It
  // also swaps the closing action, which leaves 10 in the counter and not 1 or 11.
  center.info("Imported 3 books", "import", "", {}, [&] { closed += 10; });
  EXPECT_EQ(closed, 0);
  wait(9s);
  EXPECT_EQ(shown(), "Imported 3 books");
  wait(1s);
  EXPECT_EQ(closed, 10);
}

TEST_F(Toasts, AScreenReaderGetsMoreTime) {
  assistive = true;
  remove();
  // Without a screen reader the offer would have ended after 6 s. A failure gets 12 s in place of
  // 6 s.
  wait(14s);
  EXPECT_NE(shown(), "");
  center.dismiss();
  center.failure({"Failed"});
  EXPECT_EQ(center.current->duration, 12s);
}

TEST_F(Toasts, WithoutUndoNothingIsAsked) {
  // With no client and with timers that are dropped, only the calls below can close the toast, and
  // none of them may report a commit.
  ToastCenter plain(nullptr, [](std::chrono::milliseconds, const Action&) {}, [] { return false; });
  plain.show({.id = 1, .message = "Deleted"}, {.committed = [] { FAIL(); }});
  plain.performAction();
  plain.commitAll();
  EXPECT_FALSE(plain.current.get());
}

TEST_F(Toasts, EqualFailuresAreToldOnceAndTriedAgainTogether) {
  int tried = 0;
  center.failure({"Other"});
  // Five equal failures share one toast but keep their five actions, and a single press runs them
  // all.
  for (int i = 0; i < 5; ++i) center.failure({"Couldn't follow", true}, [&] { ++tried; });
  center.dismiss();
  EXPECT_EQ(shown(), "Couldn't follow");
  center.performAction();
  EXPECT_EQ(tried, 5);
  EXPECT_EQ(shown(), "");
}

// Whatever happens in whatever order: each removal ends once, and each failure is seen.
TEST_F(Toasts, NothingIsLostOverRandomEvents) {
  std::mt19937 random(support::seed());
  std::set<std::string> failures;
  for (int i = 0; i < 2000; ++i) {
    switch (random() % 12) {
      case 0:
      case 1: remove(); break;
      case 2: seen.insert(shown()), center.performAction(); break;
      case 3: seen.insert(shown()), center.dismiss(); break;
      case 4:
      // The round's number makes each text unique, so none is merged with another and each must be
      // seen by itself.
      case 5: center.failure({*failures.insert("Failure " + std::to_string(i)).first, i % 2 == 0}, [] {}); break;
      case 6: center.info("News", "news-" + std::to_string(random() % 3)); break;
      case 7: center.commitAll(); break;
      case 8: library.hold("commitUndo"); break;  // answers come late
      case 9: library.release("commitUndo"); break;
      case 10:
        client.commit_failure.reset();
        if (random() % 2) client.commit_failure = model::OptimisticFailure{"Refused"};
        break;
      default: wait(std::chrono::milliseconds(random() % 9000));
    }
    // About a third of the rounds leave the loop alone, so answers pile up and meet later events.
    if (random() % 3) loop.run_steps();
  }
  // Held answers are released first, since the loop below waits until every removal has an end.
  // The waiting toasts then get simulated seconds to be shown, and wait() notes their texts.
  library.release("commitUndo");
  center.commitAll();
  loop.until([&] { return std::ranges::none_of(ends, [](const auto& end) { return end.second.empty(); }); });
  for (int times = 0; times < 10'000 && center.current.get(); ++times) wait(1s);

  for (const auto& [id, end] : ends)
    EXPECT_TRUE(end == Ends{"restored"} || end == Ends{"committed"} || end == (Ends{"restored", "failed"}))
        << id << ": " << testing::PrintToString(end);
  for (const std::string& failure : failures) EXPECT_TRUE(seen.contains(failure)) << failure;
}

// --- On the page

TEST_F(Toasts, ItComesFromAboveUnlessToldAndIsEasyToClose) {
  center.info("Added", "one");
  Probe page(View(ToastHost{center}).fill());
  EXPECT_EQ(ToastHost{center}.edge, Top);
  const Rect close = page.place("Dismiss");
  EXPECT_EQ(close.w, 28);
  EXPECT_EQ(close.h, 28);

  std::string words;
  for (int i = 0; i < 200; ++i) words += "a ";
  center.info(words, "one");
  page.settle();
  const Rect text = page.place(words);
  // However long the text is, it must end clear of the closing button, whose very corner still
  // takes the click below.
  EXPECT_GE(page.place("Dismiss").x - (text.x + text.w), 12 + 8 + 12);
  page.click(Point{page.place("Dismiss").x + 1, page.place("Dismiss").y + 1});
  EXPECT_FALSE(center.current.get());
}

TEST_F(Toasts, UndoTakesBackWhatTheReaderDidBeforeWhatADeviceHasChanged) {
  int others = 0;
  // This toast comes from outside the centre and shares the host with the centre's own, which must
  // be first to take Ctrl+Z.
  const QvlToastView moved{.message = "Moved “Emma” to Read", .actionTitle = "Undo", .action = [&] { ++others; }};
  Probe page(View(ToastHost{center, Bottom, moved}));
  const auto own = remove();
  page.settle();
  page.key("Ctrl+Z");
  loop.run_steps();
  EXPECT_EQ(ends[own], Ends{"restored"});
  EXPECT_EQ(others, 0);
  page.settle();
  page.key("Ctrl+Z");
  EXPECT_EQ(others, 1);
}

TEST_F(Toasts, TheToastIsUsedByMouseAndKeys) {
  struct Page {
    ToastCenter& center;
    State<std::string> name{};
    View body() const { return Field(name.bind(), {.hint = "Name"}).fill().overlay(ToastHost{center, Bottom}, Bottom); }
  };
  Probe page(Page{center});
  const auto first = remove();
  page.settle();
  EXPECT_TRUE(page.has("Deleted “The Salt Road”")) << page.dump();
  page.type("Name", "Ada").key("Ctrl+Z");  // belongs to what is typed
  EXPECT_EQ(ends[first], Ends{});
  page.press("Dismiss");
  loop.run_steps();
  EXPECT_EQ(ends[first], Ends{"committed"});

  const auto second = remove();
  page.settle();
  // With no field focused the key reaches the toast.
  page.tree().input().focus(nullptr);
  page.key("Ctrl+Z");
  loop.run_steps();
  EXPECT_EQ(ends[second], Ends{"restored"});

  center.failure({"Not sent"});
  page.settle();
  page.act("toast", "Dismiss");
  EXPECT_FALSE(center.current.get()) << page.dump();
}

TEST_F(Toasts, ItWaitsForWhoHasTheMouseOrTheKeysOnIt) {
  Probe page(View(VStack({Button("Read", [] {}), ToastHost{center, Bottom}})));
  const auto id = remove();
  page.settle();
  const auto later = [&] { return wait(1min), page.settle(), shown(); };
  page.hover("toast");
  EXPECT_NE(later(), "");
  // Two steps bring the focus to Undo, and the mouse then leaves, so the focus alone must hold the
  // toast.
  page.key("Tab").key("Tab").hover("Read");
  EXPECT_TRUE(page.find("Undo").focused) << page.dump();
  EXPECT_NE(later(), "");
  page.key("Shift+Tab");
  // Once mouse and focus are gone, the full 6 s are counted anew.
  wait(5999ms);
  EXPECT_EQ(ends[id], Ends{});
  wait(1ms);
  EXPECT_EQ(ends[id], Ends{"committed"});

  remove();
  page.settle();
  page.hover("toast").press("Dismiss");
  // The new toast must not be held for good by a mouse that came to rest on the old one.
  const auto next = remove();  // while the other fades away under the mouse
  page.settle();
  page.hover("Read");
  wait(6s);
  EXPECT_EQ(ends[next], Ends{"committed"});
}

TEST_F(Toasts, AFingerThrowsItAside) {
  Probe page(View(ToastHost{center, Bottom}).fill());
  page.with(touchMode, true);
  center.info("Added", "one"), page.settle();
  // Leaves a mouse resting on the toast from before the touch, which must not get in the way of
  // the swipes.
  page.with(touchMode, false).hover("toast").with(touchMode, true);
  EXPECT_TRUE(center.current.get());
  page.swipe("toast", 50);
  EXPECT_TRUE(center.current.get());
  page.swipe("toast", -90);
  EXPECT_FALSE(center.current.get());

  center.info("Added", "two"), page.settle();
  // A swipe too short to throw the toast away must still let go of it, or its time would never run
  // out.
  page.swipe("toast", 50);
  wait(10s);
  EXPECT_FALSE(center.current.get()) << "no finger is on it any more";
}
