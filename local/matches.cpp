// Which work of the catalog a reader's book is. Their computers learn it from the sync log.
#include "local/matches.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/base/time.h"
#include "local/catalog.h"
#include "local/sync_log.h"

namespace local {
namespace {

using core::Id;

struct Book {
  const State& state;
  core::Database& database;
  const Id &reader, &id;

  void set(const char* field, json::Value value) const {
    SyncLog(database, reader).say(id, model::OpKind::set_field, field, std::move(value), state.clock.unix_ms());
  }
  void note(bool is_linked) const {
    database.run("INSERT OR REPLACE INTO matches VALUES (?, ?)", id.text(), is_linked);
  }
};

model::Identifier identifier_of(const sample::Work& work) {
  return {{model::IdentifierScheme::uuid}, work.edition().text()};
}

std::optional<Id> cover_of(const sample::Work& work) {
  return work.traits & sample::no_picture ? std::nullopt : std::optional(work.cover());
}

void link(const Book& book, const sample::Work& work, const char* method) {
  const sample::Catalog& catalog = book.state.catalog();
  model::CanonicalMetadata record{.title = work.title,
                                  .series_ref = series_ref(catalog, work),
                                  .published = work.year,
                                  .language = "en",
                                  .identifiers = {identifier_of(work)},
                                  .subjects = {work.subject},
                                  .cover_id = cover_of(work)};
  for (const std::string& key : work.authors) {
    const sample::Author& author = author_of(catalog, key);
    record.authors.push_back({author.id(), author.name, sort_name(author)});
  }
  if (record.series_ref) record.series = {work.series, work.position};
  if (!work.description.empty()) record.description = work.description;
  book.set("catalog_link", json::to_value(model::CatalogLinkValue{work.edition(), work.id(), method, 1, record}));
  book.set("catalog_suggestion", {});
  book.note(true);
}

void suggest(const Book& book, const sample::Work& work) {
  model::CatalogSuggestion suggestion{work.edition(), work.id(), 0.8f, work.title, {}, work.year, {}, cover_of(work)};
  suggestion.authors = author_names(book.state.catalog(), work);
  book.set("catalog_suggestion", json::to_value(suggestion));
  book.note(false);
}

template <class Change>
void change(Request& request, const Change& step) {
  const Id id = request.id();
  auto database = request.state.database.lock();
  core::Transaction transaction(*database);
  if (!database->query("SELECT 1 FROM files WHERE book = ? AND reader = ?", id.text(), request.reader.text()).next())
    throw not_found("there is no such book");
  step(Book{request.state, *database, request.reader, id});
  transaction.commit();
}

model::LibraryLink put_link(Request& request) {
  const Id edition = request.body<model::LinkRequest>().edition_id;
  const auto& works = request.state.catalog().works;
  const auto work = std::ranges::find(works, edition, &sample::Work::edition);
  if (work == works.end()) throw not_found("there is no such edition");
  change(request, [&](const Book& book) { link(book, *work, "user"); });
  const std::string now = core::utc_text(request.state.clock.unix_ms() / 1000);
  return {request.id(), edition, work->id(), model::LinkMethod::user, 1, {}, now, now};
}

void take_back(Request& request, bool is_link) {
  change(request, [&](const Book& book) {
    if (!book.database.run("DELETE FROM matches WHERE book = ? AND is_linked = ?", book.id.text(), is_link))
      throw not_found(is_link ? "the book has no link" : "the book has no suggestion");
    book.set(is_link ? "catalog_link" : "catalog_suggestion", {});
  });
}

}  // namespace

void match_book(const State& state, core::Database& database, const Id& reader, const Id& id,
                const model::BookMetadata& file) {
  const Book book{state, database, reader, id};
  const sample::Catalog& catalog = state.catalog();
  for (const sample::Work& work : catalog.works)
    if (std::ranges::count(file.identifiers, identifier_of(work))) return link(book, work, "identifier");
  for (const sample::Work& work : catalog.works) {
    if (!file.authors.empty() && core::lower(file.title) == core::lower(work.title) &&
        core::lower(file.authors[0].name) == core::lower(author_of(catalog, work.authors[0]).name))
      return suggest(book, work);
  }
}

void add_matches(Routes& routes, State& state) {
  state.database.lock()->script("CREATE TABLE IF NOT EXISTS matches(book TEXT PRIMARY KEY, is_linked INTEGER)");
  routes.add("PUT /v1/books/{id}/link", put_link);
  routes.add("DELETE /v1/books/{id}/link", [](Request& request) { take_back(request, true); });
  routes.add("DELETE /v1/books/{id}/link/suggestion", [](Request& request) { take_back(request, false); });
}

}  // namespace local
