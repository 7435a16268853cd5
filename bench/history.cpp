// A reading history: the preview of a large file, and new rows that land in the open sheet.
#include "app/ui/program/app_model.h"
#include "app/ui/social/import.h"
#include "bench/bench.h"
#include "core/model/csv.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace {

// Times the preview of a large CSV file beside merely splitting it into rows, and the arrival of
// 200 imported rows in an open sheet that shows 5,000, beside one that shows 200. The second part
// runs the real model and view on fake clients: rows are put into the fake service, and an event
// then makes the sheet take them in.
void preview() {
  std::string review, file = "Title,Author,ISBN13,My Rating,Date Read,Bookshelves,Exclusive Shelf,My Review\n";
  while (review.size() < 4'100) review += "Très bien, and “never” dull; I read on until the lamp went out.<br/>";
  // Reviews of a little over 4,100 bytes in 5,000 rows make up the 20 MiB.
  for (int i = 0; i < 5'000; ++i)
    file += model::csv_line({"Book " + std::to_string(i), "Ann Lee", "=\"9790000000018\"", "4", "2024/03/05",
                             "favourites, sea", "read", review});
  const double splitting = bench::best([&] {
    model::CsvReader reader(file);
    for (model::CsvRow row; reader.next(row);) bench::keep(row);
  });
  bench::report("preview 5,000 rows of 20 MiB", bench::best([&] { bench::keep(model::preview_import(file, {})); }),
                splitting, 10);
}

double land_rows(int shown) {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  app::AppModel root{fakes.clients(), computer.surroundings()};
  app::ImportModel& import = root.library.peek()->get<app::ImportModel>();
  view::Probe window{app::WithImportSheet(import, app::ImportModel::Window::library, view::Spacer()), {900, 820}};
  fakes.community.imports = {{.id = fakes::id(1), .state = model::ImportState::paused}};
  import.open();

  int next = 100;
  const auto land = [&](int rows) {
    // Only the new rows are left in the fake, so what the sheet showed before has to be kept by
    // the model.
    fakes.community.import_rows.clear();
    while (rows-- > 0)
      fakes.community.import_rows.push_back(
          {.id = fakes::id(++next), .title = "A Book", .authors = {"Ann Lee"}, .outcome = model::ImportOutcome::added});
    fakes.live.send(model::ImportUpdated{fakes::id(1)});
    loop.run_steps(), window.settle();
  };
  land(shown);
  const double time = bench::best([&] { land(200); });
  // next started at 100 and rises by one for each row, so the difference is the number of rows
  // landed so far. A lost or doubled row ends the program.
  if (std::ssize(import.listing().rows) != next - 100) std::abort();
  return time;
}

}  // namespace

int main() {
  preview();
  bench::report("200 new rows, 5,000 shown beside 200", land_rows(5'000), land_rows(200), 3);
}
