// Two readers take turns at one computer, at random moments, while everything is running.
#include <gtest/gtest.h>

#include <atomic>
#include <random>

#include "core/features/sync.h"
#include "core/service/core.h"
#include "core/sync/op.h"
#include "tests/core/service/provider.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using core::Id;
using support::Visit;

namespace {

constexpr std::uint64_t now = 1'700'000'000;
// Each turn moves the clock by 15 seconds, so 60 of them cover 15 minutes, far longer than the 40
// seconds a credential lasts.
constexpr int switches = 60;

// Each thread makes its own, since every draw changes the engine and nothing locks it.
class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}
  // Gives 0 to end - 1, so end has to be at least 1.
  int below(int end) { return std::uniform_int_distribution(0, end - 1)(engine_); }
  void pause() { std::this_thread::sleep_for(std::chrono::microseconds(below(4'000))); }

 private:
  std::mt19937 engine_;
};

// The logs of the readers at the service, where an operation says in its title whose it is.
struct Logs {
  // A cursor counts places in a reader's log, so operations are only added at the end.
  core::Guarded<std::map<Id, std::vector<model::SyncOp>>> of;

  // Returns false for what it does not answer, which leaves the request to the provider: paths
  // outside /v1/sync, and requests whose reader the provider cannot tell.
  bool answer(support::Provider& provider, Visit& visit) {
    if (!visit.path.starts_with("/v1/sync")) return false;
    const Id reader = provider.reader(visit);
    if (!reader) return false;
    const std::string body = visit.body();
    auto logs = of.lock();
    auto& log = (*logs)[reader];
    if (visit.method == "POST") {
      model::PushOps push;
      json::Error error;
      EXPECT_TRUE(json::decode(body, push, error));
      for (const model::SyncOp& op : push.ops) {
        // Each edit in this test has its account's id as its value, so an operation pushed with
        // the other reader's credential shows up here.
        EXPECT_EQ(op.value, json::Value(reader.text()));
        // A push whose answer got lost may come again. Known ids are skipped, because the test
        // compares the length of the log with the number of books at the end.
        if (std::ranges::find(log, op.op_id, &model::SyncOp::op_id) == log.end()) log.push_back(op);
      }
      visit.answer(200, json::encode(model::PushResult{static_cast<std::uint32_t>(push.ops.size()), 0}));
    } else if (visit.path == "/v1/sync/snapshot") {
      // An empty snapshot at position 0, so a first load still reads the whole log.
      visit.answer(200, json::encode(model::Snapshot{{}, reader.text() + ".0"}));
    } else {
      std::size_t from = 0;
      if (const auto at = visit.query.find("cursor="); at != std::string::npos) {
        const std::string cursor = visit.query.substr(at + 7);
        EXPECT_TRUE(cursor.starts_with(reader.text())) << cursor;
        // A cursor is the reader's id, a dot and a position: one that ends in .12 skips twelve
        // operations. stoul stops at the first character that is no digit, so further parameters
        // of the query do no harm. The min keeps substr within a cursor that is too short.
        from = std::stoul(cursor.substr(std::min(cursor.size() - 1, reader.text().size() + 1)));
      }
      // The page runs to the end of the log and the new cursor is its length, so the next request
      // gets only what was added since.
      visit.answer(200, json::encode(model::SyncPage{{log.begin() + static_cast<std::ptrdiff_t>(from), log.end()},
                                                     reader.text() + "." + std::to_string(log.size())}));
    }
    return true;
  }
};

}  // namespace

TEST(Switching, NoReaderMeetsAnothersData) {
  const unsigned seed = std::random_device()();
  // Names the seed of a failed run. It repeats the random choices, but not how the threads
  // interleave.
  SCOPED_TRACE("seed " + std::to_string(seed));
  const Id readers[] = {Id::random(), Id::random()};
  const support::Folder folder;
  support::ManualClock clock;
  support::MemoryStore store;
  support::Provider provider;
  Logs logs;
  provider.follow([&](Visit& visit) { return logs.answer(provider, visit); });
  const service::Configuration configuration{provider.url(), provider.url(), folder.path, false};
  core::Guarded<std::map<Id, std::vector<Id>>> edited;  // whose books the program said it has

  {
    // This core ends with the block, before others open the same folder below.
    service::Core core(configuration, clock, store);
    const service::Credentials credentials = [&](const service::Account& account, const core::Stop& stop) {
      return core.session.fresh_credential(account, stop);
    };
    features::Sync sync(core.api, clock, core.accounts, credentials);
    std::atomic<bool> is_over = false;
    std::vector<core::Work<void>> work;
    const auto run = [&](unsigned number, std::function<void(service::Account&, const core::Stop&)> step) {
      // The number and the step are copied because the job outlives this call. All else is taken
      // by reference, so the jobs have to end before the core and the sync do.
      work.push_back(core.workers.start([&, number, step](const core::Stop& stop) {
        for (Random random(seed + number); !is_over; random.pause()) {
          // As a reader who goes away from a page in the middle of it.
          std::stop_source end;
          const std::stop_callback forward(stop, [&] { end.request_stop(); });
          // In one round of eight the step starts with a token that is already stopped.
          if (random.below(8) == 0) end.request_stop();
          try {
            // Taken once for the round, so a step stays with this reader even if another signs in
            // meanwhile. Failures and cancels are then expected and end just the round; other
            // exceptions are not caught.
            const auto account = core.accounts.current();
            if (account->id) step(*account, end.get_token());
          } catch (const core::Failure&) {
          } catch (const core::Cancelled&) {}
        }
      }));
    };
    for (unsigned i = 1; i <= 4; ++i) {
      run(i, [&](service::Account& account, const core::Stop& stop) {
        // Asked for the account of this round, not for whoever is current by now. An answer with
        // another id means that two readers were mixed up.
        const auto credential = core.session.fresh_credential(account, stop);
        EXPECT_EQ(core.api.get<model::Me>("/v1/me", credential, stop).id, *account.id);
      });
    }
    run(5, [&](service::Account& account, const core::Stop&) {
      const Id book = Id::random();
      // The book is listed only after it was recorded, so an edit that throws is not expected
      // later.
      account.cache->record({core::sync::set_field("book", book.text(), "title", account.id->text())});
      (*edited.lock())[*account.id].push_back(book);
    });
    for (unsigned i = 6; i <= 7; ++i)
      run(i, [&](service::Account&, const core::Stop& stop) { sync.pass([](model::Progress) {}, stop); });

    Random random(seed);
    for (int i = 0; i < switches; ++i) {
      if (random.below(3) == 0) {
        core.session.sign_out({});
      } else {
        // Good for two moves of the clock, 30 seconds, and run out at the third, 45, so
        // credentials also have to be renewed between sign-ins. The reader may be the same one as
        // before.
        const std::uint64_t expires_at = clock.unix_ms() / 1'000 + 40;
        core.session.adopt(provider.sign_in(readers[random.below(2)], expires_at), {}, service::SignIn::anybody, {});
      }
      random.pause();
      clock.advance(15s);
      random.pause();
    }
    // Set before the waits, as the jobs loop until they see it.
    is_over = true;
    for (const auto& each : work) each.wait({});
    core.finish();
  }

  // Each reader now signs in alone on the same folder. One pass has to send what was left waiting
  // and bring the rest, after which exactly the reader's own books are there.
  for (const Id& reader : readers) {
    service::Core core(configuration, clock, store);
    core.session.adopt(provider.sign_in(reader, clock.unix_ms() / 1'000 + 300), {}, service::SignIn::anybody, {});
    const auto account = core.accounts.current();
    features::Sync sync(core.api, clock, core.accounts, [&](const service::Account& whose, const core::Stop& stop) {
      return core.session.fresh_credential(whose, stop);
    });
    sync.pass([](model::Progress) {}, {});
    EXPECT_EQ(account->cache->pending_summary(), model::PendingSummary());
    std::size_t count = 0;
    for (const auto& [whose, books] : *edited.lock()) {
      for (const Id& book : books) {
        const bool is_there = account->cache->entity_state(book.text()).fields.contains("title");
        EXPECT_EQ(is_there, whose == reader);
        count += is_there;
      }
    }
    // Every edit reached the service once, and in the right log.
    EXPECT_EQ((*logs.of.lock())[reader].size(), count);
    // Without an edit by this reader the checks above would prove little.
    EXPECT_GT(count, 0u);
    core.finish();
  }
}
