// Typing a comment beneath a long thread beside a short one.
#include "app/ui/program/app_model.h"
#include "app/ui/social/comments_model.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace {

// Times one keystroke in the draft of a comment, with the window settled after it, beneath 500
// comments and beneath 10. The sheet is opened through the same model the app uses, on fake
// clients, and everything is loaded before the timing starts.
double type_beneath(int comments) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};

  const model::Review review{.id = fakes::id(500), .author = {"ann", "Ann Lee"}, .comments_enabled = true};
  fakes.social.reviews = {review};
  // A page as large as the thread brings all comments at once, so none are left to load.
  fakes.social.page_size = comments;
  for (int i = 0; i < comments; ++i)
    fakes.community.threads[review.id].push_back(
        {fakes::id(1000 + i), review.id, {}, 0, review.author, "It was **not** the gardener, but ||the butler||."});

  app::Conversations& conversations = root.library.peek()->get<app::Conversations>();
  conversations.open(review, 0);
  const std::shared_ptr<app::CommentsModel> thread = conversations.sheet;
  view::Probe window{app::CommentsView(thread), {540, 600}};
  for (int i = 0; i < 6; ++i) loop.run_steps(), window.settle();
  return bench::best([&] {
    // The draft grows by a letter each run, so its text differs every time.
    thread->draft = *thread->draft + "a";
    window.settle();
  });
}

}  // namespace

int main() { bench::report("a keystroke, 500 comments beside 10", type_beneath(500), type_beneath(10), 1.5); }
