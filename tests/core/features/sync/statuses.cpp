// Where a work stands at the service, for others to see, follows the reader's library.
#include "core/features/social/work_shelf.h"
#include "core/interface/book_page.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/timeline.h"
#include "core/sync/edits.h"
#include "core/sync/op.h"
#include "local/sample/books.h"
#include "tests/local/community.h"

namespace {

using core::Id;
using model::Audience;
using model::Shelf;
using model::WorkShelf;

// Ann has the library, and Bob is one of those who may see where her works stand. shelve changes
// the library, and the service hears of it with the next sync. So tests compare library, which
// asks Ann's own computer, with seen, which asks the service as Bob.
struct Statuses : support::Readers {
  const Id emma = local::sample::id_of("work", "Emma");

  // Gives the text of the failure, empty when the pass went well.
  std::string sync(Reader& reader) {
    return failure(reader.clients.core->sync([](auto) {}));
  }
  void shelve(const Id& work, std::optional<Shelf> status) { get(ann.clients.reading->setReadingStatus(work, status)); }
  std::string library(const Id& work) {
    const auto reading = features::work_reading(*ann.core.accounts.current(), work);
    return reading ? model::status_word(reading->status) : "";
  }
  // What Bob finds on Ann's shelves.
  std::string seen() {
    // Entries have no separator, and a work without a finishing day leaves a space at the end:
    // "Emma abandoned ". Progress follows that space, as in "Emma reading 40 %".
    std::string all;
    for (const char* shelf : {"want_to_read", "reading", "read", "abandoned"}) {
      const auto found = send(bob, "GET", std::string("/users/ann/shelves/") + shelf);
      for (const auto& status : local::body_of<model::Page<model::ReadingStatus>>(json::encode(found.body)).items) {
        all += status.work.title + " " + shelf + " " + status.finished_on.value_or("");
        if (status.progress_percent) all += std::to_string(*status.progress_percent) + " %";
      }
    }
    return all;
  }
};

TEST_F(Statuses, FollowTheLibraryForTheSameReadersWithoutAWord) {
  get(bob->follow("ann")), get(ann->follow("bob"));
  get(bob->postReview(emma, {.body = "Fine"}));
  get(ann.clients.rate_read->setWorkShelf(emma, Shelf::reading, WorkShelf{.audience = Audience::public_},
                                          "2023-11-14"));
  get(ann.clients.timeline->shareProgress(emma, 40, {}));
  EXPECT_EQ(seen(), "Emma reading 40 %");
  // Counted here and again at the end: what sync tells the service may not add an item to Bob's
  // feed.
  const std::size_t told = get(bob->feed({})).items.size();

  service.go_away();
  // The library takes the change while the service is away, and the pass that fails must keep it
  // for the next one.
  shelve(emma, Shelf::read);
  EXPECT_NE(sync(ann), "");
  service.come_back();
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "Emma read 2023-11-14");

  shelve(emma, {});  // nothing can be taken away there
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "");
  // The service still has the shelf and the day, but for Ann alone. To her it counts as no status,
  // neither at the work nor in her feed.
  const auto left = get(ann.clients.rate_read->myWorkShelf(emma));
  EXPECT_EQ(left, (WorkShelf{Shelf::read, "2023-11-14", Audience::private_}));
  EXPECT_FALSE(ann.clients.rate_read->whereItStands(emma, left));
  EXPECT_FALSE(get(ann->feed({})).items.at(0).detail.mine.value().shelf);
  shelve(emma, Shelf::abandoned);
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "Emma abandoned ");
  // A status word that this program does not know must leave the service's status as it is, not
  // clear it.
  ann.core.accounts.current()->cache->record(
      {core::sync::set_field("shelved_work", emma.text(), "reading_status", "of_a_newer_program")});
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "Emma abandoned ") << "that program tells it";
  EXPECT_EQ(get(bob->feed({})).items.size(), told);
}

TEST_F(Statuses, AreForTheSameReadersAgainWhicheverComputerSetsThem) {
  Reader laptop(*this, "laptop");
  service.accept_token(laptop.handle, "ann@example.org");
  get(ann.clients.rate_read->setWorkShelf(emma, Shelf::reading, WorkShelf{.audience = Audience::public_}, ""));
  for (Reader* one : {&ann, &laptop}) EXPECT_EQ(sync(*one), "");
  shelve(emma, {});
  for (Reader* one : {&ann, &ann, &laptop}) EXPECT_EQ(sync(*one), "");
  EXPECT_EQ(seen(), "");
  // The new status has to be later than the clearing. The laptop names no audience, and still Bob
  // sees it again as he did before.
  clock.advance(std::chrono::minutes(1));
  get(laptop.clients.reading->setReadingStatus(emma, Shelf::read));
  EXPECT_EQ(sync(laptop), "");
  EXPECT_EQ(seen(), "Emma read 2023-11-14");
}

TEST_F(Statuses, AreToldOnceTheServiceListensAndNeverMadeAnew) {
  const Id lost = local::sample::id_of("work", "The Lost World");
  get(ann.clients.rate_read->setWorkShelf(emma, Shelf::want_to_read, WorkShelf{.audience = Audience::public_}, ""));
  // Written straight into the cache, both works are being read in the library. Emma has a status
  // at the service that can follow; the other has none, and sync must not make one.
  for (const Id& work : {emma, lost})
    ann.core.accounts.current()->cache->record(
        core::sync::set_work_status(work, {}, Shelf::reading, {}, {}, "2023-11-10T12:00:00Z"));
  // The pass asks for the status there. When that fails it still ends well, Bob sees the old
  // shelf, and the pass after it catches up.
  service.answer_next("GET", "/v1/social/works/" + emma.text() + "/my-status",
                      [](local::Visit& visit) { visit.answer(503); });
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "Emma want_to_read ");
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "Emma reading ");
  EXPECT_FALSE(get(ann.clients.rate_read->myWorkShelf(lost)));
}

// The service has the change but the call failed, so the library does not know of it. Sync takes
// the service's status over, unless the library was changed after the attempt: want_to_read, set
// one second later, then stands in both places.
TEST_F(Statuses, AreTakenOverWhenOnlyTheAnswerToAChangeWasLost) {
  const std::string status = "/works/" + emma.text() + "/my-status";
  const struct {
    std::optional<Shelf> before, later;
    Shelf stands;  // in the library
  } cases[] = {{{}, {}, Shelf::abandoned},
               {Shelf::reading, {}, Shelf::abandoned},
               {Shelf::reading, Shelf::want_to_read, Shelf::want_to_read}};
  for (const auto& [before, later, stands] : cases) {
    SCOPED_TRACE(&before - &cases[0].before);
    if (before) shelve(emma, before);
    service.answer_next("PUT", "/v1/social" + status, [](local::Visit& visit) { visit.answer(503); });
    EXPECT_NE(failure(ann.clients.rate_read->setWorkShelf(emma, Shelf::abandoned, {}, "")), "");
    send(ann, "PUT", status, R"({"shelf":"abandoned","announce":true,"audience":"public"})");  // it has arrived
    if (later) clock.advance(std::chrono::seconds(1)), shelve(emma, later);
    EXPECT_EQ(sync(ann), "");
    const std::string now = model::status_word(stands);
    EXPECT_EQ(library(emma), now);
    EXPECT_EQ(seen(), "Emma " + now + " ");
  }
}

TEST_F(Statuses, ThatTheLibraryNeverHeardOfAreTakenOverOnceTheirPageIsOpened) {
  send(ann, "PUT", "/works/" + emma.text() + "/my-status", R"({"shelf":"want_to_read","announce":true})");
  // Sync alone does not bring in a status of which the library knows nothing. After the page was
  // opened, the next pass does.
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(library(emma), "");
  get(ann.clients.rate_read->myWorkShelf(emma));
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(library(emma), "want_to_read");
}

// Rating and marking as read are two requests. If the rating's answer is lost, the call fails and
// the library changes when sync finds the rating there. If the status is lost, the call succeeds,
// the library has it at once, and sync tells the service later. Both end with the same shelf, day
// and audience.
TEST_F(Statuses, FollowARatingAlsoWhenItsAnswerOrTheStatusWasLost) {
  for (const bool has_answer : {false, true}) {
    const Id work = has_answer ? emma : local::sample::id_of("work", "The Lost World");
    const std::string address = "/works/" + work.text();
    const char* const lost = has_answer ? "/my-status" : "/my-rating";
    service.answer_next("PUT", "/v1/social" + address + lost, [](local::Visit& visit) { visit.answer(503); });
    const std::string told = failure(ann.clients.rate_read->rateAndMarkRead(work, {}, 8, "2023-11-13", "2023-11-14"));
    EXPECT_EQ(told.empty(), has_answer);
    if (!has_answer) send(ann, "PUT", address + "/my-rating", R"({"half_stars":8})");
    EXPECT_EQ(library(work), has_answer ? "read" : "");
    EXPECT_EQ(sync(ann), "");
    EXPECT_EQ(library(work), "read");
    const auto said = get(ann.clients.rate_read->myWorkShelf(work));
    EXPECT_EQ(said, (WorkShelf{Shelf::read, "2023-11-13", Audience::public_}));
  }
}

TEST_F(Statuses, ThatAreRefusedTakeTheirRatingBackLaterIfTheLineBreaks) {
  const std::string address = "/works/" + emma.text();
  const auto rating = [&] { return send(ann, "GET", address + "/my-rating").body["half_stars"]; };
  for (const bool has_rated : {false, true}) {
    if (has_rated) send(ann, "PUT", address + "/my-rating", R"({"half_stars":4})");
    const json::Value was = rating();
    int ratings = 0;
    // The first change of the rating is served, the status is refused with 422, and the second
    // change, which would take the rating back, meets 503. So the 8 stays until sync makes the
    // third, which is served: the rating is 4 again, or gone if there was none.
    service.door = [&](local::Visit& visit, const auto& serve) {
      if (visit.method == "GET" || !visit.path.contains(address)) return serve();
      if (visit.path.ends_with("/my-status")) return visit.answer(422);
      ++ratings == 2 ? visit.answer(503) : serve();
    };
    EXPECT_NE(failure(ann.clients.rate_read->rateAndMarkRead(emma, {}, 8, {}, "2023-11-14")), "");
    EXPECT_EQ(rating(), json::Value(8));
    EXPECT_EQ(sync(ann), "");
    EXPECT_EQ(rating(), was);
    EXPECT_EQ(library(emma), "");
    // The door holds a reference to ratings, which ends with this round.
    service.door = {};
  }
}

TEST_F(Statuses, EndWhereABookWasTakenForAnotherWork) {
  const auto study =
      get(ann.clients.core->importFile(local::sample::write_books(folder / "books")[0], [](auto&&...) {}));
  // The match comes from the service and may need more than one pass. The next line relies on it
  // and reads work_id without a check.
  for (int pass = 0; pass < 3; ++pass) EXPECT_EQ(sync(ann), "");
  const Id work = *get(ann.clients.core->book(study.book_id)).work_id;
  get(ann.clients.rate_read->rateAndMarkRead(work, study.book_id, 8, "2023-11-14", "2023-11-14"));
  EXPECT_EQ(seen(), "A Study in Scarlet read 2023-11-14");
  get(ann.clients.book_page->unlinkBook(study.book_id));
  EXPECT_EQ(seen(), "");
  EXPECT_FALSE(ann.clients.rate_read->whereItStands(work, get(ann.clients.rate_read->myWorkShelf(work))));
  // Unlinking takes the status from the work and leaves it with the book.
  EXPECT_EQ(get(ann.clients.reading->bookReading(study.book_id)).status, Shelf::read);

  // The book keeps its status also if the service matches it to that work again.
  cache::Cache& cache = *ann.core.accounts.current()->cache;
  model::SyncOp match = core::sync::set_field("book", study.book_id.text(), "catalog_link",
                                              json::Value::Object{{"work_id", work.text()}});
  // The change is stamped like one of the service and applied with the cursor that the cache
  // already has, so the next pull starts where it would have started anyway.
  match.op_id = Id::random();
  match.hlc = model::Hlc{clock.unix_ms(), 1, "worker"}.text();
  cache.apply_remote({&match, 1}, cache.cursor().value_or(""));
  EXPECT_EQ(get(ann.clients.reading->bookReading(study.book_id)).status, Shelf::read);
}

TEST_F(Statuses, EndWithTheLastCopy) {
  const auto study =
      get(ann.clients.core->importFile(local::sample::write_books(folder / "books")[0], [](auto&&...) {}));
  for (int pass = 0; pass < 3; ++pass) EXPECT_EQ(sync(ann), "");
  const Id work = *get(ann.clients.core->book(study.book_id)).work_id;
  get(ann.clients.rate_read->setWorkShelf(work, Shelf::reading, WorkShelf{.audience = Audience::public_}, ""));
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "A Study in Scarlet reading ");
  get(ann.clients.core->deleteBooks({study.book_id}));
  // Bob is asked after this pass, as it is what tells the service that the last copy is gone.
  EXPECT_EQ(sync(ann), "");
  EXPECT_EQ(seen(), "");
  EXPECT_FALSE(ann.clients.rate_read->whereItStands(work, get(ann.clients.rate_read->myWorkShelf(work))));
}

}  // namespace
