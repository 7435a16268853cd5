/*
 * Puts together the page of a catalog series from the service's record and the library's copies of
 * its works. series_page loads the record through stored_series, cached_series_page reads it from
 * the same place, and both finish in merged. series_copies has the cache narrow the library down
 * by loose clues, then checks the candidates by whole title keys before owned_copies pairs them
 * with works.
 */
#include "core/features/catalog/series.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "core/api_client/catalog.h"
#include "core/features/catalog/work.h"
#include "core/features/social/work_shelf.h"
#include "core/features/stored_pages.h"
#include "core/model/library/texts.h"

namespace features {
namespace {

using core::Id;
using model::title_key;

// What every name with this key holds in its lower-case form: the longest word. A sigma at its end can be either.
std::string sure_piece(const std::string& key) {
  // On a tie the first word stays: "the left hand" gives "left".
  std::string_view longest;
  for (const auto word : std::views::split(key, ' '))
    if (word.size() > longest.size()) longest = {word.begin(), word.end()};
  // Both forms of sigma take two bytes in UTF-8, hence the 2.
  if (longest.ends_with("ς") || longest.ends_with("σ")) longest.remove_suffix(2);
  return std::string(longest);
}

StoredPage stored_series(service::Account& account, const Id& id) {
  return {account, cache::PageKind::catalog_series, id.text()};
}

model::SeriesPage merged(const service::Account& account, model::CatalogSeries series) {
  put_where_they_stand(account, series.works);
  return model::merge_series(series, series_copies(account, series));
}

}  // namespace

std::vector<model::OwnedCopy> series_copies(const service::Account& account, const model::CatalogSeries& series) {
  cache::BookClues clues;
  std::set<std::string> authors;
  for (const model::SeriesWork& work : series.works) {
    clues.works.push_back(work.id);
    for (const std::string& author : work.authors) authors.insert(title_key(author));
  }
  // An author whose key is empty would give an empty clue, and would match any book that has such
  // an author too.
  authors.erase("");
  for (const std::string& key : authors) clues.in_author.push_back(sure_piece(key));
  if (const std::string key = title_key(series.name); !key.empty()) clues.in_series = sure_piece(key);

  std::vector<model::BookSummary> books = account.cache->books_with(clues);
  // The clues are pieces of names and let in too much. A matched book stays if its work is in the
  // series; an unmatched one needs an author in common or the same series name.
  std::erase_if(books, [&](const model::BookSummary& book) {
    if (book.work_id) return !std::ranges::count(clues.works, book.work_id);
    const model::BookMetadata& about = book.metadata;
    return std::ranges::none_of(
               about.authors, [&](const model::Author& author) { return authors.contains(title_key(author.name)); }) &&
           !(about.series && model::is_same_title(about.series->name, series.name));
  });
  // The works are dressed as book summaries, the form in which owned_copies compares them with
  // books.
  std::vector<model::BookSummary> works;
  for (const model::SeriesWork& work : series.works) {
    model::BookSummary& known = works.emplace_back();
    known.id = work.id;
    known.metadata = {.title = work.title, .series = model::Series{series.name, work.position}};
    for (const std::string& author : work.authors) known.metadata.authors.push_back({author});
  }
  return owned_copies(account, books, works);
}

model::SeriesPage series_page(const Context& context, const Id& id, const core::Stop& stop) {
  if (!id) throw core::Failure(core::ErrorCategory::not_found, "That series isn't in the catalog.");
  const auto account = context.core.session.account(stop);
  return merged(*account, stored_series(*account, id).load([&] {
    return context.service_for(*account).ask(Errors::social, api_client::catalog_series(id), stop).value;
  }));
}

// Asks no service. A failure while the library's side is added gives no page, just as when nothing
// is stored.
std::optional<model::SeriesPage> cached_series_page(service::Account& account, const Id& id) {
  const auto series = stored_series(account, id).read<model::CatalogSeries>();
  if (!series) return {};
  try {
    return merged(account, *series);
  } catch (const core::Failure&) { return {}; }
}

}  // namespace features
