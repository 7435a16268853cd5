// Two readers take turns at one computer, at random moments, while everything is running.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "core/base/files.h"
#include "core/features/sync/sync.h"
#include "core/service/core.h"
#include "core/service/live.h"
#include "core/sync/op.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using core::Id;
using core::Stop;

namespace {

constexpr int switches = 50;
constexpr const char* passphrase = "a long walk by the sea";

class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}
  int below(int end) { return std::uniform_int_distribution(0, end - 1)(engine_); }
  // The count of yields is drawn anew each time, from 0 to 1999, so the threads meet at different
  // points.
  void pause() {  // lets the other threads go on for a while
    for (int turns = below(2'000); turns > 0; --turns) std::this_thread::yield();
  }

 private:
  std::mt19937 engine_;
};

// A computer on which somebody may sign in.
struct Computer {
  Computer(const local::LocalService& service, const core::Clock& clock, const std::filesystem::path& folder,
           support::MemoryStore& store)
      : core({service.url(), service.issuer(), folder, false}, clock, store) {}
  // The body of the destructor runs before any member goes, so the core is finished while sync,
  // which its work may be using, still exists.
  ~Computer() { core.finish(); }

  void sign_in(const std::string& email) {
    // DPoP ties tokens to the key that proved the request, so the signer used for the grant has to
    // be the one the session goes on with.
    const auto signer = std::make_shared<auth::Dpop>(auth::DpopKey::generate(), core.clock);
    core.session.adopt(core.session.identity({})->password_grant(email, passphrase, signer.get(), {}), signer,
                       service::SignIn::anybody, {});
  }

  service::Core core;
  // Declared after core because it is built from core's members. The credential is asked for the
  // account being synced, which need not be the current one any more.
  features::Sync sync{core.api, core.clock, core.accounts, core.edits,
                      [this](const service::Account& account, const Stop& stop) {
                        return core.session.fresh_credential(account, stop);
                      }};
};

}  // namespace

TEST(Switching, NoReaderMeetsAnothersData) {
  const support::Folder folder;
  support::ManualClock clock;
  local::LocalService service(folder / "service", clock);
  service.set_token_life(40);

  std::map<Id, std::string> readers;
  // Each reader registers on a computer of their own, which is gone before the shared one starts;
  // only the id and the e-mail are kept.
  for (const std::string email : {"one@example.org", "two@example.org"}) {
    support::MemoryStore store;
    Computer computer(service, clock, folder / email, store);
    computer.core.api.send(
        {.method = "POST",
         .address = "/v1/auth/register",
         .body = api_client::json_body(model::RegisterAccount{"Reader", email, passphrase, "2026-11-22"})},
        api_client::Anonymous(), {});
    computer.sign_in(email);
    readers[*computer.core.accounts.current()->id] = email;
  }

  core::Guarded<std::map<Id, std::vector<Id>>> books;  // that the program said a reader has
  std::atomic<int> uploaded = 0;
  support::MemoryStore store;
  {
    Computer computer(service, clock, folder / "shared", store);
    service::Core& core = computer.core;
    std::atomic<bool> is_over = false;
    std::stop_source end;
    std::vector<core::Work<void>> work;
    const auto run = [&](std::function<void(service::Account&, Random&, const Stop&)> step) {
      // The step is copied because the parameter ends when run returns. The rest is held by
      // reference, so the workers must finish before this block does. The first worker is seeded
      // with seed + 1, the second with seed + 2, and the switching loop below with the seed
      // itself.
      work.push_back(core.workers.start([&, step, number = support::seed() + 1 + work.size()](const Stop&) {
        for (Random random(static_cast<unsigned>(number)); !is_over; random.pause()) {
          std::stop_source left;
          if (random.below(8) == 0) left.request_stop();  // as a reader who leaves a page while it loads
          try {
            // The account is taken before a pause, so another reader may have signed in by the
            // time the step runs. Each step must then still act for the account it was handed, or
            // fail; failures and cancellations are expected here and end only that turn.
            const auto account = core.accounts.current();
            random.pause();
            if (account->id) step(*account, random, left.get_token());
          } catch (const core::Failure&) {
          } catch (const core::Cancelled&) {}
        }
      }));
    };
    for (int i = 0; i < 4; ++i) {
      run([&](service::Account& account, Random&, const Stop& stop) {
        const auto credential = core.session.fresh_credential(account, stop);
        // The credential must speak for the account it was asked for, even when that is no longer
        // the current one.
        EXPECT_EQ(core.api.get<model::Me>("/v1/me", credential, stop).id, *account.id);
      });
    }
    run([&](service::Account& account, Random&, const Stop&) {
      const Id book = Id::random();
      // The title is the reader's id. The book is noted only after record returns, so the list
      // holds just what the program has accepted.
      account.cache->record({core::sync::set_field("book", book.text(), "title", account.id->text())});
      (*books.lock())[*account.id].push_back(book);
    });
    run([&](service::Account&, Random&, const Stop& stop) { computer.sync.pass([](model::Progress) {}, stop); });
    run([&](service::Account& account, Random& random, const Stop& stop) {
      const auto file = folder / "book.txt";
      // The text begins with the reader's id, so the files of the two readers differ. Only this
      // one worker writes the file.
      core::write_file(file, account.id->text() + std::to_string(random.below(1'000'000)));
      const auto digest = core::hash_file(file, stop);
      const auto outcome = core.uploads.upload_book(
          account, file, {digest.hash.text(), digest.size, "book.txt", "text/plain"}, [](model::Progress) {}, stop);
      (*books.lock())[*account.id].push_back(outcome.completed.book_id);
      ++uploaded;
    });
    const auto live = core.workers.start([&](const Stop&) {
      service::hear_live_events(
          core, {},
          [&](const service::LiveReport& report) {
            const auto* news = std::get_if<service::LiveNews>(&report);
            if (!news) return;
            for (const model::LiveEvent& event : news->events) {
              const auto* notice = std::get_if<model::NotificationNew>(&event);
              std::shared_ptr<service::Account> account;
              if (notice) account = core.accounts.current();
              // News may arrive after the reader it was meant for has left. The generation tells
              // one sign-in from the next, so only news of the present one is compared.
              if (!account || account->generation != news->place.generation) continue;
              EXPECT_EQ(notice->notification_id, *account->id);
            }
          },
          end.get_token());
    });

    Random random(support::seed());
    for (int i = 0; i < switches; ++i) {
      // Of the turns, about 1/4 end the session by refusing its renewal, 3/4 × 1/3 = 1/4 sign out,
      // and the other half sign in one of the two readers.
      const bool ends_by_itself = random.below(4) == 0;
      service.refuse_refresh(ends_by_itself);
      if (ends_by_itself)
        service.expire_tokens();
      else if (random.below(3) == 0)
        core.session.sign_out({});
      else
        computer.sign_in(std::next(readers.begin(), random.below(2))->second);
      random.pause();
      // Both readers are sent a notice each turn, whoever is signed in, and it carries the
      // receiver's own id so that the listener can tell whose it was.
      for (const auto& [id, email] : readers)
        service.emit(email, "notification.new", R"({"notification_id":")" + id.text() + R"(","kind":"follow"})");
      clock.advance(15s);
      random.pause();
    }
    service.refuse_refresh(false);
    // The workers end first, while tokens can be renewed again; the listener has no end of its own
    // and is stopped last, through its own stop source, which it reports as Cancelled.
    is_over = true;
    for (const auto& each : work) each.wait({});
    end.request_stop();
    EXPECT_THROW(live.wait({}), core::Cancelled);
  }

  EXPECT_GT(uploaded, 0);

  // After a restart, and on a new computer that has it all from the service.
  for (const auto& [reader, email] : readers) {
    // The shared folder is opened again with what it stored, while the "new" one has never been
    // used and gets its books through the sync pass alone.
    for (const std::string& where : {std::string("shared"), "new " + email}) {
      Computer computer(service, clock, folder / where, store);
      computer.sign_in(email);
      computer.sync.pass([](model::Progress) {}, {});
      cache::Cache& cache = *computer.core.accounts.current()->cache;
      EXPECT_EQ(cache.pending_summary(), model::PendingSummary());
      for (const auto& [whose, ids] : *books.lock()) {
        // An empty list would let the comparison below pass without proving anything.
        EXPECT_FALSE(ids.empty());
        // A book has fields here exactly when it belongs to the reader who is signed in, so both a
        // lost book and a stranger's book fail.
        for (const Id& book : ids) EXPECT_EQ(!cache.entity_state(book.text()).fields.empty(), whose == reader);
      }
    }
  }
}
