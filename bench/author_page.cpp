// An author's page until it is drawn, with a long bibliography beside a short one.
#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "bench/bench.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace {

// Returns the least processor time, in milliseconds, of leaving and reopening the page of an
// author with `works` books. The service behind it is a set of fakes, so no network or disk wait
// enters the number.
double open_page(int works) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};
  app::LibraryModel& library = *root.library.peek();

  model::BibliographyGroup group{.title = "Books"};
  for (int i = 0; i < works; ++i)
    group.entries.push_back({.work_id = fakes::id(1000 + i), .title = "Tale " + std::to_string(i), .year = "1900"});
  fakes.book_page.authors = {{.id = fakes::id(200), .name = "Ida Marsh", .bibliography = {group}}};

  view::Probe window{app::Detail{library}, {1200, 820}};
  const auto rest = [&] {
    // Loop and window take turns, as what one of them does may leave work for the other.
    for (int i = 0; i < 6; ++i) loop.run_steps(), window.settle();
  };
  const double time = bench::best([&] {
    // The path is emptied first, so that each run builds the page anew instead of finding it open.
    library.navigation.path.set({});
    rest();
    library.navigation.openAuthor("Ida Marsh", {});
    rest();
  });
  // The last run leaves the page open, so its text can still be checked. A page without works
  // would look fast.
  if (!window.text().contains("Tale 0")) throw std::logic_error("the page shows no works");
  return time;
}

}  // namespace

// Ten times the works may take at most twice the time.
int main() { bench::report("an author's page, 200 works beside 20", open_page(200), open_page(20), 2); }
