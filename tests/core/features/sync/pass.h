/*
 * Puts both ends of the sync exchange in one process: a service that serves a log of ops over
 * HTTP, and computers that run the sync feature against it. A request is noted first, then offered
 * to the test's script, and served from the log, the salt or the snapshot if the script leaves it
 * alone. The lock covers the handling of a request and not the fields themselves, so tests touch
 * those between passes or from within a script.
 */
#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <vector>

#include "core/features/sync/sync.h"
#include "core/model/sync/ops.h"
#include "core/sync/op.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/scripted_server.h"

namespace support {

// The service's side of sync: one log, whose cursors are places in it. Requests are answered one at a time.
class SyncService {
 public:
  std::vector<model::SyncOp> log;
  std::vector<std::string> requests;  // "POST 500", "GET /v1/sync/ops?limit=500"
  std::vector<std::string> keys;      // of the POSTs
  // Alone decides how long a page is; the limit in the request is not looked at.
  std::size_t page_size = 500;
  // Sent as it stands and not built from the log, so a test that sets it must choose a cursor that
  // fits.
  model::Snapshot snapshot{.cursor = "0"};
  std::string salt = "AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA";

  // Answers in place of the service and says so. `ops` is what a POST brings.
  using Script = std::function<bool(Visit&, const std::vector<model::SyncOp>& ops)>;
  // An empty script hands the requests back to the service.
  void follow(Script script) {  // waits for the answer on which the service is
    const auto one_at_a_time = busy_.lock();
    script_ = std::move(script);
  }

  std::string url() const { return server_.url(); }

  // The text in more is spliced in after the category as it is, so it has to bring its own leading
  // comma.
  static void refuse(Visit& visit, int status, std::string_view problem, std::string_view category,
                     const std::string& more = {}) {
    visit.answer(status, R"({"type":"https://example.org/problems/)" + std::string(problem) +
                             R"(","title":"Refused","status":)" + std::to_string(status) +
                             R"(,"detail":"so it is","category":")" + std::string(category) + "\"" + more + "}");
  }

 private:
  void answer(Visit& visit) {
    const auto one_at_a_time = busy_.lock();
    model::PushOps push;
    if (visit.method == "POST") {
      json::Error error;
      if (!json::decode(visit.body(), push, error)) return visit.answer(400, error.message);
      keys.push_back(visit.header("Idempotency-Key"));
    }
    // Noted before the script runs, so that requests which it refuses or leaves hanging count too.
    requests.push_back(visit.method == "POST" ? "POST " + std::to_string(push.ops.size())
                                              : "GET " + visit.path + (visit.query.empty() ? "" : "?" + visit.query));
    if (script_ && script_(visit, push.ops)) return;
    if (visit.method == "POST") return visit.answer(200, json::encode(take(push.ops)));
    if (visit.path == "/v1/me/device-id-salt")
      return visit.answer(200, json::encode(model::DeviceIdSalt{salt, "2026-01-01T00:00:00Z"}));
    if (visit.path == "/v1/sync/snapshot") return visit.answer(200, json::encode(snapshot));
    // "limit=500&cursor=2" gives 2, as the seven characters of "cursor=" are skipped; without a
    // cursor the log is served from its start.
    const auto cursor = visit.query.find("cursor=");
    visit.answer(200, json::encode(page(cursor == std::string::npos ? 0 : std::stoul(visit.query.substr(cursor + 7)))));
  }

  model::PushResult take(const std::vector<model::SyncOp>& ops) {
    model::PushResult result;
    for (const model::SyncOp& op : ops) {
      const bool is_known = std::ranges::find(log, op.op_id, &model::SyncOp::op_id) != log.end();
      ++(is_known ? result.duplicates : result.accepted);
      if (!is_known) log.push_back(op);
    }
    return result;
  }

  // The start must not lie past the end of the log. With 1'012 ops and pages of 500, a start of
  // 1'000 gives the last 12, the cursor 1012 and nothing more to come.
  model::SyncPage page(std::size_t from) const {
    const std::size_t end = std::min(from + page_size, log.size());
    return {{log.begin() + from, log.begin() + end}, std::to_string(end), end < log.size()};
  }

  Script script_;
  core::Guarded<int> busy_;
  // Declared last, so that it is gone before the script and the lock that its handler uses.
  ScriptedServer server_{[this](Visit& visit) { answer(visit); }};
};

// One of a reader's computers.
struct Computer {
  explicit Computer(const SyncService& service) : Computer(service.url()) {}
  // With a library that is there already, after a restart.
  explicit Computer(const std::string& url, std::uint64_t unix_ms = 1'700'000'000'000,
                    const std::filesystem::path& library = {})
      : clock(unix_ms), api(net::Client(network), clock, *net::Url::parse(url)) {
    accounts.open(library.empty() ? folder / "library" : library, reader);
  }

  cache::Cache& cache() { return *accounts.current()->cache; }
  interface::SyncReport pass(const core::Stop& stop = {}) {
    progress.clear();
    return sync.pass([this](model::Progress step) { progress.push_back(step); }, stop);
  }
  // What a pass that fails says.
  std::string failure() {
    try {
      pass();
      return "";
    } catch (const core::Failure& failure) { return failure.error().message; }
  }

  static inline const core::Id reader = core::Id::random();
  // Stands before the accounts and so outlives the library that they have open in it.
  const Folder folder;
  ManualClock clock;
  net::Network network{clock};
  const api_client::ApiClient api;
  service::Accounts accounts{clock};
  core::Workers edits{core::Workers::Order::as_asked};
  features::Sync sync{api, clock, accounts, edits,
                      [](const service::Account&, const core::Stop&) { return api_client::Bearer{"token"}; }};
  std::vector<model::Progress> progress;
};

}  // namespace support
