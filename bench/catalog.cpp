// A book's page with its series block, in a large library beside a small one.
#include "bench/bench.h"
#include "core/features/catalog/book_page.h"
#include "core/features/catalog/series.h"
#include "core/sync/op.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

using core::Id;

// Five books to an author and to a series; every other one is matched.
double open_page(int books) {
  const support::Folder folder;
  const support::ManualClock clock;
  service::Accounts accounts(clock);
  accounts.open(folder.path, Id::random());
  service::Account& account = *accounts.current();

  model::CatalogSeries series{.id = Id::random(), .name = "The Saga of Town0a"};
  std::vector<model::SyncOp> ops;
  for (int i = 0; i < books; ++i) {
    // Books 0 to 4 fall into group 0a, 5 to 9 into 1a. Group 0a gives the very name of the series
    // above, so the book opened below belongs to it.
    const std::string group = std::to_string(i / 5) + "a";
    const model::BookMetadata about{.title = "Book " + std::to_string(i),
                                    .authors = {{"Ann Writer" + group}},
                                    .series = {{"The Saga of Town" + group, i % 5 + 1}}};
    const Id work = Id::random();
    json::Value::Object fields{{"metadata", json::to_value(about)}};
    // Even numbers get a link, book 0 among them, so the page that is timed is that of a linked
    // book.
    if (i % 2 == 0) fields["catalog_link"] = json::to_value(model::CatalogLinkValue{Id::random(), work, "user"});
    // The series lists works 0 to 4 under the ids made here. Books 0, 2 and 4 carry the same ids
    // in their links, while 1 and 3 share only title and author with theirs.
    if (i < 5)
      series.works.push_back({.id = work, .title = about.title, .position = i + 1, .authors = {about.authors[0].name}});
    model::SyncOp& op = ops.emplace_back(core::sync::create("book", Id::random().text(), std::move(fields)));
    op.op_id = Id::random();
    op.hlc = model::Hlc{1'600'000'000'000u + i, 0, "service"}.text();
  }
  account.cache->apply_remote(ops, "c");
  // Stored under the account and the series id, so that the timed call finds the page in the cache
  // and needs no service.
  account.cache->put_page(account.id->text(), cache::PageKind::catalog_series, series.id.text(), json::encode(series));

  const Id book = Id::parse(ops[0].entity_id);
  return bench::best([&] {
    bench::keep(features::book_page(account, book, false));
    bench::keep(model::series_block(features::cached_series_page(account, series.id).value(), {}, book).value());
  });
}

}  // namespace

int main() { bench::report("a book's page, 50,000 books beside 500", open_page(50'000), open_page(500), 2); }
