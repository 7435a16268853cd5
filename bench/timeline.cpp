// The timeline with many posts beside the same with few, and what a burst of new ones costs.
#include "app/ui/program/app_model.h"
#include "app/ui/timeline/views.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/input.h"
#include "view/probe.h"
#include "view/tree.h"

namespace {

using namespace std::chrono_literals;

// The number decides everything, so post(0) can be made again later to name the one already shown.
// Each is a day older than the one before, and the five kinds take turns: 0, 5 and 10 are reviews.
model::FeedItem post(int n) {
  const model::FeedItemKind kinds[] = {
      model::ReviewedItem{.review_id = fakes::id(20'000 + n), .excerpt = "It was not the gardener.", .half_stars = 8},
      model::RatedItem{7}, model::ShelvedItem{model::Shelf::reading, 40}, model::ShelvedItem{model::Shelf::read},
      model::QuotedItem{.quote_id = fakes::id(20'000 + n), .text = "Call me early.", .attribution = "Ann Lee"}};
  return {.id = fakes::id(5000 + n),
          .actor = {"ann", "Ann Lee"},
          .work = model::WorkRef{fakes::id(10'000 + n), "Book " + std::to_string(n)},
          .created_at = core::utc_text(1'700'000'000 - n * 86'400ull),
          .kind = kinds[n % std::size(kinds)],
          .engagement = model::Engagement{.likes = 3}};
}

struct Shown {
  explicit Shown(int posts) {
    // All posts come with the first load, so that scrolling doesn't ask for more.
    fakes.social.page_size = posts;
    for (int n = 0; n < posts; ++n) fakes.social.feed_items.push_back(post(n));
    timeline.load();
    for (int i = 0; i < 6; ++i) rest();
  }
  void rest() { loop.run_steps(), window.settle(); }

  double like() {
    // Settles twice: once for what the click itself changes, and once more after the service's
    // answer has been handled. A toggle undoes the one before, so likes and unlikes alternate
    // between runs.
    return bench::best([&] { timeline.toggleLike(post(0).id), window.settle(), rest(); });
  }
  double scroll() {
    constexpr int steps = 20;
    return bench::best([&] {
             // Settles after each step, as a window does between two turns of the wheel; the
             // division gives the time of one step.
             for (int i = 0; i < steps; ++i) window.tree().input().wheel({450, 400}, 0, 60), window.settle();
           }) /
           steps;
  }

  // The order counts: each of these is built from some above it, and is destroyed before them.
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};
  app::TimelineModel& timeline = root.library.peek()->get<app::TimelineModel>();
  view::Probe window{app::TimelineView{timeline}, {900, 820}};
};

}  // namespace

int main() {
  const double like = Shown(1000).like(), scroll = Shown(1000).scroll();
  const double likeAmongFew = Shown(20).like(), scrollAmongFew = Shown(50).scroll();
  bench::report("a like, 1,000 posts beside 20", like, likeAmongFew, 6);  // which looks through all
  bench::report("    with its answer, in all", like, 16);
  bench::report("a scroll step, 1,000 cards beside 50", scroll, scrollAmongFew, 1.5);

  Shown shown(20);
  // Leaves out what loading the first 20 has asked for.
  const int before = shown.fakes.library.asked("feed");
  // Numbers from 100 on give ids that aren't shown yet. The post is in the feed before it is
  // announced, so a request sent at once would find it.
  for (int n = 100; n < 200; ++n) {
    shown.fakes.social.feed_items.insert(shown.fakes.social.feed_items.begin(), post(n));
    shown.fakes.live.send(model::TimelineNew{post(n).id, "ann"});
    shown.computer.wait(5ms);
  }
  // The burst lasts half a second; this leaves time for requests that were put off.
  shown.computer.wait(5s);
  std::printf("%-40s %10d requests  (wanted: 1)\n", "100 new posts, 5 ms apart",
              shown.fakes.library.asked("feed") - before);
}
