/*
 * Runs passes of features::Sync against a service played by the test. An edit recorded in one
 * computer's cache is sent by its pass and reaches another computer with that one's own pass, so
 * the order of the calls decides what is seen. Where the service has to act differently, a test
 * gives follow a function that gets the requests: true means that it has answered, false leaves
 * the request to the service. Afterwards the tests look at the cache and at the requests that were
 * made.
 */
#include "core/features/sync/sync.h"

#include <thread>

#include "core/sync/state.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/scripted_server.h"

using namespace std::chrono_literals;
using core::sync::set_field;
using support::Computer;
using support::SyncService;
using support::Visit;

namespace {

const std::string synced = "0190a0b1-0000-7000-8000-000000000001";

json::Value title(Computer& computer) { return core::sync::value_of(computer.cache().entity_state(synced), "title"); }

}  // namespace

TEST(Sync, AnEditArrivesOnTheReadersOtherComputer) {
  SyncService service;
  Computer here(service), there(service);
  here.cache().record({set_field("book", synced, "title", "Old")});
  here.pass();
  there.pass();
  EXPECT_EQ(title(there), json::Value("Old"));
  const auto changes = there.accounts.changes();

  here.cache().record({set_field("book", synced, "title", "New")});
  // The whole report is compared, so this also tells that the computer does not pull its own
  // change back.
  EXPECT_EQ(here.pass(), (interface::SyncReport{.pushed = 1}));
  EXPECT_EQ(there.pass(), (interface::SyncReport{.pulled = 1}));
  EXPECT_EQ(title(there), json::Value("New"));
  EXPECT_GT(there.accounts.changes(), changes);
}

TEST(Sync, TwoPassesRunOneAfterTheOther) {
  SyncService service;
  Computer computer(service);
  for (int i = 0; i < 3; ++i) computer.cache().record({set_field("book", synced, "title", i)});
  std::atomic<std::uint32_t> pushed = 0;
  {
    // The threads are joined where this block ends, so the sum is read after all four passes. It
    // is 3, the number of edits: none was sent twice.
    std::vector<std::jthread> passes;
    for (int i = 0; i < 4; ++i)
      passes.emplace_back([&] { pushed += computer.sync.pass([](model::Progress) {}, {}).pushed; });
  }
  EXPECT_EQ(pushed, 3u);
  EXPECT_EQ(service.keys.size(), 1u);
}

TEST(Sync, AnotherAccountEndsThePassAndGetsNothingOfIt) {
  // During each request of a first pass.
  for (const std::string_view path : {"/v1/me/device-id-salt", "/v1/sync/ops", "/v1/sync/snapshot"}) {
    SyncService service;
    service.log.push_back(set_field("book", synced, "title", "Theirs"));
    service.log[0].op_id = core::Id::random();
    service.log[0].hlc = "1700000000000-000000-other";
    Computer computer(service);
    const auto first = computer.accounts.current();
    // Gives the pass something to send, so that it gets to this path.
    if (path == "/v1/sync/ops") first->cache->record({set_field("book", synced, "title", "Ours")});
    // The other account is opened while the request is under way. The request is still served, so
    // the pass gets an answer that belongs to the account before.
    service.follow([&](Visit& visit, const auto&) {
      if (visit.path == path) computer.accounts.open(computer.folder / "other", {});
      return false;
    });
    EXPECT_EQ(computer.failure(), "the account changed; sync stopped") << path;
    EXPECT_EQ(service.requests.back().starts_with("POST") ? "/v1/sync/ops" : service.requests.back().substr(4), path);
    // The cache is now that of the new account, and nothing of the first may have got into it.
    EXPECT_TRUE(computer.cache().is_empty());
    EXPECT_EQ(computer.cache().cursor(), std::nullopt);
    EXPECT_EQ(features::device_id_salt(computer.cache()), std::nullopt);
  }
}

TEST(Sync, AWaitThatTheServiceAsksForIsKept) {
  // What the service asks for and the seconds that are kept: 3600 is cut to 900.
  const std::pair<const char*, int> cases[] = {{"120", 120}, {"3600", 900}};
  for (const auto& [asked, seconds] : cases) {
    SyncService service;
    Computer computer(service);
    service.follow([&](Visit& visit, const auto&) {
      visit.answer(503, "", {{"Retry-After", asked}});
      return true;
    });
    EXPECT_EQ(computer.failure(), "unexpected HTTP 503");
    const std::size_t requests = service.requests.size();
    // Of 120 s, 119.5 are left here, told as 119. After 119.499 s more a single millisecond is
    // left, told as 1 s, and the last advance ends the wait. Until then no request goes out.
    computer.clock.advance(500ms);
    EXPECT_EQ(computer.failure(), "the server asked us to wait; retrying in " + std::to_string(seconds - 1) + " s");
    computer.clock.advance(std::chrono::seconds(seconds) - 501ms);
    EXPECT_EQ(computer.failure(), "the server asked us to wait; retrying in 1 s");
    EXPECT_EQ(service.requests.size(), requests);
    service.follow({});
    computer.clock.advance(1ms);
    EXPECT_EQ(computer.failure(), "");
  }
}

TEST(Sync, TheSaltOfDeviceIdsIsFetchedOnceItIsSound) {
  SyncService service;
  Computer computer(service);
  const std::string sound = service.salt;
  // Too short, too long, padded, another alphabet, no base64 at all.
  for (const std::string& salt :
       {sound.substr(1), sound + "AA", sound + "=", "+" + sound.substr(1), std::string("?")}) {
    service.salt = salt;
    // An unsound salt is not stored, but it does not fail the pass either.
    EXPECT_EQ(computer.failure(), "") << salt;
    EXPECT_EQ(features::device_id_salt(computer.cache()), std::nullopt) << salt;
  }
  // Space around the salt is allowed. In URL-safe base64 _ is 63 and w is 48, bits 111111 110000,
  // so the first byte is 0xFF.
  service.salt = " _w" + sound.substr(2) + "\n";
  computer.pass();
  core::Digest expected{0xFF};
  EXPECT_EQ(features::device_id_salt(computer.cache()), expected);
  service.requests.clear();
  computer.pass();
  EXPECT_EQ(service.requests.size(), 1u);

  // In the cache the salt is 64 hex digits, capitals allowed. With 63 digits, a g or a sign it
  // counts as none.
  computer.cache().set_meta("account.device_id_salt", "FF" + std::string(62, '0'));
  EXPECT_EQ(features::device_id_salt(computer.cache()), expected);
  for (const std::string& damaged : {std::string(63, '0'), std::string(63, '0') + "g", "-" + std::string(63, '0')}) {
    computer.cache().set_meta("account.device_id_salt", damaged);
    EXPECT_EQ(features::device_id_salt(computer.cache()), std::nullopt) << damaged;
  }
}

TEST(Sync, LooksForTheBooksOfLooseHighlightsOnceTheLastOfManyHasCome) {
  SyncService service;
  Computer computer{service};
  const core::Id mark = core::Id::random(), book = core::Id::random();
  const json::Value::List names{json::Value("Jane Austen")}, authors{json::Value::Object{{"name", "Jane Austen"}}};
  computer.cache().record({core::sync::create("highlight", mark.text(),
                                              json::Value::Object{{"source", "kindle"},
                                                                  {"source_key", "1"},
                                                                  {"source_title", "Emma"},
                                                                  {"source_authors", names},
                                                                  {"text", "Handsome, clever, and rich"}})});
  service.log.push_back(core::sync::create(
      "book", book.text(),
      json::Value::Object{{"metadata", json::Value::Object{{"title", "Emma"}, {"authors", authors}}}}));
  service.log.back().op_id = core::Id::random();
  service.log.back().hlc = model::Hlc{computer.clock.unix_ms(), 0, "api"}.text();
  {
    // While this object lives, a pass brings the book in but leaves the highlight loose. The block
    // ends its life, and the next pass finds the book by title and author.
    const features::Sync::Series books(computer.sync);
    computer.pass();
    EXPECT_EQ(computer.cache().highlight(mark)->book_id, std::nullopt);
  }
  computer.pass();
  EXPECT_EQ(computer.cache().highlight(mark)->book_id, book);
}
