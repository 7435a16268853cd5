// Which work of the catalog a reader's book is. Their computers learn it from the sync log.
#include "local/matches.h"

#include <algorithm>

#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/sync/highlight.h"
#include "local/catalog.h"
#include "local/sync_log.h"

namespace local {
namespace {

using core::Id;

// What a write about one book needs. It holds references, so it must not outlive the call that
// made it, and the database behind it must stay locked meanwhile.
struct Book {
  const sample::Catalog& catalog;
  core::Database& database;
  const Id &reader, &id;
  std::uint64_t now_ms;

  // Goes to the sync log of this reader, which is how the field reaches their computers. An empty
  // value takes the field back.
  void set(const char* field, json::Value value) const {
    SyncLog(database, reader).say(id, model::OpKind::set_field, field, std::move(value), now_ms);
  }
  // The book is the primary key, so a link replaces the row of a suggestion and the other way
  // round: a book is linked, has a suggestion, or has no row.
  void note(bool is_linked) const {
    database.run("INSERT OR REPLACE INTO matches VALUES (?, ?)", id.text(), is_linked);
  }
};

// The one form of an edition's id, both in the record that a link carries and when match_book
// looks for it among the identifiers of a file.
model::Identifier identifier_of(const sample::Work& work) {
  return {{model::IdentifierScheme::uuid}, work.edition().text()};
}

std::optional<Id> cover_of(const sample::Work& work) {
  return work.traits & sample::no_picture ? std::nullopt : std::optional(work.cover());
}

// Nothing: an import has made it.
std::optional<model::CanonicalMetadata> record_of(const sample::Catalog& catalog, const sample::Work& work) {
  // The match goes by id, as match_book also passes works that it has built from no more than a
  // title. Such a link carries ids but no record.
  if (!std::ranges::count(catalog.works, work.id(), &sample::Work::id)) return {};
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
  return record;
}

// Settles the book: the link is set, an open suggestion is cleared, and the row in matches turns
// to linked. A row in suggestions may stay behind, but link_suggested skips linked books.
void link(const Book& book, const sample::Work& work, const char* method) {
  book.set("catalog_link", json::to_value(model::CatalogLinkValue{work.edition(), work.id(), method, 1,
                                                                  record_of(book.catalog, work)}));
  book.set("catalog_suggestion", {});
  book.note(true);
}

// Written twice: the log shows the suggestion to the reader, while the row in suggestions keeps
// its work, by which link_suggested finds the book later.
void suggest(const Book& book, const sample::Work& work) {
  model::CatalogSuggestion suggestion{work.edition(), work.id(), 0.8f, work.title, {}, work.year, {}, cover_of(work)};
  suggestion.authors = author_names(book.catalog, work);
  book.set("catalog_suggestion", json::to_value(suggestion));
  book.note(false);
  book.database.run("INSERT OR REPLACE INTO suggestions VALUES (?, ?)", book.id.text(), work.id().text());
}

// Runs a step on the book that the request names, with the database locked and in one transaction.
// If the step throws, commit is not reached. A book of another reader is answered like one that
// does not exist.
template <class Change>
void change(Request& request, const Change& step) {
  const Id id = request.id();
  auto database = request.state.database.lock();
  core::Transaction transaction(*database);
  if (!database->query("SELECT 1 FROM files WHERE book = ? AND reader = ?", id.text(), request.reader.text()).next())
    throw not_found("there is no such book");
  step(Book{request.state.catalog(), *database, request.reader, id, request.state.clock.unix_ms()});
  transaction.commit();
}

// The request names an edition, from which the work follows. Only editions of the catalog are
// found here, not works that imports have made.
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
  // The delete is also the test: is_linked must fit, so taking back a suggestion from a linked
  // book deletes nothing and is answered with not found. With the row gone, link_suggested passes
  // the book over, even if suggestions still has it.
  change(request, [&](const Book& book) {
    if (!book.database.run("DELETE FROM matches WHERE book = ? AND is_linked = ?", book.id.text(), is_link))
      throw not_found(is_link ? "the book has no link" : "the book has no suggestion");
    book.set(is_link ? "catalog_link" : "catalog_suggestion", {});
  });
}

// "Cafés & Bars" is also written "Cafes and Bars". The sign is no word, and has gone already.
std::string compared(std::string_view words) {
  std::string plain = core::folded(words);
  // The search goes on at the space just put in, as that may begin the next match: "a and and b"
  // becomes "a and b", then "a b". A word at the very start or end stays, since it lacks a space
  // on one side.
  for (const std::string_view word : {" and ", " und ", " et "})
    for (std::size_t at = 0; (at = plain.find(word, at)) != std::string::npos;) plain.replace(at, word.size(), " ");
  return plain;
}

}  // namespace

// The line break keeps the end of the title apart from the start of the author.
std::string match_key(std::string_view title, std::string_view author) {
  return compared(core::sync::normalise_title(title)) + '\n' + core::sync::normalise_author(core::folded(author));
}

std::string subtitle_of(std::string_view title) {
  // What follows " (" is cut off first, so "Emma: A Novel (Classics, #2)" is judged by "Emma: A
  // Novel". Without a bracket the whole title is taken.
  return compared(core::sync::normalise_addition(title.substr(0, title.find(" ("))));
}

bool is_one_title(std::string_view title, std::string_view other) {
  const std::string own = subtitle_of(title), theirs = subtitle_of(other);
  return own.empty() || theirs.empty() || own == theirs;
}

// The pattern only narrows down the rows; match_key and is_one_title then decide on each of them.
std::vector<std::string> new_works(core::Database& database, std::string_view title, std::string_view author) {
  const std::string key = match_key(title, author);
  constexpr std::size_t longest = 200;  // a pattern has its limit, a title has none
  const std::string_view name = core::cut_bytes(core::trim(title.substr(0, title.find_first_of("(:"))), longest);
  std::string like;  // the key's rows and few others, by the letters that have no accents and are in no "and"
  // Other characters become "%", which also stands for nothing or for several bytes: "Bleak House"
  // gives "B%%%k%H%%%%". So a "_" of the title cannot act as a wildcard either. The "%" that the
  // query appends lets a subtitle follow.
  for (const char character : name)
    like += std::string_view("bfhjkmpqvwxBFHJKMPQVWX").contains(character) ? character : '%';
  std::vector<std::string> titles;
  for (core::Statement made = database.query("SELECT title, author FROM new_works WHERE title LIKE ? || '%'", like);
       made.next();) {
    if (match_key(made.text(0), made.text(1)) != key || !is_one_title(made.text(0), title)) continue;
    // The very same title ends the search, and what was gathered before it is dropped.
    if (made.text(0) == title) return {std::string(title)};
    titles.emplace_back(made.text(0));
  }
  // Stable, so that within both groups the order of the rows remains.
  std::ranges::stable_partition(titles, [own = subtitle_of(title)](const auto& of) { return subtitle_of(of) == own; });
  return titles;
}

std::optional<std::string> new_work_of_isbn(core::Database& database, std::string_view isbn) {
  core::Statement made = database.query("SELECT title FROM new_isbns WHERE isbn = ?", isbn);
  return made.next() ? std::optional<std::string>(made.text(0)) : std::nullopt;
}

// Tries the surest sign first: the id of an edition in the file, then a candidate on which the
// reader has a post, and last a suggestion. The first that fits ends it.
void match_book(const sample::Catalog& catalog, core::Database& database, const Id& reader, const Id& id,
                const model::BookMetadata& file, std::uint64_t now_ms) {
  const Book book{catalog, database, reader, id, now_ms};
  for (const sample::Work& work : catalog.works)
    if (std::ranges::count(file.identifiers, identifier_of(work))) return link(book, work, "identifier");
  std::vector<sample::Work> alike, in_catalog;
  // Only the title of an imported work is known here, so a Work with nothing else stands for it.
  for (const model::Identifier& identifier : file.identifiers)
    if (identifier.scheme.kind == model::IdentifierScheme::isbn)
      if (auto title = new_work_of_isbn(database, identifier.value)) alike.push_back({.title = *std::move(title)});
  // Without an author there is no key to compare, so only the ISBNs can still lead to a link, and
  // nothing is suggested.
  if (!file.authors.empty()) {
    const std::string& author = file.authors[0].name;
    const std::string key = match_key(file.title, author);
    for (const sample::Work& work : catalog.works)
      if (match_key(work.title, author_of(catalog, work.authors[0]).name) == key &&
          is_one_title(work.title, file.title))
        in_catalog.push_back(work);
    // The order counts, since the first candidate with a post wins: by ISBN, then from the
    // catalog, then imports by title.
    std::ranges::copy(in_catalog, std::back_inserter(alike));
    for (std::string& title : new_works(database, file.title, author)) alike.push_back({.title = std::move(title)});
  }
  for (const sample::Work& work : alike)
    if (database.query("SELECT 1 FROM posts WHERE work = ? AND reader = ?", work.id().text(), reader.text()).next())
      return link(book, work, "agent");
  // Only a work of the catalog has the cover, year and authors that a suggestion shows. If just
  // imports are alike, the book stays without a match.
  if (!in_catalog.empty()) suggest(book, in_catalog.front());
}

void link_suggested(const sample::Catalog& catalog, core::Database& database, const Id& reader, const Id& id,
                    std::uint64_t now_ms) {
  const auto work = std::ranges::find(catalog.works, id, &sample::Work::id);
  // Suggestions are made of catalog works alone, so for another id no book can be waiting.
  if (work == catalog.works.end()) return;
  // The ids are gathered before the first link, because link writes to matches, which this query
  // is still reading.
  std::vector<Id> books;
  for (core::Statement row = database.query("SELECT book FROM suggestions JOIN matches USING (book) JOIN files USING"
                                            " (book) WHERE work = ? AND reader = ? AND NOT is_linked",
                                            id.text(), reader.text());
       row.next();)
    books.push_back(Id::parse(row.text(0)));
  for (const Id& book : books) link({catalog, database, reader, book, now_ms}, *work, "agent");
}

void add_matches(Routes& routes, State& state) {
  // note and suggest insert by position, so the order of these columns must stay as it is.
  state.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS matches(book TEXT PRIMARY KEY, is_linked INTEGER);"
      "CREATE TABLE IF NOT EXISTS suggestions(book TEXT PRIMARY KEY, work TEXT)");
  routes.add("PUT /v1/books/{id}/link", put_link);
  routes.add("DELETE /v1/books/{id}/link", [](Request& request) { take_back(request, true); });
  routes.add("DELETE /v1/books/{id}/link/suggestion", [](Request& request) { take_back(request, false); });
}

}  // namespace local
