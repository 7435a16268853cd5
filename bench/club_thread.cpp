// Typing a long post beside checking it, and a thread of many posts beside one of few.
#include "app/ui/clubs/thread_views.h"
#include "app/ui/program/app_model.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace {

// Times scrolling and the arrival of a post in a club's thread, long beside short, and a keystroke
// in a long post beside the bare check of its text. The model talks to fake clients, and a probe
// window draws its view. Nothing moves by itself: after each change the loop has to run and the
// window settle before the result shows.
struct Thread {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};
  const model::ClubPage club = fakes.clubs.add("Night Owls", model::Role::member);
  const std::shared_ptr<app::ClubThreadModel> page =
      std::make_shared<app::ClubThreadModel>(*root.library.peek(), club.club.id, club.threads[0].id, "");
  view::Probe window{app::ClubThreadView{page}, {900, 820}};

  explicit Thread(int posts) {
    for (int i = 0; i < posts; ++i) add();
    // Resting comes before each look at hasMore, so that one page has landed before the next is
    // asked for, until all posts are in the list.
    for (rest(); page->list.hasMore; rest()) page->list.more();
  }
  void add() {
    fakes.clubs.posts.push_back({.id = fakes.library.new_id(),
                                 .thread_id = club.threads[0].id,
                                 .author = {"ann", "Ann Lee"},
                                 .body = "It was **not** the gardener, but ||the butler||."});
  }
  void rest() {
    // Several rounds, because a loop step can change what the window shows, and settling can in
    // turn give the loop new work.
    for (int i = 0; i < 3; ++i) loop.run_steps(), window.settle();
  }
  double scroll() {
    return bench::best([&] {
      // Three steps one way and three back end where they began, so each run covers the same
      // stretch.
      for (const double step : {-120, -120, -120, 120, 120, 120}) window.scroll("club-posts", step);
    });
  }
  double new_post() {
    return bench::best([&] {
      add();
      // The post is so far known to the fake service alone; this event tells the open thread of
      // it.
      fakes.live.send(model::ClubUpdated{club.club.id, model::ClubChange::post, club.threads[0].id});
      rest();
    });
  }
};

}  // namespace

int main() {
  const auto measure = [](int posts, double (Thread::*what)()) { return (Thread(posts).*what)(); };
  bench::report("scroll a thread, 500 posts beside 20", measure(500, &Thread::scroll), measure(20, &Thread::scroll), 2);
  bench::report("a new post, 500 beside 20", measure(500, &Thread::new_post), measure(20, &Thread::new_post), 2);

  Thread thread(20);
  std::string text;
  while (text.size() < 3950) text += "It was **not** the gardener, says @ann. ";
  int keys = 0;
  // The last letter moves on with each call (b, c, up to z, then a), so no text equals the one
  // before it.
  const auto next = [&] { return text + char('a' + ++keys % 26); };
  const double check = bench::best([&] { bench::keep(model::check_club_post(next(), {}, 600)); });
  bench::report("a key in a post of 4,000 characters", bench::best([&] { thread.page->composer.body = next(); }), check,
                2);
}
