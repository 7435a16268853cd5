/*
 * Answers requests for works, authors, series, pictures, buy links and search from the rows of the
 * sample world. The route handlers find a row, and work or author turns it into the answered
 * record; series, works_of_author and search build their lists from what work returns. On the way
 * enrichment decides whether a row is complete or pending, and a pending record lacks its details.
 * Shelves, ratings and counts of readers come through ask_community, which locks the database, so
 * work and author must run outside that lock.
 */
#include "local/catalog.h"

#include <algorithm>
#include <ranges>

#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/library/texts.h"
#include "core/model/live_event.h"
#include "local/sample/pictures.h"
#include "local/social/social.h"

namespace local {
namespace {

using core::Id;
using model::EnrichmentState;

constexpr std::uint64_t gathering_ms = 3'000;
const std::vector<model::Attribution> attributions{{"sample", "the sample world"}};

// Refuses with not-found if no row gives this id. The result refers into rows, so it lasts only as
// long as they do. The covers route passes another id_of to search by the cover's id.
template <class Row>
const Row& find(const std::vector<Row>& rows, const Id& id, Id (Row::*id_of)() const = &Row::id) {
  const auto found = std::ranges::find(rows, id, id_of);
  if (found == rows.end()) throw not_found("the catalog has no such entry");
  return *found;
}

bool is_by(const sample::Work& work, const sample::Author& author) {
  return std::ranges::count(work.authors, author.key);
}

std::vector<std::string> names(const std::vector<model::CatalogAuthor>& authors, const Id& without = {}) {
  std::vector<std::string> all;
  for (const model::CatalogAuthor& author : authors)
    if (author.id != without) all.push_back(author.name);
  return all;
}

// Of namesakes, the one who wrote most of these titles.
const sample::Author* resolve(const sample::Catalog& catalog, const model::AuthorResolveRequest& who) {
  const sample::Author* best = nullptr;
  // Starting below zero lets an author of the right name win without any known title. With
  // namesakes who wrote 0 and 2 of the titles, most goes from -1 to 0 to 2 and the second is
  // taken. On a tie the first stays, since only a greater count replaces it.
  std::ptrdiff_t most = -1;
  for (const sample::Author& author : catalog.authors) {
    if (core::lower(author.name) != core::lower(core::trim(who.name))) continue;
    // Counts works, not the titles asked for, so a title given twice counts once. The projection
    // puts the asked titles in lower case too.
    const auto known = std::ranges::count_if(catalog.works, [&](const sample::Work& work) {
      return is_by(work, author) && std::ranges::count(who.titles, core::lower(work.title), core::lower);
    });
    if (known > most) best = &author, most = known;
  }
  return best;
}

// Answers through the visit itself, so the routes that end here return nothing. What draw gets is
// a work's title for a cover and an author's key for a portrait.
void picture(Request& request, unsigned traits, std::string (*draw)(std::string_view), const std::string& key) {
  if (traits & sample::no_picture) throw not_found("there is no picture");
  request.visit.answer(200, draw(key), {{"Content-Type", "image/jpeg"}});
}

model::BuyLinks buy_links(const sample::Work& work, const std::string& country) {
  const std::string page = work.id().text() + (country.empty() ? "" : "?country=" + form_encoded(country));
  return {{{"corner", "The Corner Bookshop", model::BuyFormat::print, "https://example.org/print/" + page},
           {"paperless", "Paperless", model::BuyFormat::ebook, "https://example.org/ebook/" + page},
           {"fireside", "Fireside Voices", model::BuyFormat::audiobook, "https://example.org/audio/" + page}},
          {"These shops belong to the sample world.", "They sell nothing."}};
}

// Asks the social side, as this reader.
template <class Question>
auto ask_community(State& state, const Id& reader, Question question) {
  // The lock is held until question has returned, since Community works on the locked database. A
  // question must therefore not call enrichment or ask_community, which take the same lock. The
  // plain auto return type turns a reference into a copy, which can be used after the lock is
  // gone.
  auto database = state.database.lock();
  return question(social::Community{*database, state.catalog(), reader, state.clock.unix_ms()});
}

std::optional<model::Shelf> viewer_shelf(State& state, const Id& reader, const Id& work) {
  const auto status =
      ask_community(state, reader, [&](const auto& all) { return social::status_of(all, reader, work); });
  return status ? std::optional(status->shelf) : std::nullopt;
}

std::optional<model::SeriesRating> rating(State& state, const Id& reader, const std::vector<Id>& works) {
  const auto summary =
      ask_community(state, reader, [&](const auto& all) { return social::rating_summary(all, works); });
  if (!summary.mean_half_stars) return {};
  return {{static_cast<std::uint32_t>(summary.count), static_cast<float>(*summary.mean_half_stars)}};
}

}  // namespace

sample::Author author_of(const sample::Catalog& catalog, const std::string& key) {
  const auto found = std::ranges::find(catalog.authors, key, &sample::Author::key);
  return found == catalog.authors.end() ? sample::Author{key, key} : *found;
}

std::vector<std::string> author_names(const sample::Catalog& catalog, const sample::Work& work) {
  std::vector<std::string> all;
  for (const std::string& key : work.authors) all.push_back(author_of(catalog, key).name);
  return all;
}

// The path carries the cover's id, not the work's; the covers route looks that up unless
// State::rephrases is set.
std::optional<model::CatalogCover> catalog_cover(const sample::Work& work) {
  if (work.traits & sample::no_picture) return {};
  return {{work.cover(), "/v1/catalog/covers/" + work.cover().text(), 400, 600, "sample"}};
}

std::string sort_name(const sample::Author& author) {
  // Splits at the last blank, so all but the last word go behind the comma: in "Anna Maria Smith"
  // it is at 10, which gives "Smith, Anna Maria".
  const std::size_t blank = author.name.rfind(' ');
  return author.name.substr(blank + 1) + ", " + author.name.substr(0, blank);
}

std::optional<model::SeriesRef> series_ref(const sample::Catalog& catalog, const sample::Work& work) {
  // A work refers to its series by name, not by id. If the catalog lacks that series, the work is
  // answered without any series.
  const auto series = std::ranges::find(catalog.series, work.series, &sample::Series::name);
  if (series == catalog.series.end()) return {};
  return model::SeriesRef{series->id(), series->name, work.position, {}, series->total};
}

Catalog::Catalog(Routes& routes, State& state, Live& live) : state_(state), live_(live) {
  state.database.lock()->script("CREATE TABLE IF NOT EXISTS enrichments(id TEXT PRIMARY KEY, complete_ms INTEGER)");
  // Asks Community instead of scanning the catalog's rows, as search does for new_works, so that a
  // work found there can be opened by its id.
  const auto work_row = [this](const Request& request) {
    return ask_community(state_, request.reader, [&](const auto& all) { return all.work(request.id()); });
  };
  const auto author_row = [this](const Request& request) -> auto& {
    return find(state_.catalog().authors, request.id());
  };

  routes.add("GET /v1/catalog/works/{id}",
             [=, this](Request& request) { return work(work_row(request), request.reader); });
  routes.add("GET /v1/catalog/works/{id}/buy",
             [=](Request& request) { return buy_links(work_row(request), request.query["country"]); });
  routes.add("GET /v1/catalog/covers/{id}", [this](Request& request) {
    // With rephrases the {id} is matched against the works' own ids, otherwise against their
    // covers' ids.
    const auto called = state_.rephrases ? &sample::Work::id : &sample::Work::cover;
    const sample::Work& row = find(state_.catalog().works, request.id(), called);
    picture(request, row.traits, sample::cover, row.title);
  });
  routes.add("GET /v1/catalog/series/{id}", [this](Request& request) { return series(request); });
  routes.add("GET /v1/catalog/authors/{id}",
             [=, this](Request& request) { return author(author_row(request), request.reader); });
  routes.add("GET /v1/catalog/authors/{id}/works", [this](Request& request) { return works_of_author(request); });
  routes.add("GET /v1/catalog/authors/{id}/photo", [=](Request& request) {
    const sample::Author& row = author_row(request);
    picture(request, row.traits, sample::portrait, row.key);
  });
  routes.add("POST /v1/catalog/authors/resolve", [this](Request& request) {
    const sample::Author* const row = resolve(state_.catalog(), request.body<model::AuthorResolveRequest>());
    return model::AuthorResolveResponse{row ? std::optional(author(*row, request.reader)) : std::nullopt};
  });
  routes.add("GET /v1/catalog/search", [this](Request& request) { return search(request); });
}

// Rows without the pending trait return at once and touch neither the database nor waiting_. For
// the others the first request, by whichever reader, fixes the time of completion, and a reader
// who asks before it gets one job that tells them. Calling this has effects: merely listing a work
// can start its time.
model::Enrichment Catalog::enrichment(const char* kind, const Id& id, unsigned traits, const Id& reader) {
  if (!(traits & sample::pending)) return {EnrichmentState::complete};
  const std::uint64_t now = state_.clock.unix_ms();
  std::uint64_t complete = 0;
  {
    auto database = state_.database.lock();
    // OR IGNORE keeps the time written by the first request. Asked for at 10,000 ms, the row gets
    // 13,000; a request at 11,000 offers 14,000, is ignored and reads 13,000. One at 13,000 or
    // later finds the row complete.
    database->run("INSERT OR IGNORE INTO enrichments VALUES (?, ?)", id.text(), now + gathering_ms);
    core::Statement row = database->query("SELECT complete_ms FROM enrichments WHERE id = ?", id.text());
    row.next();
    complete = row.integer(0);
  }
  if (complete <= now) return {EnrichmentState::complete};
  // The pair is new only once, so a reader who asks again, or meets the same work in several
  // lists, does not get a second job.
  const bool is_new = waiting_.lock()->emplace(reader, id).second;
  if (is_new) {
    // complete is greater than now here, so the unsigned difference cannot wrap. reader and id are
    // references, but [=] copies what they refer to, which the job needs because it can outlast
    // this call. kind is copied as a mere pointer, so callers must pass something lasting, such as
    // their literals.
    workers_.start([=, this, wait = std::chrono::milliseconds(complete - now)](const core::Stop& stop) {
      state_.clock.sleep(wait, stop);
      live_.emit(reader, "catalog.updated", json::encode(model::CatalogUpdated{kind, id}));
    });
  }
  return {EnrichmentState::pending};
}

model::Work Catalog::work(const sample::Work& row, const Id& reader) {
  model::Work work{.id = row.id(),
                   .title = row.title,
                   .sort_title = core::lower(row.title),
                   .series_ref = series_ref(state_.catalog(), row),
                   .editions_count = 1,
                   .attributions = attributions,
                   .enrichment = enrichment("work", row.id(), row.traits, reader),
                   .created_at = "2026-01-01T00:00:00Z",
                   .updated_at = "2026-01-01T00:00:00Z"};
  for (const std::string& key : row.authors) {
    const sample::Author& author = author_of(state_.catalog(), key);
    work.authors.push_back({author.id(), author.name, sort_name(author), "aut"});
  }
  if (work.series_ref) work.series = {row.series, row.position};
  work.cover = catalog_cover(row);
  // A pending work already has its title, authors, series and cover. Year, subject and description
  // wait until a later request finds it complete.
  if (work.enrichment->state == EnrichmentState::pending) return work;
  if (!row.year.empty()) work.first_published = row.year;
  if (!row.subject.empty()) work.subjects = {row.subject};
  if (!row.description.empty()) work.description = row.description;
  return work;
}

model::AuthorDetail Catalog::author(const sample::Author& row, const Id& reader) {
  model::AuthorDetail author{.id = row.id(),
                             .name = row.name,
                             .sort_name = sort_name(row),
                             .attributions = attributions,
                             .enrichment = enrichment("author", row.id(), row.traits, reader)};
  if (!(row.traits & sample::no_picture)) author.photo_url = "/v1/catalog/authors/" + row.id().text() + "/photo";
  if (author.enrichment->state != EnrichmentState::pending)
    author.bio = row.bio, author.birth_date = row.born, author.death_date = row.died;
  std::vector<Id> works;
  for (const sample::Work& work : state_.catalog().works) {
    if (!is_by(work, row)) continue;
    works.push_back(work.id());
    ++author.works_count;
    const auto ref = series_ref(state_.catalog(), work);
    if (!ref) continue;
    auto series = std::ranges::find(author.series, ref->id, &model::AuthorSeries::id);
    // insert can move the elements, so the iterator it returns replaces the old one. The new entry
    // starts at 0 and is raised below like an existing one: two works of one series give one entry
    // with works_count 2 and two ids.
    if (series == author.series.end()) series = author.series.insert(series, {ref->id, ref->name, 0, ref->total});
    ++series->works_count;
    series->work_ids.push_back(work.id());
  }
  // Must follow the loop, which fills works. A result that tests false leaves readers_count unset.
  if (const auto readers = ask_community(state_, reader, [&](const auto& all) { return count_readers(all, works); }))
    author.readers_count = readers;
  if (const auto all = rating(state_, reader, works)) author.average_rating = all->mean_half_stars;
  return author;
}

// A cursor is the number of works before its page.
model::Page<model::AuthorWork> Catalog::works_of_author(const Request& request) {
  const sample::Author& author = find(state_.catalog().authors, request.id());
  // The limit is forced into range, not refused: 0 becomes 1 and 500 becomes 100.
  const std::size_t first = number_of(request, "cursor", 0),
                    limit = std::clamp<std::size_t>(number_of(request, "limit", 20), 1, 100);
  model::Page<model::AuthorWork> page;
  std::size_t seen = 0;
  for (const sample::Work& row : state_.catalog().works) {
    // seen is raised only for works of this author, since || stops at the first true operand. With
    // cursor 20 the author's first twenty works are passed over and the next one opens the page.
    if (!is_by(row, author) || seen++ < first) continue;
    // Reached only when one more work follows a full page, so the last page has no next_cursor.
    // With first 20 and limit 20, the author's 41st work sets it to "40".
    if (page.items.size() == limit) {
      page.next_cursor = std::to_string(first + limit);
      break;
    }
    const model::Work whole = work(row, request.reader);
    page.items.push_back({.id = whole.id,
                          .title = whole.title,
                          .first_published = whole.first_published,
                          .series = whole.series,
                          .series_ref = whole.series_ref,
                          .cover = whole.cover,
                          .coauthors = names(whole.authors, author.id()),
                          .editions_count = whole.editions_count,
                          .viewer_shelf = viewer_shelf(state_, request.reader, whole.id),
                          .enrichment = whole.enrichment});
    if (whole.description) page.items.back().summary = model::paragraphs(*whole.description).at(0);
  }
  return page;
}

model::CatalogSeries Catalog::series(const Request& request) {
  const sample::Series& row = find(state_.catalog().series, request.id());
  // The series has an enrichment of its own besides those of its works, so one can be complete
  // while another is pending.
  model::CatalogSeries series{.id = row.id(),
                              .name = row.name,
                              .total = row.total,
                              .attributions = attributions,
                              .enrichment = enrichment("series", row.id(), row.traits, request.reader)};
  if (series.enrichment->state != EnrichmentState::pending) series.description = row.description;
  for (const sample::Work& member : state_.catalog().works) {
    // Goes by the series' name, as series_ref does. The works stay in the catalog's order and are
    // not sorted by position.
    if (member.series != row.name) continue;
    const model::Work whole = work(member, request.reader);
    series.works.push_back({.id = whole.id,
                            .title = whole.title,
                            .position = member.position,
                            .authors = names(whole.authors),
                            .first_published = whole.first_published,
                            .cover = whole.cover,
                            .rating = rating(state_, request.reader, {whole.id}),
                            .viewer_shelf = viewer_shelf(state_, request.reader, whole.id),
                            .enrichment = whole.enrichment});
    // An author of several works in the series is listed once, at the place of first appearance.
    for (const model::CatalogAuthor& author : whole.authors)
      if (!std::ranges::count(series.authors, author)) series.authors.push_back(author);
  }
  return series;
}

model::CatalogSearchPage Catalog::search(const Request& request) {
  const std::string query = core::lower(core::collapse(request.query["q"]));
  if (query.empty()) throw refused(400, "invalid-query", core::ErrorCategory::invalid_input, "q is missing");
  const std::size_t limit = number_of(request, "limit", 20);
  // Rows are collected first and turned into answers after the question below has returned,
  // because work locks the database for a pending row.
  std::vector<sample::Work> found;
  // True when each word of the query occurs somewhere in title and authors, in any order and also
  // inside a word: "austen pri" finds "Pride and Prejudice Jane Austen". Once limit rows are found
  // it is false for the rest, so both loops share one limit and catalog works come before those of
  // new_works.
  const auto is_found = [&](std::string_view names) {
    const std::string text = core::lower(names);
    const auto is_there = [&](const auto& word) { return text.contains(std::string_view(word.begin(), word.end())); };
    return found.size() < limit && std::ranges::all_of(std::views::split(query, ' '), is_there);
  };
  for (const sample::Work& row : state_.catalog().works)
    if (is_found(row.title + ' ' + core::joined(author_names(state_.catalog(), row)))) found.push_back(row);
  ask_community(state_, request.reader, [&](const auto& all) {  // what reading histories have brought
    for (core::Statement made = all.database.query("SELECT id, title || ' ' || author FROM new_works"); made.next();)
      if (is_found(made.text(1))) found.push_back(all.work(Id::parse(made.text(0))));
  });

  model::CatalogSearchPage page{.provider_search = model::ProviderSearchState::complete};
  for (const sample::Work& row : found) {
    const model::Work whole = work(row, request.reader);
    page.items.push_back({whole.id, whole.title, {}, {}, names(whole.authors), whole.first_published, whole.cover});
    if (whole.enrichment->state == EnrichmentState::pending) page.provider_search = model::ProviderSearchState::pending;
  }
  return page;
}

}  // namespace local
