// A page of lore with very many entries, all unfolded, beside one with few: from its answer until it is laid out.
#include "app/ui/lore/views.h"
#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

static double open_and_unfold(std::size_t entries) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};
  app::LibraryModel& library = *root.library.peek();
  view::Probe window{app::Detail{library}, {900, 820}};

  auto& sections = fakes.lore.page_answer.sections;
  sections.resize(1);
  sections[0].more.resize(entries - sections[0].entries.size(), sections[0].more[0]);
  for (model::LoreEntryView& entry : sections[0].more) entry.id = fakes.library.new_id();

  double best = 1e9;
  for (int run = 0; run < 5; ++run) {
    library.navigation.goTo({});
    loop.run_steps(), window.settle();
    app::openLore(library, fakes::lore_demo::series());
    window.settle();  // the fake makes its answer here, as the core would on a worker
    const double start = bench::work();
    loop.run_steps(), window.settle();
    window.press("lore-show-more");
    best = std::min(best, bench::work() - start);
  }
  return best;
}

int main() { bench::report("a page of lore, 2,000 entries beside 20", open_and_unfold(2000), open_and_unfold(20), 3); }
