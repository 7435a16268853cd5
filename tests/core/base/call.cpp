/*
 * Tests how calls run on worker threads and bring their answers back to the loop of the test. A
 * model runs a call through its job; the body works elsewhere, and the answer arrives when the
 * loop takes a later step. Most tests therefore alternate between starting or cancelling, letting
 * the workers finish and running the loop's steps. The last test mixes all of this at random.
 */
#include "core/base/call.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "app/job.h"
#include "core/base/gate.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"

namespace core {
namespace {

using namespace std::chrono_literals;

// Counts its answers; the address sanitizer finds one that comes after it has gone.
struct Model {
  std::vector<Result<int>> answers;
  app::Job job;

  void run(Call<int> call) {
    // Capturing the model is sound because the job is its member: once both are gone, the job
    // delivers nothing more.
    job.run(std::move(call), [this](Result<int> answer) { answers.push_back(std::move(answer)); });
  }
};

struct Calls : testing::Test {
  support::TestLoop loop;
  SystemClock clock;
  Workers workers;
  Model model;

  // Bodies use the clock and other members, so the workers have to be done before any member goes.
  ~Calls() override { workers.finish(); }

  // Sleeps for an hour unless stopped, so a test that uses it ends in time only if the stop gets
  // through.
  Call<int> wait_forever() {
    return {workers, [=, this](const Stop& stop) {
              clock.sleep(1h, stop);
              return 0;
            }};
  }
};

TEST_F(Calls, AnswersComeInALaterStepAlsoWhenTheyAreReady) {
  model.run(Result<int>(1));
  EXPECT_TRUE(model.answers.empty());
  loop.run_steps();
  EXPECT_EQ(model.answers, std::vector{Result<int>(1)});
  EXPECT_EQ(loop.result(Call<int>(workers, [](const Stop&) { return 2; })), 2);
}

TEST_F(Calls, WhatTheBodyThrowsIsTheError) {
  // Throws a copy of the given object with its own type, so each kind of exception takes its own
  // way to an error.
  const auto error = [&](const auto& thrown) {
    return loop.result(Call<void>(workers, [=](const Stop&) { throw thrown; })).error();
  };
  EXPECT_EQ(error(Failure(ErrorCategory::conflict, "taken")), (CoreError{ErrorCategory::conflict, "taken"}));
  EXPECT_EQ(error(Cancelled()), CoreError::cancelled());
  EXPECT_EQ(error(std::runtime_error("broken")), (CoreError{ErrorCategory::internal, "broken"}));

  // With several invalid fields the error's message names each field, while what() has just the
  // sentences.
  const Failure refused(CoreError::invalid({{"name", "It's empty."}, {"day", "That isn't a date."}}));
  EXPECT_EQ(error(refused).message, "name: It's empty.; day: That isn't a date.");
  EXPECT_STREQ(refused.what(), "It's empty. That isn't a date.");
}

// The first result is ready before the cancel but hasn't been delivered, so it's replaced by the
// cancellation. The job stays usable: the call run afterwards gets its answer.
TEST_F(Calls, CancellingWinsOverAResultThatIsNotDelivered) {
  model.run(Result<int>(1));
  model.job.cancel();
  model.run(Result<int>(2));
  loop.run_steps();
  EXPECT_EQ(model.answers, (std::vector<Result<int>>{std::unexpected(CoreError::cancelled()), 2}));
}

TEST_F(Calls, WhatIsDoneInOrderIsDoneThoughItsModelGoesAndTheProgramEnds) {
  // These workers take one edit after the other. The first waits for leave to go on, so that the
  // second is still behind it when the model goes.
  Workers edits(Workers::Order::as_asked);
  Guarded<bool> may_go_on(false);
  std::string note;
  auto model = std::make_unique<Model>();
  model->run({edits, [&](const Stop& stop) {
                auto lock = may_go_on.lock();
                lock.wait(stop, [&] { return *lock; });
                return 0;
              }});
  model->run({edits, [&](const Stop&) {
                note = "typed last";
                return 0;
              }});
  model.reset();
  *may_go_on.lock() = true;
  // Has to come before the note is read: it waits for the edits, which use this test's variables
  // from another thread.
  edits.finish();
  EXPECT_EQ(note, "typed last");
}

TEST_F(Calls, ACallOfACancelledCallerNeverBegins) {
  const auto caller = std::make_shared<Caller>(loop);
  // Stopped before the call starts, so the body must not run at all, yet the caller still hears
  // that it was cancelled.
  caller->stop.request_stop();
  bool has_begun = false, is_answered = false;
  Call<void>(workers, [=, begun = &has_begun](const Stop&) { *begun = true; }).start(caller, [&](Result<void> answer) {
    is_answered = !answer && answer.error().is_cancelled();
  });
  loop.run_steps();
  // Gives a body that was wrongly queued the time to run, or the check of has_begun could pass too
  // early.
  workers.finish();
  EXPECT_TRUE(is_answered);
  EXPECT_FALSE(has_begun);
}

TEST_F(Calls, ACancelledWriteKeepsItsGateThoughItsCallerIsAnsweredAtOnce) {
  struct {
    Gate gate;
    Guarded<bool> may_end{false}, has_begun{false};
    std::string file;
  } device;
  model.run({workers, [device = &device](const Stop& stop) {
               // The pass is held until the body returns, which keeps the second write out for as
               // long.
               const auto pass = device->gate.enter(stop);
               *device->has_begun.lock() = true;
               auto lock = device->may_end.lock();
               lock.wait({}, [&] { return *lock; });  // as a write does, deaf to the stop
               device->file += "first";
               return 1;
             }});
  // Cancelling any earlier could keep the body from beginning, and then no one would hold the
  // gate.
  loop.until([&] { return *device.has_begun.lock(); });
  model.job.cancel();
  loop.run_steps();
  // The answer is here although the body still waits for may_end.
  ASSERT_EQ(model.answers.size(), 1u);
  EXPECT_TRUE(model.answers[0].error().is_cancelled());

  model.run({workers, [device = &device](const Stop& stop) {
               const auto pass = device->gate.enter(stop);
               device->file += " second";
               return 2;
             }});
  *device.may_end.lock() = true;
  loop.until([&] { return model.answers.size() == 2; });
  // The second write had to wait at the gate; had the cancel opened it, " second" could have come
  // first.
  EXPECT_EQ(device.file, "first second");
}

TEST_F(Calls, AModelThatGoesHearsNothingMoreAlsoNotOfWhatItCancelled) {
  int heard = 0;
  {
    app::Job job;
    const auto hear = [&](const Result<int>&) { ++heard; };
    job.run(wait_forever(), hear);
    job.cancel();
    job.run(Call<int>(Result<int>(1)), hear);
    // Makes a progress function and calls it at once, so the job goes with a cancelled call, a
    // ready answer and a report all undelivered.
    job.report<int>([&](int) { ++heard; })(1);
  }
  loop.run_steps();
  workers.finish();
  // Once more after the workers are done, for anything they posted while ending.
  loop.run_steps();
  EXPECT_EQ(heard, 0);
}

TEST_F(Calls, ProgressComesInOrderBeforeTheEndAndNotAfterACancel) {
  std::vector<int> seen;
  const auto import = [&](int last) {
    const auto progress = model.job.report<int>([&](int done) { seen.push_back(done); });
    model.run({workers, [=](const Stop&) {
                 for (int i = 1; i <= last; ++i) progress(i);
                 return last;
               }});
  };
  import(3);
  loop.until([&] { return !model.answers.empty(); });
  EXPECT_EQ(seen, (std::vector{1, 2, 3}));

  import(1000);
  // No step of the loop lies between the start and the cancel, so none of the 1000 reports can
  // have been delivered, and the three from before remain the only ones.
  model.job.cancel();
  workers.finish();
  loop.run_steps();
  EXPECT_EQ(seen.size(), 3u);
  EXPECT_TRUE(model.answers.at(1).error().is_cancelled());
}

// Calls of all kinds, cancelled at any moment, by models that go at any moment or in their own answer, until the
// program ends in the midst of them.
TEST_F(Calls, EveryCallIsAnsweredOnceWhateverHappensAround) {
  std::mt19937 random(support::seed());
  const auto chance = [&](int one_in) { return random() % one_in == 0; };

  struct Page {
    // "running" counts calls without an answer, "generation" the cancels so far.
    int running = 0, generation = 0;
    app::Job job;
  };
  struct {
    Gate gate;
    int inside = 0;
    Guarded<int> changes;
  } shared;
  std::vector<std::unique_ptr<Page>> pages(20);
  bool is_over = false;

  const auto make_call = [&]() -> Call<int> {
    const auto time = std::chrono::milliseconds(random() % 4);
    switch (random() % 6) {
      case 0: return Result<int>(1);
      case 1: return {workers, [](const Stop&) -> int { throw Failure(ErrorCategory::not_found, "gone"); }};
      case 2:
        return {workers, [=, this](const Stop& stop) {
                  clock.sleep(time, stop);
                  return 1;
                }};
      case 3:
        return {workers, [=, this, shared = &shared](const Stop& stop) {
                  const auto pass = shared->gate.enter(stop);
                  // The gate admits one at a time, so the count must go from 0 to 1 for each body.
                  EXPECT_EQ(++shared->inside, 1);
                  // Counts down even if the sleep throws, and before the pass is given back, as it
                  // was made after it.
                  const struct Leave {
                    int& inside;
                    ~Leave() { --inside; }
                  } leave{shared->inside};
                  clock.sleep(time, stop);
                  return 1;
                }};
      case 4:
        return {workers, [shared = &shared](const Stop& stop) {
                  auto lock = shared->changes.lock();
                  // The goal is set once, under the lock: at 5 changes it waits for 8, or for the
                  // stop.
                  lock.wait(stop, [&, until = *lock + 3] { return *lock >= until; });
                  return 1;
                }};
      default:
        return {workers, [=, this, shared = &shared](const Stop& stop) {
                  ++*shared->changes.lock();
                  // The inner call runs on the same workers, and the outer one waits for it with
                  // its own stop.
                  return workers.start([=, this](const Stop& inner) { return clock.sleep(time, inner), 1; }).wait(stop);
                }};
    }
  };

  for (int i = 0; i < 600; ++i) {
    // Refers to a place in a vector that keeps its size, so the answer can still use it in a later
    // step.
    std::unique_ptr<Page>& place = pages[random() % pages.size()];
    if (!place || chance(10)) place = std::make_unique<Page>();
    Page* page = place.get();
    const bool goes = chance(10);
    ++page->running;
    // Keeps the generation at the start: if it was 2 and the page is at 3 when the answer comes,
    // there was a cancel in between and the answer must say so. Without a cancel it must not,
    // except at the end of the program.
    page->job.run(make_call(), [&, page, goes, generation = page->generation](const Result<int>& answer) {
      --page->running;
      EXPECT_TRUE(is_over || (!answer && answer.error().is_cancelled()) == (generation != page->generation));
      // Destroys the page and its job while the job is delivering, so nothing of the page may be
      // touched after this.
      if (goes) place.reset();
    });
    if (chance(2)) {
      Page* cancelled = pages[random() % pages.size()].get();
      if (cancelled) ++cancelled->generation, cancelled->job.cancel();
    }
    if (chance(3)) loop.run_steps();
  }
  is_over = true;
  workers.finish();
  loop.run_steps();
  // Zero means one answer for each call: a missing one would leave more, a second one less. Pages
  // that went earlier took their calls with them.
  for (const auto& page : pages) EXPECT_EQ(page ? page->running : 0, 0);
}

}  // namespace
}  // namespace core
