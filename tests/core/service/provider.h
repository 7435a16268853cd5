/*
 * Plays the API and the identity provider in one local HTTP server, so that sign-in, renewal and
 * sign-out can be tested from end to end. Tokens are numbered from one counter, which sign_in()
 * and the /token path share, so tests can predict them. Requests arrive through answer(), where a
 * script set by follow() may take over before the built-in replies. Test and server share one
 * guarded State, so no lock may be held while a script runs.
 */
#pragma once
#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "core/base/base64.h"
#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "core/model/account/account.h"
#include "core/model/account/session.h"
#include "tests/support/scripted_server.h"

namespace support {

// The service and its identity provider, as far as a sign-in needs them. A refresh token is good once.
class Provider {
 public:
  // What it gives a reader who signs in. The access token lives for so long from the clock's start.
  model::TokenSet sign_in(const core::Id& reader, std::uint64_t expires_at) {
    auto state = state_.lock();
    const std::string number = std::to_string(++state->last);
    state->access["access-" + number] = reader;
    state->refresh["refresh-" + number] = reader;
    // The reader's id goes into the sub claim, which stays the same from one sign-in to the next.
    const std::string claims = core::to_base64url(R"({"sub":")" + reader.text() + "\"}");
    return {"access-" + number, "refresh-" + number, "e30." + claims + ".", expires_at, "Bearer"};
  }

  // Answers in place of the provider and says so.
  using Script = std::function<bool(Visit&)>;
  // Replaces the script before it; an empty one brings back the built-in answers.
  void follow(Script script) { state_.lock()->script = std::move(script); }

  // Who asks, by the access token.
  core::Id reader(const Visit& visit) {
    const std::string header = visit.header("Authorization");
    auto state = state_.lock();
    // Skips the seven characters of "Bearer ". The minimum keeps substr from throwing on a shorter
    // or absent header, which then matches no token and gives the empty id.
    const auto found = state->access.find(header.substr(std::min<std::size_t>(7, header.size())));
    return found == state->access.end() ? core::Id() : found->second;
  }

  bool is_live(const std::string& refresh_token) { return state_.lock()->refresh.contains(refresh_token); }
  std::size_t live() { return state_.lock()->refresh.size(); }
  int count(const std::string& path) {  // of the requests that came for it
    auto state = state_.lock();
    return static_cast<int>(std::ranges::count(state->paths, path));
  }
  std::string url() const { return server_.url(); }

 private:
  struct State {
    std::map<std::string, core::Id> access, refresh;
    std::vector<std::string> paths;
    int last = 0;
    Script script;
  };

  static std::string field(const std::string& form, const std::string& name) {
    // The added & makes a name match only from its start, and shifts positions so that "at" is the
    // name's place in the form itself. In "a=1&token=b" at is 4 and the value begins at 4 + 5 + 1
    // = 10. Values are not percent-decoded.
    const auto at = ("&" + form).find("&" + name + "=");
    return at == std::string::npos ? "" : form.substr(at + name.size() + 1, form.find('&', at) - at - name.size() - 1);
  }

  void answer(Visit& visit) {
    Script script;
    {
      auto state = state_.lock();
      state->paths.push_back(visit.path);
      // Copied and called without the lock, because scripts block on latches and call sign_in() or
      // count(), which take the lock themselves. The path is already counted by then.
      script = state->script;
    }
    if (script && script(visit)) return;
    if (visit.path == "/.well-known/openid-configuration") {
      // The endpoints are joined on without a slash, so url() has to end in one.
      const std::string at = server_.url();
      return visit.answer(200, R"({"issuer":")" + at + R"(","authorization_endpoint":")" + at +
                                   R"(authorize","token_endpoint":")" + at + R"(token","revocation_endpoint":")" + at +
                                   R"(revoke"})");
    }
    // Looked up before the lock is taken, since reader() takes it too.
    const core::Id asking = reader(visit);
    const std::string body = visit.body();
    auto state = state_.lock();
    if (visit.path == "/token") {
      // Taking the token out makes a second use fail with invalid_grant. Older access tokens stay
      // valid.
      const auto spent = state->refresh.extract(field(body, "refresh_token"));
      if (!spent) return visit.answer(400, R"({"error":"invalid_grant"})");
      const std::string number = std::to_string(++state->last);
      state->access["access-" + number] = state->refresh["refresh-" + number] = spent.mapped();
      return visit.answer(200, R"({"access_token":"access-)" + number + R"(","refresh_token":"refresh-)" + number +
                                   R"(","expires_in":300,"token_type":"Bearer"})");
    }
    if (visit.path == "/revoke") {
      state->refresh.erase(field(body, "token"));
      return visit.answer(200);
    }
    if (!asking) return visit.answer(401);
    if (visit.path == "/v1/me") return visit.answer(200, json::encode(model::Me{asking, "reader"}));
    visit.answer(204);
  }

  core::Guarded<State> state_;
  // Declared after state_, so the state exists before the first request and outlives the server.
  ScriptedServer server_{[this](Visit& visit) { answer(visit); }};
};

}  // namespace support
