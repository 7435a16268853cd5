/*
 * Runs the real core and features against a local server whose answers a test sets by method and
 * path. Each request passes through serve, which first notes it for seen() and then runs the
 * script kept for it. Scripts and notes sit behind guards, as both the server's handler and the
 * test reach them. Calls are waited for through loop.
 */
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "core/features/features.h"
#include "core/model/account/account.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

namespace support {

// A signed-in reader whose service says what the test has written down, and 404 to all else:
//   desk.answer("GET /v1/social/me/profile", model::MyProfile{"ann"});
//   desk.loop.result(desk.clients.social->myProfile());
//   EXPECT_EQ(desk.seen(), "GET /v1/social/me/profile");
class ScriptedDesk {
 public:
  using Script = std::function<void(Visit&, const std::string& body)>;

  ScriptedDesk() { sign_in(); }
  ~ScriptedDesk() { core.finish(); }

  // The random id makes every call sign in a different account. The closing seen() throws away the
  // requests noted so far, so a test starts with an empty record.
  void sign_in() {  // as somebody new
    answer("GET /v1/me", model::Me{core::Id::random()});
    core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    core.session.account({});
    seen();
  }

  // The key is the method, a space and the path without its query. A second script for the same
  // key replaces the first.
  void on(const std::string& method_and_path, Script script) {
    (*scripts_.lock())[method_and_path] = std::move(script);
  }
  void fail(const std::string& request, int status, const std::string& body = "") {
    on(request, [=](Visit& visit, const std::string&) { visit.answer(status, body); });
  }
  template <class T>
  void answer(const std::string& request, const T& record) {
    fail(request, 200, json::encode(record));
  }

  // The requests since the last look, a line each and sorted: method, address, the key without its last id, "If-Match",
  // body.
  std::string seen() {
    // The exchange takes the lines and empties the record under one lock. Sorting makes the result
    // independent of the order in which parallel requests arrive.
    std::vector<std::string> lines = std::exchange(*seen_.lock(), {});
    std::ranges::sort(lines);
    std::string all;
    for (const std::string& line : lines) all += (all.empty() ? "" : "\n") + line;
    return all;
  }

  // What the reader is told; empty when it succeeds.
  template <class T>
  std::string failure(core::Call<T> call) {
    const core::Result<T> result = loop.result(std::move(call));
    if (result) return "";
    const core::CoreError& error = result.error();
    return error.issues.empty() ? error.message : error.issues[0].field + ": " + error.issues[0].message;
  }

 private:
  void serve(Visit& visit) {
    const std::string request = visit.method + " " + visit.path, body = visit.body();
    const std::string key = visit.header("Idempotency-Key"), version = visit.header("If-Match");
    // A UUID is 36 characters long, so cutting that many off the end leaves the part of the key
    // that a test can predict.
    seen_.lock()->push_back(request + (visit.query.empty() ? "" : "?" + visit.query) +
                            (key.empty() ? "" : " key " + key.substr(0, key.size() - 36)) +
                            (version.empty() ? "" : " if " + version) + (body.empty() ? "" : " " + body));
    // The script is copied out, so the lock is free again while it runs. A request without a
    // script yields an empty function here, and so the 404.
    const Script script = (*scripts_.lock())[request];
    script ? script(visit, body) : visit.answer(404);
  }

  core::Guarded<std::map<std::string, Script>> scripts_;
  core::Guarded<std::vector<std::string>> seen_;

 public:
  TestLoop loop;
  ManualClock clock;
  Folder folder;
  ScriptedServer server{[this](Visit& visit) { serve(visit); }};
  MemoryStore store;
  // Members are built in the order they are declared: the core needs the server's address, the
  // folder, the clock and the store, and the features need the core.
  service::Core core{{server.url(""), server.url("/id"), folder / "data", false}, clock, store};
  features::Features features{core};
  const interface::Clients& clients = features.clients();
};

}  // namespace support
