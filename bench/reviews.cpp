// Showing and hiding the spoilers of one review, among many beside among few.
#include "app/ui/book/community.h"
#include "app/ui/program/app_model.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace {

double show_spoiler(int reviews) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};

  const core::Id work = fakes::id(900);
  // One page holds all the reviews, so that the two windows differ in how many they show, and not
  // in how much is left to load.
  fakes.social.page_size = reviews;
  for (int i = 0; i < reviews; ++i)
    fakes.social.reviews.push_back({.id = fakes::id(1000 + i),
                                    .work = {work, ""},
                                    .author = {"ann", "Ann Lee"},
                                    .body = "It was **not** the gardener, but ||the butler||.",
                                    .spoiler_spans = 1});

  view::Probe window{view::Scroll(app::CommunitySection(*root.library.peek(), work)), {900, 820}};
  // Loading and laying out take several rounds, which should be over before the measuring starts.
  for (int i = 0; i < 6; ++i) loop.run_steps(), window.settle();
  // Hiding again puts the page back as it was, so each run starts from the same state.
  return bench::best([&] { window.press("Show spoilers").press("Hide spoilers"); });
}

}  // namespace

int main() { bench::report("show a spoiler, 500 reviews beside 20", show_spoiler(500), show_spoiler(20), 2); }
