/*
 * Runs the pushing half of a pass and checks that edits arrive once, in order and under stable
 * keys and stamps, whatever the service answers. A test queues edits in the cache, steers the
 * service with a script and compares the report, the sizes of the batches, their keys and what is
 * left in the queue. A refusal that may lie with an edit has its batch halved until the culprit
 * stands alone and is parked; other refusals end the push and leave the queue as it was. A
 * highlight whose key is taken is settled within the pass.
 */
#include <algorithm>
#include <random>
#include <set>

#include "tests/core/features/sync/pass.h"
#include "tests/support/scripted_server.h"
#include "tests/support/seed.h"

using core::sync::create;
using core::sync::set_field;
using model::Progress;
using model::SyncOp;
using support::Computer;
using support::SyncService;
using support::Visit;

namespace {

const std::string pushed = "0190a0b1-0000-7000-8000-000000000001";

struct Push : testing::Test {
  SyncService service;
  Computer computer{service};

  // Numbers the titles, so that a test can tell by its title which edit was sent, refused or
  // parked.
  void edit(int count) {
    std::vector<SyncOp> edits;
    for (int i = 0; i < count; ++i) edits.push_back(set_field("book", pushed, "title", std::to_string(i)));
    computer.cache().record(std::move(edits));
  }
  std::vector<std::string> posts() const {
    std::vector<std::string> found;
    for (const std::string& request : service.requests)
      if (request.starts_with("POST")) found.push_back(request);
    return found;
  }
  // Refuses every batch that holds one of these titles.
  void refuse(const std::set<std::string>& titles, int status = 400) {
    // Copies the titles, since the script outlives this call and the set may be a temporary. The
    // values have to be texts. A GET brings no ops and so is let through.
    service.follow([=](Visit& visit, const std::vector<SyncOp>& ops) {
      const bool is_refused =
          std::ranges::any_of(ops, [&](const SyncOp& op) { return titles.contains(*op.value.text()); });
      if (is_refused) visit.answer(status);
      return is_refused;
    });
  }
};

}  // namespace

TEST_F(Push, ManyEditsGoOutInBatches) {
  edit(1'200);
  EXPECT_EQ(computer.pass(), (interface::SyncReport{.pushed = 1'200}));
  EXPECT_EQ(posts(), (std::vector<std::string>{"POST 500", "POST 500", "POST 200"}));
  using enum Progress::Phase;
  // A step comes before each batch and tells how many edits are through by then. The pull reports
  // 0 although the log is full, because the computer's own edits don't count as pulled.
  EXPECT_EQ(computer.progress, (std::vector<Progress>{{pushing, 0, 1'200},
                                                      {pushing, 500, 1'200},
                                                      {pushing, 1'000, 1'200},
                                                      {pulling, 0, {}},
                                                      {pulling, 0, {}},
                                                      {pulling, 0, {}},
                                                      {done, 0, {}}}));
  for (int i = 0; i < 1'200; ++i) ASSERT_EQ(service.log[i].value, json::Value(std::to_string(i)));
}

TEST_F(Push, OneBadEditAmongManyCostsFewRequests) {
  edit(500);
  refuse({"333"});
  const auto report = computer.pass();
  EXPECT_EQ(report.pushed, 499u);
  EXPECT_EQ(report.parked, 1u);
  // One request for the whole batch and two for each halving: 500, 250, 125, 63, 32, 16, 8, 4, 2,
  // 1 makes nine halvings, so 1 + 2 * 9 = 19 at worst.
  EXPECT_LE(posts().size(), 19u);
  EXPECT_EQ(
      computer.cache().pending_summary(),
      (model::PendingSummary{0, 1, "Quarrendel's service didn't accept this. Try again, or look for an update."}));
}

TEST_F(Push, ExactlyWhatIsRefusedIsParked) {
  std::mt19937 random(support::seed());
  for (const int status : {400, 413, 422}) {
    std::set<std::string> refused;
    // Numbers may be drawn twice, so the set can hold fewer than 30; what follows counts by its
    // size.
    for (int i = 0; i < 30; ++i) refused.insert(std::to_string(random() % 200));
    edit(200);
    refuse(refused, status);
    const auto report = computer.pass();
    EXPECT_EQ(report.parked, refused.size());
    EXPECT_EQ(report.pushed, 200 - refused.size());
    service.follow({});
    // Puts the parked edits back into the queue, where their titles can be read. Each must take
    // one title out of the set, and none may be left over.
    EXPECT_EQ(computer.cache().retry_parked(), refused.size());
    for (const SyncOp& op : computer.cache().pending_batch(500).ops) EXPECT_EQ(refused.erase(*op.value.text()), 1u);
    EXPECT_EQ(refused.size(), 0u);
    // Sends them now that nothing is refused, so that the next status starts with an empty queue.
    computer.pass();
  }
}

TEST_F(Push, ARefusedBatchIsHalvedUnderNewKeys) {
  edit(4);
  refuse({"2"});
  computer.pass();
  // The edits 0 to 3 are refused, 0 and 1 pass, 2 and 3 are refused, 2 alone is refused and
  // parked, 3 passes. The generation of 3 below matches the three refusals.
  EXPECT_EQ(posts(), (std::vector<std::string>{"POST 4", "POST 2", "POST 2", "POST 1", "POST 1"}));
  EXPECT_EQ(std::set(service.keys.begin(), service.keys.end()).size(), 5u);
  EXPECT_EQ(computer.cache().push_generation(), 3u);
}

TEST_F(Push, ABatchWhoseAnswerWasLostIsKnownByItsKey) {
  edit(2);
  service.follow([&](Visit& visit, const std::vector<SyncOp>& ops) {
    if (ops.empty()) return false;
    // The service takes the edits, but the computer gets no usable answer and can't know that.
    service.log = ops;
    visit.write("");
    return true;
  });
  EXPECT_TRUE(computer.failure().starts_with("network: "));
  service.follow({});
  // The same batch goes out again under the same key. The service finds both op ids in its log and
  // reports duplicates, and the log doesn't grow.
  EXPECT_EQ(computer.pass().push_duplicates, 2u);
  ASSERT_GE(service.keys.size(), 2u);
  EXPECT_EQ(std::set(service.keys.begin(), service.keys.end()).size(), 1u);
  EXPECT_EQ(service.keys[0].size(), 37u);
}

// Else others, who have it with its first stamp, would put it after a later edit.
TEST_F(Push, AnEditWhoseAnswerWasLostKeepsItsStampThoughTheClockFallsBack) {
  edit(1);
  computer.pass();
  service.log.clear();
  computer.clock.advance(std::chrono::hours(1));
  edit(1);
  service.follow([&](Visit& visit, const std::vector<SyncOp>& ops) {
    if (!visit.path.starts_with("/v1/sync")) return false;
    // Keeps the edit as it was first sent, which is the form that others would have pulled. Later
    // attempts fail without changing it.
    if (service.log.empty()) service.log = ops;
    visit.write("");
    return true;
  });
  EXPECT_NE(computer.failure(), "");
  // Opens the same library with a clock that is years behind the stamp of the queued edit.
  Computer slow(service.url(), 1'600'000'000'000, computer.folder / "library");
  EXPECT_NE(slow.failure(), "");
  slow.cache().record({set_field("book", pushed, "title", "Later")});
  service.follow({});
  EXPECT_EQ(slow.failure(), "");
  ASSERT_EQ(service.log.size(), 2u);
  // The first edit is still there with its old stamp, and the one made under the slow clock has to
  // be stamped after it all the same.
  EXPECT_LT(service.log[0].hlc, service.log[1].hlc);
}

// Whatever is not about the edits themselves leaves them in the queue.
TEST_F(Push, OtherRefusalsEndThePush) {
  // The pull still goes ahead where the refusal concerns the push, as with a full quota or a clock
  // that is off. It doesn't where the answer is a web page, asks for a wait, can't be decoded, or
  // is a 401 or 500. The status alone doesn't decide: a bare 413 has the batch halved, one with
  // quota_exceeded doesn't.
  const struct {
    std::function<void(Visit&)> answer;
    bool is_pulled;
    std::string message;
  } cases[] = {
      {[](Visit& visit) { visit.answer(409); }, true, "unexpected HTTP 409"},
      {[](Visit& visit) { visit.answer(403); }, true, "unexpected HTTP 403"},
      {[](Visit& visit) { SyncService::refuse(visit, 402, "storage", "quota_exceeded"); }, true, "Refused: so it is"},
      {[](Visit& visit) { SyncService::refuse(visit, 413, "storage", "quota_exceeded"); }, true, "Refused: so it is"},
      {[](Visit& visit) { SyncService::refuse(visit, 400, "clock-skew", "invalid_input"); }, true, "Refused: so it is"},
      {[](Visit& visit) {
         // The type says nothing here, which leaves the title to tell that the clock is at fault
         // and not an edit. There is no detail, so the message ends after the colon.
         visit.answer(400, R"({"type":"x","title":"hlc is 400000 ms ahead of the server clock","status":400,)"
                           R"("category":"invalid_input"})");
       },
       true, "hlc is 400000 ms ahead of the server clock: "},
      {[](Visit& visit) { visit.answer(404, "<html>"); }, false, "unexpected HTTP 404"},
      {[](Visit& visit) { visit.answer(400, "\r\n<!DOCTYPE html><h1>Bad Request</h1>"); }, false,
       "unexpected HTTP 400"},
      {[](Visit& visit) { visit.answer(422, "Blocked", {{"Content-Type", "text/HTML; charset=utf-8"}}); }, false,
       "unexpected HTTP 422"},
      {[](Visit& visit) { visit.answer(400, "", {{"Retry-After", "60"}}); }, false, "unexpected HTTP 400"},
      {[](Visit& visit) { visit.answer(401); }, false, "unexpected HTTP 401"},
      {[](Visit& visit) { visit.answer(500); }, false, "unexpected HTTP 500"},
      {[](Visit& visit) { visit.answer(200, "{}"); }, false,
       "could not decode response: missing field `accepted` at line 1 column 2"},
  };
  // Queued once for all cases, since each must leave the three edits as they were.
  edit(3);
  for (const auto& [answer, is_pulled, message] : cases) {
    service.requests.clear();
    service.follow([&](Visit& visit, const std::vector<SyncOp>& ops) {
      if (!ops.empty()) answer(visit);
      return !ops.empty();
    });
    // A new entity for each case, so that its fields show whether this very pass pulled.
    SyncOp theirs = set_field("book", core::Id::random().text(), "title", "Theirs");
    theirs.op_id = core::Id::random();
    theirs.hlc = "1700000000000-000000-other";
    service.log.push_back(theirs);
    const auto changes = computer.accounts.changes();
    EXPECT_EQ(computer.failure(), message);
    // A single request: the batch is neither halved nor sent again within the pass.
    EXPECT_EQ(posts(), std::vector<std::string>{"POST 3"}) << message;
    EXPECT_EQ(computer.cache().entity_state(theirs.entity_id).fields.empty(), !is_pulled) << message;
    EXPECT_EQ(computer.accounts.changes() > changes, is_pulled) << message;
    EXPECT_EQ(computer.cache().pending_summary(), (model::PendingSummary{.queued = 3})) << message;
    computer.clock.advance(std::chrono::minutes(1));
  }
}

TEST_F(Push, AStopDuringARequestKeepsItsEdits) {
  edit(1);
  std::stop_source stop;
  service.follow([&](Visit& visit, const std::vector<SyncOp>& ops) {
    if (ops.empty()) return false;
    stop.request_stop();
    // Returns once the computer hangs up, so the test ends only if the stop breaks off a request
    // that is under way. The service hasn't logged the edit, and the next pass counts it as pushed
    // and not as a duplicate.
    visit.wait_until_closed();
    return true;
  });
  EXPECT_THROW(computer.pass(stop.get_token()), core::Cancelled);
  service.follow({});
  EXPECT_EQ(computer.pass().pushed, 1u);
}

// Another computer has made a highlight that begins at the same place.
TEST_F(Push, AHighlightWhoseKeyIsTakenGoesOnUnderTheOtherIdOrBesideIt) {
  const std::string known = "0190a0b1-0000-7000-8000-000000000002";
  const auto made = [](const std::string& entity, const char* text, const char* title) {
    return create(
        "highlight", entity,
        json::Value::Object{{"source", "device"}, {"source_key", "k1"}, {"text", text}, {"source_title", title}});
  };
  SyncOp theirs = made(known, "So it goes.", "Road: One");
  theirs.op_id = core::Id::random();
  theirs.hlc = "1700000000000-000000-other";
  service.log = {theirs};
  service.follow([&](Visit& visit, const std::vector<SyncOp>& ops) {
    // Refuses the key under any id but the known one, again and again. A highlight that stays on
    // its own can therefore get through only without this key.
    const auto taken = std::ranges::find_if(
        ops, [&](const SyncOp& op) { return op.entity_id != known && op.value["source_key"] == json::Value("k1"); });
    if (taken == ops.end()) return false;
    SyncService::refuse(visit, 409, "source-key-conflict", "conflict",
                        R"(,"op_id":")" + taken->op_id.text() + R"(","existing_entity_id":")" + known + "\"");
    return true;
  });
  // The first text differs from the known one by a full stop and counts as the same highlight.
  // Another text, or an empty one from another source, makes a highlight of its own.
  for (const auto& [text, title, is_same] :
       {std::tuple("So it goes", "Road: One", true), {"Poo-tee-weet?", "Road: One", false}, {"", "Road: Two", false}}) {
    const std::string own = core::Id::random().text();
    // The note is queued under the own id behind the highlight and has to follow it: it is the
    // last op in the log, under the known id if the two are the same.
    computer.cache().record({made(own, text, title), set_field("highlight", own, "note", text)});
    const auto report = computer.pass();
    EXPECT_EQ(report.repointed, 1u);
    EXPECT_EQ(report.pending + report.parked, 0u);
    EXPECT_EQ(service.log.back().entity_id, is_same ? known : own);
    EXPECT_EQ(service.log.back().value, json::Value(text));
    const auto highlight = computer.cache().highlight(core::Id::parse(own));
    // Where the two are the same, the own id is gone from the cache, and the text below is
    // compared with itself.
    EXPECT_EQ(highlight.has_value(), !is_same);
    EXPECT_EQ(highlight.value_or(model::Highlight{.text = text}).text, text);
  }
}
