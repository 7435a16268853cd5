#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/credential.h"
#include "core/auth/oidc_client.h"
#include "core/base/clock.h"
#include "core/base/feed.h"
#include "core/base/gate.h"
#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "core/model/account/session.h"
#include "core/service/account.h"
#include "core/service/token_store.h"

namespace service {

inline constexpr std::string_view push_device_note = "push.device_id";  // in the cache; removed at the sign-out

class Core;

struct SessionError : core::Failure {
  using Failure::Failure;
};

enum class SignIn { anybody, same_reader };

// The reader's sign-in: kept in memory, written through to the token store, renewed when its token is about to expire.
class Session {
 public:
  // Opens the library of whoever was signed in when the program ended.
  Session(Core& core, TokenStore& store);

  bool is_signed_in() const { return state_.lock()->tokens.has_value(); }
  // When the program started, the token store did not tell who was signed in.
  bool is_unreadable() const { return is_unreadable_; }

  // The reader's account, for an operation to begin with. Asks the service whose it is when that is not known yet.
  std::shared_ptr<Account> account(const core::Stop& stop);

  // As whom the next request for this account goes out. Throws when it is no longer the current one. A token that the
  // service refuses although it should still hold is renewed, once for all who met that.
  api_client::Credential fresh_credential(const Account& account, const core::Stop& stop);

  // The identity provider, for a new sign-in. Waits until it has heard of the end of earlier ones, since it may end all
  // those of a reader together. Throws auth::AuthError.
  std::shared_ptr<const auth::OidcClient> identity(const core::Stop& stop);

  // Signs in with what the identity provider has just given; `signer` has the key that it was asked to bind them to, if
  // any. `same_reader` refuses the tokens of another account. Whoever stops this stays signed out.
  void adopt(model::TokenSet tokens, std::shared_ptr<auth::Dpop> signer, SignIn who, const core::Stop& stop);

  // Tells, once, why a sign-in has ended though nobody signed out. Its library stays open until somebody signs in, so
  // that what is still written to it is kept for the same reader.
  core::Feed<core::CoreError> ended;

  // Needs no network: what the service and the identity provider must hear is told them in the background.
  void sign_out(const core::Stop& stop);

  // At the program's end: waits up to five seconds for what would be lost with it, a renewed token above all.
  void finish() { await_owed(std::chrono::seconds(5), {}); }

 private:
  struct Tokens {
    model::StoredSession session;
    std::shared_ptr<auth::Dpop> signer;  // of the key that they are bound to
    api_client::Credential credential(api_client::Renewal renew = {}) const;
  };
  struct State {
    std::optional<Tokens> tokens;
    std::uint64_t number = 0;      // of the sign-in: what was asked for under another one comes too late
    std::uint64_t generation = 0;  // of the account that it belongs to
    core::Work<void> refresh;
  };

  api_client::Credential fresh(std::optional<std::uint64_t> generation, const std::string& refused,
                               const core::Stop& stop);
  void refresh(std::uint64_t number, const core::Stop& stop);
  bool take_stored(std::uint64_t number, const Tokens& refused, const core::Stop& stop);
  void take_on(Tokens tokens, SignIn who, std::uint64_t number, const core::Stop& caller, const core::Stop& stop);
  std::shared_ptr<const auth::OidcClient> provider(const core::Stop& stop);
  core::Work<void> start_owed(std::function<void(core::Stop)> work);
  void await_owed(core::Clock::Time longest, const core::Stop& stop);
  void say_goodbye(Tokens tokens, std::optional<core::Id> push_device);

  // These need the pass of `change_`.
  void install(Tokens tokens, std::uint64_t number);
  void take_up(const model::StoredSession& session, Account& account);
  void forget();
  void close_library();
  std::optional<Tokens> load();
  void save(const model::StoredSession& session);
  void erase();

  Core& core_;
  TokenStore& store_;
  bool is_unreadable_ = false;
  core::Gate change_;  // of who is signed in, and of what the token store has
  mutable core::Guarded<State> state_;
  core::Guarded<int> owed_;  // pieces of work for which the program's end waits, and the next sign-in
  core::Gate discovery_;
  core::Guarded<std::shared_ptr<const auth::OidcClient>> identity_;
};

}  // namespace service
