/*
 * Builds what is shown about an author, in two layers. author_page uses the library and the
 * catalog records kept with it; author_profile starts from that page, finds the author in the
 * catalog, collects the works and matches them with the reader's copies. Profiles are stored by
 * name, so cached_author_profile has to compare ids.
 */
#include "core/features/catalog/author.h"

#include <algorithm>
#include <set>

#include "core/api_client/catalog.h"
#include "core/base/ascii.h"
#include "core/features/catalog/work.h"
#include "core/features/library/library.h"
#include "core/features/social/work_shelf.h"
#include "core/features/stored_pages.h"
#include "core/model/library/texts.h"

namespace features {
namespace {

using core::Id, core::Stop;
using model::BookSummary;

std::vector<BookSummary> books_by(const service::Account& account, const std::string& name) {
  return browse(account, {model::BrowseScope::author, name}, "", {model::SortKey::published});
}

// The titles tell namesakes apart.
std::optional<model::AuthorDetail> find_author(const ServiceCall& service, const model::AuthorPage& page,
                                               const std::optional<Id>& id, const Stop& stop) {
  if (!id) {
    // The first twenty titles are enough to tell namesakes apart and keep the request small.
    constexpr std::size_t most_titles = 20;
    model::AuthorResolveRequest who{page.name};
    for (const BookSummary& book : page.library)
      if (who.titles.size() < most_titles) who.titles.push_back(book.metadata.title);
    return service.ask(Errors::plain, api_client::resolve_author(who), stop).value.author;
  }
  // An id that is given but empty is refused here without a request, unlike no id at all, which
  // leads to the search by name above.
  if (!*id) throw core::Failure(core::ErrorCategory::not_found, "That author isn't in the catalog.");
  try {
    return service.ask(Errors::plain, api_client::catalog_author(*id), stop).value;
  } catch (const api_client::ApiError& error) {
    // Only "no such author" becomes an empty result; other errors must not pass for it.
    if (error.status == 404) return {};
    throw;
  }
}

std::vector<model::AuthorWork> works_of(const ServiceCall& service, const Id& author, const Stop& stop) {
  constexpr std::size_t enough = 200, most_requests = 10;
  std::vector<model::AuthorWork> works;
  std::set<std::string> cursors;  // one that comes again leads in a circle
  model::Cursor cursor;
  do {
    auto page = service.ask(Errors::plain, api_client::author_works(author, cursor), stop).value;
    // A work may come again on a later page; the first one stays.
    for (model::AuthorWork& work : page.items)
      if (!std::ranges::count(works, work.id, &model::AuthorWork::id)) works.push_back(std::move(work));
    // The cursor is inserted before the set is counted, so after the tenth request the size is 10
    // and the loop ends. The limit on works is checked between pages: 199 works and a page of 50
    // give 249.
    cursor = std::move(page.next_cursor);
  } while (cursor && works.size() < enough && cursors.insert(*cursor).second && cursors.size() < most_requests);
  return works;
}

StoredPage stored_profile(service::Account& account, const std::string& name) {
  return {account, cache::PageKind::author_profile, name_key(name)};
}

}  // namespace

model::AuthorPage author_page(const service::Account& account, const std::string& name) {
  model::AuthorPage page{name, books_by(account, name)};
  for (const BookSummary& book : page.library) {
    const auto record = book.work_id ? catalog_record(account, book.id) : std::nullopt;
    if (!record) continue;
    // The first library book whose record names this author settles the id. Books without a work
    // are passed over, and with no match the page has no id.
    for (const model::CanonicalAuthor& author : record->authors) {
      if (!model::is_same_title(author.name, name)) continue;
      page.author_id = author.id;
      return page;
    }
  }
  return page;
}

std::optional<model::AuthorProfile> author_profile(const Context& context, const std::string& name,
                                                   const std::optional<Id>& id, const Stop& stop) {
  const auto account = context.core.session.account(stop);
  const ServiceCall service = context.service_for(*account);
  return stored_profile(*account, name).load([&]() -> std::optional<model::AuthorProfile> {
    model::AuthorPage page = author_page(*account, name);
    // The caller's id goes before the one found through the library.
    const auto author = find_author(service, page, id ? id : page.author_id, stop);
    if (!author) return {};
    std::vector<model::AuthorWork> works = works_of(service, author->id, stop);
    put_where_they_stand(*account, works);
    // The catalog may spell the name otherwise, say "Ann Writer" for "A. Writer". Books under its
    // spelling are then added, without those already there.
    if (!core::is_same_ascii(author->name, name)) {
      for (BookSummary& book : books_by(*account, author->name))
        if (!std::ranges::count(page.library, book.id, &BookSummary::id)) page.library.push_back(std::move(book));
    }
    // The works are dressed up as book summaries so that owned_copies can compare them with
    // library books. Both spellings of the name go in, so that a copy under either can match.
    std::vector<BookSummary> known;
    for (const model::AuthorWork& work : works) {
      BookSummary& one = known.emplace_back();
      one.id = work.id;
      one.metadata = {.title = work.title, .authors = {{author->name}, {name}}, .series = work.series};
      // The catalog's own series reference replaces the plain series text.
      if (work.series_ref) one.metadata.series = {work.series_ref->name, work.series_ref->position};
      for (const std::string& coauthor : work.coauthors) one.metadata.authors.push_back({coauthor});
    }
    return model::author_profile(*author, works, owned_copies(*account, page.library, known));
  });
}

std::optional<model::AuthorProfile> cached_author_profile(service::Account& account, const std::string& name,
                                                          const std::optional<Id>& id) {
  auto profile = stored_profile(account, name).read<model::AuthorProfile>();
  // A namesake's profile may be stored under the same name: with another id asked for, it counts
  // as nothing. Without an id, whatever is stored will do.
  return profile && id && profile->id != id ? std::nullopt : std::move(profile);
}

}  // namespace features
