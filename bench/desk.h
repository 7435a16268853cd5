/*
 * Sets up a whole core with a signed-in session, a scripted server in place of the service and a
 * folder of its own, so that a benchmark can call the clients as the app would.
 */
#pragma once
#include "core/features/features.h"
#include "core/model/account/session.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

namespace bench {

struct SignedIn : support::MemoryStore {
  explicit SignedIn(const core::Clock& clock) {
    // Milliseconds become seconds here; 86,400 more give the token a day.
    const model::TokenSet token{.access_token = "token", .expires_at = clock.unix_ms() / 1'000 + 86'400};
    session = json::encode(model::StoredSession{token, {}, core::Id::random()});
  }
};

// The whole core for a signed-in reader whose service is `answer`.
struct Desk {
  explicit Desk(support::ScriptedServer::Script answer) : server(std::move(answer)) {}
  // Runs while the server, folder and tokens that the core uses still exist.
  ~Desk() { core.finish(); }

  support::TestLoop loop;
  support::ScriptedServer server;
  core::SystemClock clock;
  support::Folder folder;
  SignedIn tokens{clock};
  service::Core core{{server.url(), server.url(), folder.path, false}, clock, tokens};
  features::Features features{core};
  const interface::Clients& clients = features.clients();
};

}  // namespace bench
