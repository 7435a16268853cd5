/*
 * Checks how rating a work or moving it to a shelf changes two places: the social service, played
 * by scripted handlers, and the library in the reader's account. A test scripts the answers, calls
 * rateAndMarkRead or setWorkShelf through the desk's clients, and reads the library back through
 * reading_entries, workReads or the cache. rate_and_mark_read does this against a small model of
 * the service and harms one numbered request. Where the outcome depends on earlier reads, they are
 * put into the library first. The last test scripts no request and compares whereItStands with a
 * table.
 */
#include "core/features/reading/shelved_works.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/state.h"
#include "tests/core/features/scripted_desk.h"

namespace features {
namespace {

using core::Id;
using model::Shelf;
using model::WorkShelf;
using support::Visit;

// What the service holds of one work, and what happens to its nth request.
struct Held {
  // In half stars, as it is filled from half_stars of a PUT: 7 is three and a half. Empty means
  // not rated, which a GET answers with 404.
  std::optional<int> stars;
  std::optional<Shelf> shelf;
  std::optional<std::string> day;
  bool operator==(const Held&) const = default;
};
// A refused request gets 422 and a broken one 503, and neither touches what the service holds.
// With cancelled the caller gives up, yet the request itself is still carried out and answered as
// usual.
enum class Harm { refused, broken, cancelled };

template <class T>
T decoded(const std::string& body) {
  // A body that cannot be decoded fails the test without ending it, so the caller still gets a
  // record, with whatever decode left in it.
  T record;
  json::Error error;
  EXPECT_TRUE(json::decode(body, record, error)) << error.message;
  return record;
}

// Runs one rateAndMarkRead to its end against a service that starts out with the state in before,
// and returns what the service holds afterwards. The number harmed counts requests from one, over
// both addresses and all methods; 0, or a number past the last request, harms none.
Held rate_and_mark_read(support::ScriptedDesk& desk, const Id& work, const Held& before, Harm harm, int harmed) {
  core::Guarded<Held> state(before);
  std::atomic<int> requests = 0;
  const auto caller = std::make_shared<core::Caller>(desk.loop);
  const auto serve = [&](Visit& visit, const std::string& body) {
    if (++requests == harmed) {
      // Returns before the state is touched, so a harmed write leaves no trace at the service.
      if (harm != Harm::cancelled) return visit.answer(harm == Harm::refused ? 422 : 503);
      // The stop comes while this request is still unanswered, so the caller has given up before
      // the result can reach it.
      caller->stop.request_stop();
    }
    // Left empty it becomes a 404, while an empty string is a 200 without a body. That tells a
    // rating just deleted from one that is missing.
    std::optional<std::string> answer;
    {
      // The lock ends with this block, before the answer goes out.
      auto held = state.lock();
      if (visit.path.ends_with("/my-rating")) {
        if (visit.method == "PUT") held->stars = decoded<model::PutRating>(body).half_stars;
        if (visit.method == "DELETE") held->stars.reset(), answer = "";
        if (held->stars) answer = json::encode(model::RatingView{work, {work, "Emma"}, {}, std::uint8_t(*held->stars)});
      } else {
        if (visit.method == "PUT") {
          const auto put = decoded<model::PutReadingStatus>(body);
          // The day is replaced together with the shelf, so a PUT without finished_on clears it.
          held->shelf = put.shelf, held->day = put.finished_on;
        }
        if (held->shelf) answer = json::encode(model::ReadingStatus{{work, "Emma"}, *held->shelf, {}, held->day});
      }
    }
    visit.answer(answer ? 200 : 404, answer.value_or(""));
  };
  // One handler serves all six combinations, so its counter sees every request in turn, whichever
  // address it goes to.
  for (const std::string method : {"GET", "PUT", "DELETE"})
    for (const char* const what : {"/my-rating", "/my-status"})
      desk.on(method + " /v1/social/works/" + work.text() + what, serve);

  bool has_ended = false;
  // The callback notes the end whatever the result is; the tests judge by what the service and the
  // library hold.
  desk.clients.rate_read->rateAndMarkRead(work, {}, 7, "2024-02-29", "2024-03-01").start(caller, [&](const auto&) {
    has_ended = true;
  });
  desk.loop.until([&] { return has_ended; });

  // After a cancel the operation goes on, for as long as it holds the account.
  desk.loop.until([&] { return desk.core.accounts.current().use_count() <= 2; });
  // The handler refers to locals of this function, so it may return only after the wait above,
  // when the operation has let go of the account.
  return *state.lock();
}

// The rating goes out as request 3 and the status as request 4. A rating that is refused or broken
// changes nothing. A refused status takes the rating back to the earlier 4 or, where there was
// none, to no stars, which in this model takes a DELETE. A broken status keeps the 7 and stays
// owed, while the library is already written. A cancel holds up neither write.
TEST(RateAndMarkRead, GoesForwardUnlessTheServiceRefusesAWrite) {
  const Held after{7, Shelf::read, "2024-02-29"};
  // Nothing held, a rated work still being read, and one read on another day. The last shows that
  // the old day gives way on success and is still there after a refusal.
  for (const Held& before : {Held{}, Held{4, Shelf::reading}, Held{4, Shelf::read, "2020-01-01"}}) {
    for (const Harm harm : {Harm::refused, Harm::broken, Harm::cancelled}) {
      for (int harmed = 3; harmed <= 5; ++harmed) {  // the two writes, and none
        SCOPED_TRACE(testing::Message() << "harm " << int(harm) << " at request " << harmed);
        support::ScriptedDesk desk;
        const Id work = Id::random();
        const Held now = rate_and_mark_read(desk, work, before, harm, harmed);
        const bool is_owed = harm == Harm::broken && harmed == 4;  // the status, which the next sync brings
        const bool goes_through = harmed == 5 || harm == Harm::cancelled || is_owed;
        // For example, Held{4, reading} with a 503 at request 4 ends as Held{7, reading}.
        EXPECT_TRUE(now == (is_owed ? Held{7, before.shelf, before.day} : goes_through ? after : before));

        const auto entries = reading_entries(*desk.core.accounts.current());
        // ASSERT rather than EXPECT, since entries[0] is read below.
        ASSERT_EQ(entries.size(), goes_through ? 1u : 0u);
        if (!goes_through) continue;
        EXPECT_EQ(entries[0].title, "Emma");
        // A time follows the day in finished_at, so only its beginning is compared.
        EXPECT_TRUE(entries[0].reading.finished_at.value_or("").starts_with("2024-02-29"));
      }
    }
  }
}

// The earlier rating is needed to undo the new one if the status is refused. When it cannot be
// read, the operation has to fail before its first PUT.
TEST(RateAndMarkRead, WritesNothingWhenWhatWasBeforeCannotBeRead) {
  support::ScriptedDesk desk;
  const Id work = Id::random();
  desk.fail("GET /v1/social/works/" + work.text() + "/my-rating", 500);
  EXPECT_NE(desk.failure(desk.clients.rate_read->rateAndMarkRead(work, {}, 7, {}, "2024-03-01")), "");
  EXPECT_FALSE(desk.seen().contains("PUT"));
}

// A rating must not turn abandoned into read: the stars change, the shelf stays and the library
// gets no entry. No request has the number 0, so the Harm passed here has no effect.
TEST(RateAndMarkRead, OnlyRatesWhatWasAbandoned) {
  support::ScriptedDesk desk;
  const Held now = rate_and_mark_read(desk, Id::random(), {{}, Shelf::abandoned}, {}, 0);
  EXPECT_TRUE((now == Held{7, Shelf::abandoned}));
  EXPECT_TRUE(reading_entries(*desk.core.accounts.current()).empty());
}

// The second argument names a copy, here by a random id that the library does not have. The
// service has accepted both writes by then, so the missing copy must not become a failure.
TEST(RateAndMarkRead, SucceedsThoughTheLibraryLacksTheBook) {
  support::ScriptedDesk desk;
  const Id work = Id::random();
  const std::string address = "PUT /v1/social/works/" + work.text();
  desk.answer(address + "/my-rating", model::RatingView{work, {work}, {}, 7});
  desk.answer(address + "/my-status", model::ReadingStatus{{work}, Shelf::read});
  EXPECT_EQ(desk.failure(desk.clients.rate_read->rateAndMarkRead(work, Id::random(), 7, {}, "2024-03-01")), "");
}

// The call gives no day, which has to clear the stored 2023-11-14, not keep it or put 2023-11-15,
// the last argument, in its place.
TEST(RateAndMarkRead, ForgetsADayThatTheReaderDoesNotRemember) {
  support::ScriptedDesk desk;
  const Id work = Id::random();
  const auto account = desk.core.accounts.current();
  shelve_work(*account, desk.clock, work, Shelf::read, "2023-11-14", {"Emma"});
  const std::string address = "PUT /v1/social/works/" + work.text();
  desk.answer(address + "/my-rating", model::RatingView{work, {work}, {}, 7});
  desk.answer(address + "/my-status", model::ReadingStatus{{work}, Shelf::read});
  EXPECT_EQ(desk.failure(desk.clients.rate_read->rateAndMarkRead(work, {}, 7, {}, "2023-11-15")), "");
  const model::BookReading reading = reading_entries(*account).at(0).reading;
  EXPECT_EQ(reading.status, Shelf::read);
  EXPECT_EQ(reading.finished_at, std::nullopt);
}

// The removal falls between the rating request and its answer, when the operation has already
// begun with 2022-02-02, the day of the read that goes. It must neither bring that read back nor
// move the one of 2020 to its day.
TEST(RateAndMarkRead, LeavesTheOtherReadsAloneWhenTheLastOneIsRemovedMeanwhile) {
  support::ScriptedDesk desk;
  const Id work = Id::random();
  const auto add = [&](const char* day) {
    EXPECT_EQ(desk.failure(desk.clients.reading_sessions->addReadingSession(work, {}, day, "Emma", {})), "");
  };
  add("2020-01-01"), add("2022-02-02");
  // The newest read comes first, so this is the one of 2022-02-02.
  const auto last = desk.clients.reading_sessions->workReads(work)->reads.at(0).session_id.value_or(Id());

  std::atomic<bool> is_rating = false, is_removed = false;
  const std::string address = "PUT /v1/social/works/" + work.text();
  desk.on(address + "/my-rating", [&](Visit& visit, const std::string&) {
    // Tells the test that the request has come, then holds the answer back until the read is gone.
    // Meanwhile the test goes on in its own thread, hence the atomics.
    is_rating = true;
    is_removed.wait(false);
    visit.answer(200, json::encode(model::RatingView{work, {work}, {}, 7}));
  });
  desk.answer(address + "/my-status", model::ReadingStatus{{work}, Shelf::read, {}, "2022-02-02"});
  bool has_ended = false;
  // Started by hand and not through desk.failure, because the test has to act before the answer
  // comes.
  desk.clients.rate_read->rateAndMarkRead(work, {}, 7, "2022-02-02", "2023-03-01")
      .start(std::make_shared<core::Caller>(desk.loop), [&](const auto&) { has_ended = true; });
  desk.loop.until([&] { return is_rating.load(); });
  EXPECT_EQ(desk.failure(desk.clients.reading_sessions->removeReadingSession(work, last)), "");
  // The flag is set before the notice, since wait(false) returns only once it finds another value.
  is_removed = true, is_removed.notify_all();
  desk.loop.until([&] { return has_ended; });

  const auto left = desk.clients.reading_sessions->workReads(work)->reads;
  ASSERT_EQ(left.size(), 1u);
  EXPECT_EQ(left[0].finished_on, "2020-01-01");
}

// The work was last read on 2022-02-02 in another copy, and that day is passed along with the id
// of the older one. The older copy must keep its own day and not take over that of the work.
TEST(RateAndMarkRead, KeepsTheDayOnWhichAnOlderCopyWasRead) {
  support::ScriptedDesk desk;
  const Id work = Id::random(), older = Id::random();
  std::vector<model::SyncOp> ops;
  for (const auto& [copy, day] : {std::pair(older, "2020-01-01"), {Id::random(), "2022-02-02"}}) {
    ops.push_back(
        core::sync::create("book", copy.text(),
                           json::Value::Object{{"catalog_link", json::Value::Object{{"work_id", work.text()}}},
                                               {"reading_status", "read"},
                                               {"finished_at", std::string(day) + "T12:00:00Z"}}));
    ops.back().op_id = Id::random();
    // The size is 1 for the older copy and 2 for the other, so the second operation is a
    // millisecond later.
    ops.back().hlc = model::Hlc{1'700'000'000'000 + ops.size(), 1, "service"}.text();
  }
  desk.core.accounts.current()->cache->apply_remote(ops, "1");
  const std::string address = "PUT /v1/social/works/" + work.text();
  desk.answer(address + "/my-rating", model::RatingView{work, {work}, {}, 7});
  desk.answer(address + "/my-status", model::ReadingStatus{{work}, Shelf::read, {}, "2022-02-02"});
  EXPECT_EQ(desk.failure(desk.clients.rate_read->rateAndMarkRead(work, older, 7, "2022-02-02", "2023-03-01")), "");
  const auto copy = desk.core.accounts.current()->cache->entity_state(older.text());
  EXPECT_EQ(core::sync::text_of(copy, "finished_at"), "2020-01-01T12:00:00Z");
}

TEST(SetWorkShelf, TellsTheLibraryOfTheReaderWhoAskedAndNobodyElse) {
  for (const bool is_late : {false, true}) {  // the answer comes when the next reader has signed in
    SCOPED_TRACE(is_late);
    support::ScriptedDesk desk;
    const Id work = Id::random();
    // Taken before the request, because current() gives the next reader's account once sign_in has
    // run.
    const auto first = desk.core.accounts.current();
    desk.on("PUT /v1/social/works/" + work.text() + "/my-status", [&](Visit& visit, const std::string&) {
      if (is_late) desk.sign_in();
      visit.answer(200, json::encode(model::ReadingStatus{{work, "Emma"}, Shelf::want_to_read}));
    });
    EXPECT_EQ(desk.failure(desk.clients.rate_read->setWorkShelf(work, Shelf::want_to_read, {}, "2024-03-01")), "");
    const auto entries = reading_entries(*first);
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].title, "Emma");
    // Without a change of reader the current account is still the first one, whose library does
    // have the entry.
    if (!is_late) continue;
    EXPECT_EQ(desk.seen(), "");
    EXPECT_TRUE(reading_entries(*desk.core.accounts.current()).empty());
  }
}

// The library still says reading, though the e-reader reached the end on 2023-11-10. whereItStands
// already gives that day, and finishing the book with 2023-11-14 as the last argument must store
// the 10th.
TEST(SetWorkShelf, FinishesABookOnTheDayOnWhichAnEReaderCameToItsEnd) {
  support::ScriptedDesk desk;
  const Id work = Id::random(), book = Id::random();
  const model::ReadingProgress end{
      .percent = 100, .reached_end = true, .source = "kobo", .updated_at = "2023-11-10T12:00:00Z"};
  model::SyncOp op =
      core::sync::create("book", book.text(),
                         json::Value::Object{{"catalog_link", json::Value::Object{{"work_id", work.text()}}},
                                             {"reading_status", "reading"},
                                             {"started_at", "2023-11-01T12:00:00Z"},
                                             {core::sync::progress_field("kobo"), json::to_value(end)}});
  op.op_id = Id::random(), op.hlc = model::Hlc{1'700'000'000'000, 1, "service"}.text();
  desk.core.accounts.current()->cache->apply_remote({&op, 1}, "1");
  EXPECT_EQ(desk.clients.rate_read->whereItStands(work, {}), (WorkShelf{Shelf::reading, "2023-11-10"}));

  desk.on("PUT /v1/social/works/" + work.text() + "/my-status", [&](Visit& visit, const std::string& body) {
    const auto put = decoded<model::PutReadingStatus>(body);
    // Sends back the shelf and the day it was given, so the answer brings in no day of its own.
    visit.answer(200, json::encode(model::ReadingStatus{{work, "Emma"}, put.shelf, {}, put.finished_on}));
  });
  EXPECT_EQ(desk.failure(desk.clients.rate_read->setWorkShelf(work, Shelf::read, {}, "2023-11-14")), "");
  EXPECT_EQ(desk.clients.reading_sessions->workReads(book)->reads.at(0).finished_on, "2023-11-10");
}

// A copy without reading_status leaves the word to the service. One whose reading_status is there
// but null stands on no shelf, whatever the service says.
TEST(WorkShelf, StandsWhereTheLibrarySaysElseWhereTheServiceDoes) {
  support::ScriptedDesk desk;
  const WorkShelf wish{Shelf::want_to_read, {}, model::Audience::public_}, read{Shelf::read, "2020-02-02"};
  // The third case takes shelf and day from the library but the audience from the service. In the
  // fourth both say read, and the service fills in the missing day. In the fifth, 2093 lies ahead
  // of the desk's clock and becomes 2023-11-14. In the last the work is being read, so neither the
  // old finished_at nor the service's day counts.
  const struct {
    json::Value::Object library;  // fields of the copy
    std::optional<WorkShelf> said, stands;
  } cases[] = {
      {{}, wish, wish},
      {{{"reading_status", {}}}, wish, {}},
      {{{"reading_status", "read"}, {"finished_at", "2023-01-02T12:00:00Z"}},
       wish,
       WorkShelf{Shelf::read, "2023-01-02", model::Audience::public_}},
      {{{"reading_status", "read"}}, read, read},
      {{{"reading_status", "read"}, {"finished_at", "2093-01-02T12:00:00Z"}}, {}, WorkShelf{Shelf::read, "2023-11-14"}},
      {{{"reading_status", "reading"}, {"finished_at", "2023-01-02T12:00:00Z"}}, read, WorkShelf{Shelf::reading}},
  };
  for (const auto& [library, said, stands] : cases) {
    SCOPED_TRACE(&library - &cases[0].library);
    // All cases go into one library, so each needs a work and a book of its own.
    const Id work = Id::random();
    std::vector<model::SyncOp> ops;
    const auto add = [&](model::SyncOp op) {
      // Both operations get the same time, which decides nothing here because they set different
      // fields.
      op.op_id = Id::random(), op.hlc = model::Hlc{1'700'000'000'000, 1, "service"}.text(), ops.push_back(op);
    };
    const std::string book = Id::random().text();
    add(core::sync::create("book", book, library));
    add(core::sync::set_field("book", book, "catalog_link",
                              json::to_value(model::CatalogLinkValue{.edition_id = work, .work_id = work})));
    desk.core.accounts.current()->cache->apply_remote(ops, "1");
    EXPECT_EQ(desk.clients.rate_read->whereItStands(work, said), stands);
  }
}

}  // namespace
}  // namespace features
