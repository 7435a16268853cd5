// Pages of the catalog through their interfaces, with every answer of the service decided here.
#include <gtest/gtest.h>

#include <latch>
#include <random>

#include "core/features/catalog/series.h"
#include "core/features/stored_pages.h"
#include "core/interface/book_page.h"
#include "core/interface/catalog.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/json/codec.h"
#include "core/model/library/texts.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/image_maker.h"
#include "tests/support/seed.h"

namespace {

using namespace std::chrono_literals;
using core::Id;
using interface::CoverSize;
using Outcome = model::CatalogSearchOutcome;

struct CatalogPages : testing::Test, support::Desk {
  void answer(const std::string& path, int status, const std::string& body = "", const std::string& method = "GET") {
    // Everything is copied into the handler, which runs only when the request arrives, after the
    // caller's strings may be gone. The request's body is read before the answer goes out.
    service.answer_next(method, path, [=](local::Visit& visit) { visit.body(), visit.answer(status, body); });
  }
  template <class Record>
  void give(const std::string& path, const Record& record, const std::string& method = "GET") {
    answer(path, 200, json::encode(record), method);
  }
  long asked(std::string_view part) {
    // Counts all requests since the desk was opened whose path contains the part, so the path of
    // an author also counts the requests for the works below it.
    return std::ranges::count_if(service.requests(), [&](const auto& request) { return request.path.contains(part); });
  }
  // Loading a profile by id takes two answers, one for the author and one for the first page of
  // works.
  void give_author(const Id& author) {
    give("/v1/catalog/authors/" + author.text(), model::AuthorDetail{.id = author, .name = "Ann Lee"});
    give("/v1/catalog/authors/" + author.text() + "/works",
         model::Page<model::AuthorWork>{{{.id = id, .title = "Salt"}}});
  }
  void change_account() { core.accounts.open(folder / "other", Id::random()); }

  interface::BookPageClient& pages = *clients.book_page;
  // Declared before the paths because members are initialised in this order and the paths are
  // built from it.
  const Id id = Id::random();
  const std::string work_path = "/v1/catalog/works/" + id.text(), author_path = "/v1/catalog/authors/" + id.text(),
                    series_path = "/v1/catalog/series/" + id.text();
};

enum class Kind { work, author, series };

struct StoredPages : CatalogPages, testing::WithParamInterface<Kind> {
  const Kind kind = GetParam();
  const std::string path = kind == Kind::work ? work_path : kind == Kind::author ? author_path : series_path;
  const cache::PageKind stored = kind == Kind::work     ? cache::PageKind::catalog_work
                                 : kind == Kind::author ? cache::PageKind::author_profile
                                                        : cache::PageKind::catalog_series;
  // A profile is stored under the author's name in small letters; the other two kinds are stored
  // under their id.
  const std::string key = kind == Kind::author ? "ann lee" : id.text();

  void give_page() {
    if (kind == Kind::work) give(path, model::Work{.id = id, .title = "Salt"});
    if (kind == Kind::author) give_author(id);
    if (kind == Kind::series) give(path, model::CatalogSeries{.id = id, .name = "Saga"});
  }
  // True only when the load succeeds and the stored copy equals what it returned. A failed load or
  // an empty store gives false. The profile is read back in small letters and without an id, so
  // this also checks that the key does not depend on how the name was written.
  bool load_equals_stored() {
    if (kind == Kind::work) {
      const auto page = loop.result(pages.catalogWork(id));
      return page && *page == pages.cachedCatalogWork(id);
    }
    if (kind == Kind::author) {
      const auto page = loop.result(pages.authorProfile("Ann Lee", id));
      return page && *page && *page == pages.cachedAuthorProfile("ann lee", {});
    }
    const auto page = loop.result(pages.seriesPage(id));
    return page && *page == get(pages.cachedSeriesPage(id));
  }
  // Asks for all three kinds, which is enough because a test gives a page of only one of them.
  bool is_stored() {
    return pages.cachedCatalogWork(id) || pages.cachedAuthorProfile("Ann Lee", {}) || get(pages.cachedSeriesPage(id));
  }
};
INSTANTIATE_TEST_SUITE_P(, StoredPages, testing::Values(Kind::work, Kind::author, Kind::series));

TEST_P(StoredPages, StayUntilTheServiceRefusesThem) {
  // A 500 says nothing about the page itself, so the copy stays; 403 and 404 mean that the reader
  // may not have it or that it is gone, so the copy goes too. Each round first loads a good page
  // again.
  for (const auto& [status, stays] : {std::pair{500, true}, {403, false}, {404, false}}) {
    give_page();
    EXPECT_TRUE(load_equals_stored());
    answer(path, status);
    EXPECT_FALSE(load_equals_stored());
    EXPECT_EQ(is_stored(), stays) << status;
  }
}

TEST_P(StoredPages, StayWhenALoadIsCancelledOrTheServiceIsAway) {
  give_page();
  ASSERT_TRUE(load_equals_stored());
  const features::StoredPage page(*core.accounts.current(), stored, key);
  for (const core::Failure& end :
       {core::Failure(core::CoreError::cancelled()), core::Failure(core::ErrorCategory::unavailable, "Away.")}) {
    // The return type is spelled out because a body that only throws would be taken to return
    // void. The failure has to reach the caller, while the stored page stays as it was.
    EXPECT_THROW(page.load([&]() -> model::Work { throw end; }), core::Failure);
    EXPECT_TRUE(is_stored());
  }
}

TEST_P(StoredPages, ADamagedOneGoes) {
  const std::string account = core.accounts.current()->id.value().text();
  // Valid JSON, but not a page. Reading it must give nothing and also remove it, which is why the
  // cache itself is asked after is_stored.
  cache().put_page(account, stored, key, "{}");
  EXPECT_FALSE(is_stored());
  EXPECT_FALSE(cache().get_page(account, stored, key));
}

TEST_P(StoredPages, AreNeverThoseOfTheReaderBefore) {
  // The reader changes while the request is under way, so the answer belongs to an account that is
  // no longer current.
  service.answer_next("GET", path, [&](local::Visit& visit) {
    change_account();
    visit.answer(200, kind == Kind::work     ? json::encode(model::Work{.id = id})
                      : kind == Kind::author ? json::encode(model::AuthorDetail{.id = id})
                                             : json::encode(model::CatalogSeries{.id = id}));
  });
  load_equals_stored();
  // Without this check the next one would also pass if the switch had never happened.
  ASSERT_EQ(core.accounts.current()->folder, folder / "other");
  EXPECT_FALSE(is_stored());
}

TEST_F(CatalogPages, ANamesakesStoredProfileIsNotShown) {
  give_author(id);
  get(pages.authorProfile("Ann Lee", id));
  EXPECT_TRUE(pages.cachedAuthorProfile("Ann Lee", id));
  // Two authors may share a name and so a key; a different id means that the stored profile is the
  // other one's. Without an id the name alone decides.
  EXPECT_FALSE(pages.cachedAuthorProfile("Ann Lee", Id::random()));

  give_author(id);
  get(pages.authorProfile("(anonymous)", id));
  // Both names are nothing but a bracketed word. If brackets were simply dropped, both would be
  // left with the same empty key and the second would find the first.
  EXPECT_TRUE(pages.cachedAuthorProfile("(anonymous)", {}));
  EXPECT_FALSE(pages.cachedAuthorProfile("[unknown]", {}));
}

TEST_F(CatalogPages, PagesOfWorksThatNeverEndAreLeft) {
  // Each next page is given a cursor. In the circle it is "c" every time, which is noticed when
  // the second answer repeats it, so 2 requests; with new cursors from 0 up, loading stops after
  // 10 though 20 pages are ready. A new author each round keeps leftover answers apart.
  for (const bool is_circle : {true, false}) {
    const Id author = Id::random();
    const std::string path = "/v1/catalog/authors/" + author.text();
    give("/v1/catalog/authors/resolve", model::AuthorResolveResponse{{{.id = author}}}, "POST");
    for (int i = 0; i < 20; ++i)
      give(path + "/works", model::Page<model::AuthorWork>{{}, is_circle ? "c" : std::to_string(i)});
    EXPECT_TRUE(get(pages.authorProfile("Ann Lee", {})));
    EXPECT_EQ(asked(path), is_circle ? 2 : 10);
  }
}

TEST_F(CatalogPages, TheCopiesOfASeriesAreThoseOfAWalkOverAllBooks) {
  std::mt19937 random(support::seed());
  // Names that are nearly the same or awkward to look up: other capitals and punctuation, brackets
  // only, Greek with its two small sigmas, an accent in one character or two, and signs or words
  // that a search could take for its own syntax.
  const std::vector<std::string> names{
      "Ann Lee", "ANN-LEE (ed.)", "Ann Leeds",   "The Saga", "saga: more", "(x)", "[y]",         "ΟΔΟΣ.Α", "οδος α",
      "Émile",   "100%_",         "E\u0301mile", "e mile",   "Ann’Lee",    "OR",  "ann \"lee\"", "Σ"};
  const std::vector<Id> works{Id::random(), Id::random(), Id::random()};
  const auto any = [&](const auto& all) { return all[random() % all.size()]; };
  for (int round = 0; round < 20; ++round) {
    // The books of earlier rounds stay, so the library grows by four each round, up to 80.
    for (int i = 0; i < 4; ++i) {
      json::Value::Object fields{{"title", any(names)},
                                 {"authors", json::to_value(std::vector<model::Author>{{any(names)}})}};
      if (random() % 2) fields["series"] = json::to_value(model::Series{any(names)});
      if (random() % 3 == 0)
        fields["catalog_link"] = json::to_value(model::CatalogLinkValue{Id::random(), any(works), "user"});
      add_book(std::move(fields));
    }
    // Changes the series of a book already there, so the lookup has to follow later edits and not
    // only what a book was added with.
    cache().record({core::sync::set_field("book", any(cache().list_books()).id.text(), "series",
                                          json::to_value(model::Series{any(names)}))});
    const model::CatalogSeries series{.name = any(names), .works = {{.id = any(works), .authors = {any(names)}}}};

    std::vector<Id> walked, found;
    for (const model::BookSummary& book : cache().list_books()) {
      const model::BookMetadata& about = book.metadata;
      // The plain rule that the faster lookup must agree with. A book matched to a work counts by
      // that work alone, whatever its names; one not matched counts when its first author or its
      // series has the same name. The order of the books must agree as well.
      if (book.work_id ? book.work_id == series.works[0].id
                       : model::is_same_title(about.authors.at(0).name, series.works[0].authors[0]) ||
                             (about.series && model::is_same_title(about.series->name, series.name)))
        walked.push_back(book.id);
    }
    for (const model::OwnedCopy& copy : features::series_copies(*core.accounts.current(), series))
      found.push_back(copy.book_id);
    ASSERT_EQ(found, walked);
  }
}

// One that the catalog has not matched yet is known by its names, and by no shorter form of them.
TEST_F(CatalogPages, ReadingOneVolumeMarksNoOther) {
  const char* const titles[] = {"Diary of a Fox", "Diary of a Fox: Henhouse Rules", "Diary of a Fox: Dog Days"};
  const Id book =
      add_book({{"title", titles[2]}, {"authors", json::to_value(std::vector<model::Author>{{"Ann Lee"}})}});
  get(clients.reading->markAsRead(book));
  // The series is named like its first volume, and both other titles begin with that name, so a
  // comparison by a shortened title would take one volume for another.
  model::CatalogSeries series{.id = id, .name = titles[0]};
  std::vector<model::AuthorWork> works;
  for (const char* title : titles) {
    const double position = static_cast<double>(works.size()) + 1;
    series.works.push_back({.id = Id::random(), .title = title, .position = position, .authors = {"Ann Lee"}});
    works.push_back({.id = series.works.back().id, .title = title, .series = {{titles[0], position}}});
  }
  // First all three volumes are listed and only "Dog Days" may be marked. Then it is taken off
  // both lists, and the book the reader owns must not settle on "Diary of a Fox" instead.
  for (const bool has_third : {true, false}) {
    const std::string expected = has_third ? titles[2] : "";
    std::string read, by_author;
    give(series_path, series);
    for (const model::SeriesEntry& entry : get(pages.seriesPage(id)).entries)
      if (entry.status || entry.library_book_id) read += entry.title;
    EXPECT_EQ(read, expected);
    give(author_path, model::AuthorDetail{.id = id, .name = "Ann Lee"});
    give(author_path + "/works", model::Page<model::AuthorWork>{works});
    const model::AuthorProfile profile = get(pages.authorProfile("Ann Lee", id)).value();
    for (const auto& group : profile.bibliography)
      for (const model::BibliographyEntry& entry : group.entries)
        if (entry.status || entry.library_book_id) by_author += entry.title;
    EXPECT_EQ(by_author, expected);
    series.works.pop_back(), works.pop_back();
  }
}

TEST_F(CatalogPages, AChangedMatchSucceedsThoughTheSyncAfterItFails) {
  const Id edition = Id::random(), plain = add_book({{"title", "Plain"}}),
           book = add_book(
               {{"title", "Salt"}, {"catalog_suggestion", json::to_value(model::CatalogSuggestion{edition, id})}});
  const std::string link = "/v1/books/" + book.text() + "/link";
  EXPECT_EQ(failure(pages.confirmLinkSuggestion(plain)), "There's no suggested match for this book.");

  std::string sent;
  service.answer_next("PUT", link, [&](local::Visit& visit) {
    sent = visit.body();
    visit.answer(200, json::encode(model::LibraryLink{book, edition, id}));
  });
  // The match has been accepted by the service at this point, so a failing sync must not be
  // reported as a failure of the match.
  answer("/v1/sync/ops", 500);
  // Shows that the sync was really tried, and not just left out.
  const long before = asked("/v1/sync");
  EXPECT_EQ(failure(pages.confirmLinkSuggestion(book)), "");
  // Only the edition is sent; the work that the suggestion also holds is not.
  EXPECT_EQ(sent, R"({"edition_id":")" + edition.text() + "\"}");
  EXPECT_GT(asked("/v1/sync"), before);

  // A suggestion that is already gone is as good as rejected, so 404 counts as success, while the
  // 403 to unlinking is reported.
  answer(link + "/suggestion", 404, "", "DELETE");
  EXPECT_EQ(failure(pages.rejectLinkSuggestion(book)), "");
  answer(link, 403, "", "DELETE");
  EXPECT_NE(failure(pages.unlinkBook(book)), "");
  EXPECT_EQ(service.requests().back().query, "reject=true");
}

TEST_F(CatalogPages, OnlyAPictureThatCanBeShownIsStored) {
  const std::pair<std::string, std::string> cases[] = {
      {small_gif, "the catalog cover isn't a JPEG, PNG or WebP image"},
      {std::string((20 << 20) + 1, 'x'), "the catalog cover is too large"},
      {plain_png(16'385, 1, 0, "x"), "the cover is 16385×1 pixels, too large to show"},
      {plain_png(2, 3, 0, "x"), ""}};
  for (const auto& [bytes, why] : cases) {
    // A new id for each case, so that no case finds the picture or the refusal of the one before.
    const Id work = Id::random();
    give("/v1/catalog/works/" + work.text(), model::Work{.id = work, .cover = {{id}}});
    answer("/v1/catalog/covers/" + id.text(), 200, bytes);
    EXPECT_EQ(failure(clients.covers->fetchWorkCover(work, CoverSize::cover)), why);
    // Fetched as a cover and looked for as a thumbnail: what is stored serves both sizes, and
    // nothing is stored after a refusal.
    EXPECT_EQ(clients.covers->workCoverPath(work, CoverSize::thumbnail).has_value(), why.empty());

    answer("/v1/catalog/authors/" + work.text() + "/photo", 200, bytes);
    EXPECT_EQ(failure(pages.fetchAuthorPhoto(work)).empty(), why.empty());
    EXPECT_EQ(pages.authorPhotoPath(work).has_value(), why.empty());
  }
}

TEST_F(CatalogPages, ACoverIsAskedForByTheIdThatServedLast) {
  const std::string covers = "/v1/catalog/covers/";
  // Only one of the two ids is answered in each round. The cover's id is tried first, so round one
  // takes 1 request; when only the work's id serves, it takes 2, and the next time that kind is
  // tried first and takes 1. The way back costs one extra request too. New ids each round show
  // that the kind of id is remembered, not the single work.
  for (const auto& [by_work, requests] : {std::pair{false, 1}, {true, 2}, {true, 1}, {false, 2}, {false, 1}}) {
    const Id work = Id::random(), cover = Id::random();
    give("/v1/catalog/works/" + work.text(), model::Work{.id = work, .cover = {{cover}}});
    answer(covers + (by_work ? work : cover).text(), 200, plain_png(2, 3, 0, "x"));
    const long before = asked(covers);
    EXPECT_TRUE(get(clients.covers->fetchWorkCover(work, CoverSize::cover)));
    EXPECT_EQ(asked(covers) - before, requests);
  }
}

TEST_F(CatalogPages, AMissingPortraitIsAskedForOnceAndALateOneIsNotTheNextReaders) {
  answer(author_path + "/photo", 404);
  EXPECT_FALSE(get(pages.fetchAuthorPhoto(id)));
  // The 404 is remembered as "no portrait" and is no failure, so the second call sends no request.
  EXPECT_FALSE(get(pages.fetchAuthorPhoto(id)));
  EXPECT_EQ(asked("/photo"), 1);

  const Id other = Id::random();
  // The picture arrives after the switch, so the account that is current by then must not find it.
  service.answer_next("GET", "/v1/catalog/authors/" + other.text() + "/photo", [&](local::Visit& visit) {
    change_account();
    visit.answer(200, plain_png(2, 3, 0, "x"));
  });
  loop.result(pages.fetchAuthorPhoto(other));
  EXPECT_FALSE(pages.authorPhotoPath(other));
}

TEST_F(CatalogPages, ALateCoverOfAWorkIsNotTheNextReaders) {
  give(work_path, model::Work{.id = id, .cover = {{id}}});
  service.answer_next("GET", "/v1/catalog/covers/" + id.text(), [&](local::Visit& visit) {
    change_account();
    visit.answer(200, plain_png(2, 3, 0, "x"));
  });
  loop.result(clients.covers->fetchWorkCover(id, CoverSize::cover));
  // The check below means something only if the switch took place during the download.
  ASSERT_EQ(core.accounts.current()->folder, folder / "other");
  EXPECT_FALSE(clients.covers->workCoverPath(id, CoverSize::cover));
}

struct LiveCatalogSearch : CatalogPages {
  void will_find(std::optional<model::ProviderSearchState> state = {}) {
    give("/v1/catalog/search", model::CatalogSearchPage{{{.id = id, .title = "Salt"}}, state});
  }
  // The answer is filled in later, when the loop runs the callback, through a reference kept until
  // then. A list is used because adding to it does not move the earlier answers.
  std::optional<Outcome>& start(core::Call<Outcome> call) {
    auto& answer = answers.emplace_back();
    std::move(call).start(std::make_shared<core::Caller>(loop),
                          [&answer](core::Result<Outcome> outcome) { answer = outcome.value(); });
    return answer;
  }
  void wait_out(core::Clock::Time time) {
    // The clock moves only by hand. Advancing it before the search has begun to wait would leave
    // that wait unfinished.
    clock.await_waiter(time);
    clock.advance(time);
  }
  void until_all_answer() {
    loop.until([&] { return std::ranges::all_of(answers, &std::optional<Outcome>::has_value); });
  }

  interface::CatalogSearchClient& search = *clients.catalog_search;
  std::list<std::optional<Outcome>> answers;
};

TEST_F(LiveCatalogSearch, OnlyTheNewestKeystrokeAsksAndItsHitsAreKept) {
  will_find();
  // One letter is too short to ask for and gives idle; "sa" is overtaken by "sal", and "sal" by
  // the cancelling below. None of them reaches the service.
  for (const char* typed : {"s", "sa", "sal"}) start(search.searchCatalog(typed));
  search.cancelCatalogSearch();
  until_all_answer();
  const auto& newest = start(search.searchCatalog("salt  road"));
  wait_out(250ms);
  until_all_answer();
  std::vector<Outcome::Kind> kinds;
  for (const auto& answer : answers) kinds.push_back(answer->kind);
  EXPECT_EQ(kinds, (std::vector{Outcome::idle, Outcome::superseded, Outcome::superseded, Outcome::results}));
  EXPECT_EQ(newest->items.at(0).title, "Salt");

  // Differs from the first search in capitals and blanks, and still finds its hits. The query
  // comes back as typed now, without the blank in front.
  const Outcome again = get(search.searchCatalog(" Salt Road"));
  EXPECT_TRUE(again.cached);
  EXPECT_EQ(again.query, "Salt Road");
  EXPECT_EQ(asked("/search"), 1);
}

TEST_F(LiveCatalogSearch, AnAnswerThatIsOvertakenIsNoError) {
  // Cancelled while the request is under way, so the 500 answers a search that no longer counts
  // and must not be shown as an error. The second 500 is not overtaken and does fail.
  service.answer_next("GET", "/v1/catalog/search", [&](local::Visit& visit) {
    search.cancelCatalogSearch();
    visit.answer(500);
  });
  EXPECT_EQ(get(search.retryCatalogSearch("salt")).kind, Outcome::superseded);
  answer("/v1/catalog/search", 500);
  EXPECT_NE(failure(search.retryCatalogSearch("salt")), "");
}

TEST_F(LiveCatalogSearch, AnothersSearchTakesNoTurn) {
  // A search of its own with its own turns: cancelling it in the middle of the request must not
  // overtake the first one.
  const auto picker = search.another();
  service.answer_next("GET", "/v1/catalog/search", [&](local::Visit& visit) {
    picker->cancelCatalogSearch();
    visit.answer(200, json::encode(model::CatalogSearchPage{{{.id = id, .title = "Salt"}}}));
  });
  EXPECT_EQ(get(search.retryCatalogSearch("salt")).kind, Outcome::results);
}

TEST_F(LiveCatalogSearch, HitsAreNotMarkedWithTheBooksOfTheReaderBefore) {
  const Id book = add_book(
      {{"title", "Salt"}, {"catalog_link", json::to_value(model::CatalogLinkValue{Id::random(), id, "user"})}});
  will_find();
  EXPECT_EQ(get(search.retryCatalogSearch("salt")).items.at(0).library_book_id, book);
  // The hit is the same work as before, but the reader changes before it arrives. The mark must be
  // worked out from the account current at the end, which has no such book.
  service.answer_next("GET", "/v1/catalog/search", [&](local::Visit& visit) {
    change_account();
    visit.answer(200, json::encode(model::CatalogSearchPage{{{.id = id, .title = "Salt"}}}));
  });
  EXPECT_FALSE(get(search.retryCatalogSearch("salt")).items.at(0).library_book_id);
}

TEST_F(LiveCatalogSearch, HitsAreKeptForTheReaderWhoSearched) {
  will_find();
  get(search.retryCatalogSearch("salt"));
  EXPECT_TRUE(get(search.searchCatalog("salt")).cached);
  change_account();
  start(search.searchCatalog("salt"));
  // Kept hits would be returned without a wait, so a search that waits its 250 ms shows that none
  // were found for this reader. It is then cancelled, so no request needs an answer.
  clock.await_waiter(250ms);  // then it asks anew
  search.cancelCatalogSearch();
  until_all_answer();
}

TEST_F(LiveCatalogSearch, HoweverAnswersAndKeystrokesCrossOnlyTheNewestGivesResults) {
  std::mt19937 random(support::seed());
  for (int round = 0; round < 10; ++round) {
    // Holds back the old answers until the newest search has been started. The handlers use both
    // latches by reference, so the round may end only after each of them has counted down
    // answered.
    std::latch typed(1);
    const unsigned overtaken = random() % 4;
    std::latch answered(overtaken);
    for (unsigned i = 0; i < overtaken; ++i) {
      std::latch arrived(1);
      service.answer_next("GET", "/v1/catalog/search", [&, status = random() % 2 ? 200 : 500](local::Visit& visit) {
        arrived.count_down();
        typed.wait();
        answered.count_down();
        visit.answer(status, json::encode(model::CatalogSearchPage{}));
      });
      start(search.retryCatalogSearch("old"));
      // The request has to be with its handler before the next answer is set up, or the two could
      // be given to the wrong searches.
      arrived.wait();
      // Sometimes a typed search comes in between. It waits on a clock that nobody moves here, so
      // it is overtaken without asking.
      if (random() % 2) start(search.searchCatalog("never asked"));
    }
    will_find();
    const auto& newest = start(search.retryCatalogSearch("salt"));
    // Half the time the newest search is done before the old answers are let go, otherwise they
    // race with it.
    if (random() % 2) loop.until([&] { return newest.has_value(); });
    typed.count_down();
    answered.wait();
    until_all_answer();
    EXPECT_EQ(newest->items.size(), 1);
    // The newest is taken off so that all that remain must be superseded, whether the service gave
    // them 200 or 500. The exchange leaves the list empty for the next round.
    answers.pop_back();
    for (const auto& answer : std::exchange(answers, {})) EXPECT_EQ(answer->kind, Outcome::superseded);
  }
}

TEST_F(LiveCatalogSearch, WaitsHalfAMinuteForWhatIsToCome) {
  for (int i = 0; i < 9; ++i) will_find(model::ProviderSearchState::pending);
  EXPECT_TRUE(get(search.retryCatalogSearch("salt")).more_coming);
  const auto& last = start(search.searchCatalogMore("salt"));
  // The waits grow by a second up to 5 s and add up to 1 + 2 + 3 + 4 + 4 × 5 = 30 s. One request
  // follows each of the 8 waits, which with the first search makes 9. After that it gives up with
  // a notice, though the last answer still said pending.
  for (const auto wait : {1s, 2s, 3s, 4s, 5s, 5s, 5s, 5s}) wait_out(wait);
  until_all_answer();
  EXPECT_FALSE(last->more_coming);
  EXPECT_EQ(last->notice, model::unreachable_notice(true));
  EXPECT_EQ(asked("/search"), 9);
}

}  // namespace
