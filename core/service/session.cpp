/*
 * Holds the reader's tokens and keeps them in step with the token store and the open library. A
 * sign-in goes through `adopt`, `take_on` and `install`, a sign-out through `forget` and
 * `close_library`, and requests get their token from `fresh`, which starts a `refresh` when the
 * old one won't do. Sign-ins, sign-outs and writes to the store take turns through `change_`,
 * while `state_` is locked for short looks and swaps. Its `number` rises with each sign-in and
 * sign-out, so work begun earlier can tell that it comes too late. Work that must outlast its
 * caller's patience runs through `start_owed`.
 */
#include "core/service/session.h"

#include <chrono>
#include <utility>

#include "core/base/files.h"
#include "core/base/log.h"
#include "core/json/record.h"
#include "core/model/account/account.h"
#include "core/service/core.h"

namespace service {
namespace {

using namespace std::chrono_literals;
using core::ErrorCategory;
using core::Level;
using core::Stop;

constexpr const char* log_target = "qvl_core";

// Lies in the data folder from a sign-out to the next sign-in: what the token store still has is of no use.
constexpr const char* ended_mark = "session-ended";

// How long each half of a goodbye may take.
constexpr auto longest_removal = 2s, longest_revocation = 5s;

SessionError unauthenticated(std::string text) { return {ErrorCategory::unauthenticated, std::move(text)}; }
SessionError changed() { return unauthenticated("the session changed; try again"); }

// Runs `step` and ends it when it takes longer, or when `stop` asks for it.
void within(core::Clock::Time limit, Core& core, const Stop& stop, const std::function<void(Stop)>& step) {
  // A worker sleeps for `limit` and then stops `end`, under whose token `step` runs; the caller's
  // stop is passed on to the same source. The worker has its own copy of `end`, which shares the
  // state, so it may outlive this call.
  std::stop_source end, timer;
  const std::stop_callback forward(stop, [&] { end.request_stop(); });
  core.workers.run(timer, [&clock = core.clock, limit, end](const Stop& stop) mutable {
    clock.sleep(limit, stop);
    end.request_stop();
  });
  // Wakes the worker once `step` returns or throws, or it would sleep out the whole limit.
  const struct Ended {
    std::stop_source& timer;
    ~Ended() { timer.request_stop(); }
  } ended{timer};
  step(end.get_token());
}

// The identity provider's name for the reader.
std::optional<std::string> subject_of(const model::StoredSession& session) {
  const json::Value claims = auth::claims(session.tokens.id_token.value_or(""));
  const std::string* subject = claims["sub"].text();
  return subject ? std::optional(*subject) : std::nullopt;
}

// Until the service has named the reader's account, their changes wait here, whatever becomes of the sign-in meanwhile.
std::optional<std::filesystem::path> unnamed_library(const model::StoredSession& session, const DataFolder& folder) {
  return subject_of(session).transform([&](const std::string& subject) { return folder.of_subject(subject); });
}

// The account's folder if the account is known, else the one under the subject, where later
// sign-ins of this reader find it again, else one for nobody. The last choice makes a new folder,
// so this is no mere lookup.
std::filesystem::path library_of(const model::StoredSession& session, DataFolder& folder) {
  if (session.account) return folder.of_account(*session.account);
  const auto unnamed = unnamed_library(session, folder);
  return unnamed ? *unnamed : folder.without_account();
}

}  // namespace

// The tokens of a sign-in under way and of a goodbye go without `renew`: they are not in `state_`,
// so `fresh` could not renew them.
api_client::Credential Session::Tokens::credential(api_client::Renewal renew) const {
  if (signer) return api_client::ProofBound{session.tokens.access_token, signer, std::move(renew)};
  return api_client::Bearer{session.tokens.access_token, std::move(renew)};
}

// A stored session that can't be read does not stop the program from starting; it starts with
// nobody signed in.
Session::Session(Core& core, TokenStore& store) : core_(core), store_(store) {
  std::optional<Tokens> known;
  try {
    known = load();
  } catch (const core::Failure& failure) {
    core::log(Level::error, log_target, "the stored session is of no use", {{"error", failure}});
    is_unreadable_ = true;
  }

  DataFolder& folder = core.data_folder;
  // A reader whose account is still unknown gets the older versions' library, if there is one,
  // before `library_of` is asked.
  if (known && !known->session.account && std::filesystem::exists(folder.unclaimed()))
    core.accounts.open(folder.unclaimed(), {});
  else if (known)
    core.accounts.open(library_of(known->session, folder), known->session.account);
  else
    core.accounts.open(folder.without_account(), {});
  if (known && known->session.account) take_up(known->session, *core.accounts.current());

  auto state = state_.lock();
  state->tokens = std::move(known);
  state->generation = core.accounts.current()->generation;
}

// A sign-in can succeed while the lookup of its account fails. The session then has tokens but no
// account, and this asks again, installing the answer under the same number, as it is no new
// sign-in. With nobody signed in there is nothing to ask, and the open library is given as it is.
std::shared_ptr<Account> Session::account(const Stop& stop) {
  const auto is_known = [this] {
    auto state = state_.lock();
    return !state->tokens || state->tokens->session.account;
  };
  if (!is_known()) {
    const std::uint64_t number = state_.lock()->number;  // first: the answer must not count for a later sign-in
    const auto me = core_.api.get<model::Me>("/v1/me", fresh({}, {}, stop), stop);

    const auto pass = change_.enter(stop);
    std::optional<Tokens> tokens;
    {
      auto state = state_.lock();
      // With the number unchanged the tokens are still there, because `forget` takes them and
      // raises the number under one lock.
      if (state->number != number) throw changed();
      tokens = state->tokens;
    }
    // Two callers may have asked at once; the second finds the account named and leaves it.
    if (!tokens->session.account) {
      tokens->session.account = me.id;
      install(*std::move(tokens), number);
    }
  }
  return core_.accounts.current();
}

// The account is asked for first, since naming it may open another library. If `account` is then
// no longer the current one, the generations differ and `fresh` throws.
api_client::Credential Session::fresh_credential(const Account& account, const Stop& stop) {
  this->account(stop);
  return fresh(account.generation, {}, stop);
}

// For whoever is signed in, or for one account only; never with the token that the service refused.
api_client::Credential Session::fresh(std::optional<std::uint64_t> generation, const std::string& refused,
                                      const Stop& stop) {
  for (bool has_waited = false;;) {
    core::Work<void> refresh;
    std::uint64_t number;
    {
      auto state = state_.lock();
      if (!state->tokens) throw unauthenticated("not signed in");
      if (generation && generation != state->generation) throw unauthenticated("the account changed; sync stopped");
      const model::TokenSet& tokens = state->tokens->session.tokens;
      // After one refresh the token is taken however short its life: if the provider gave out
      // tokens for 20 s, the 30 s margin would otherwise refresh without end. The credential
      // carries a way back here that names this token as the refused one.
      if (has_waited || (tokens.access_token != refused && !auth::expires_within(tokens, 30s, core_.clock)))
        return state->tokens->credential([this, generation, token = tokens.access_token](const Stop& stop) {
          return fresh(generation, token, stop);
        });
      number = state->number;
      // Two refreshes at once would spend the same refresh token. The shared one runs under its
      // own stop, so a caller that gives up does not end it for the others.
      if (!state->refresh.running())  // one for all who wait
        state->refresh = start_owed([this, number](const Stop& own) { this->refresh(number, own); });
      refresh = state->refresh;
    }
    try {
      refresh.wait(stop);
      has_waited = true;
    } catch (const core::Failure&) {
      auto state = state_.lock();
      if (state->number == number || !state->tokens) throw;  // else the reader has signed in anew meanwhile
    }
  }
}

// The provider is asked with no lock held, so the number is checked before and after. A refused
// refresh token is not yet the end: `take_stored` may find a later one, and the refresh starts
// over with it. Otherwise that call has already signed the reader out, and `ended` tells of it.
// Other failures leave the session as it was.
void Session::refresh(std::uint64_t number, const Stop& stop) {
  Tokens tokens;
  {
    auto state = state_.lock();
    if (state->number != number) throw changed();
    tokens = *state->tokens;
  }
  try {
    // Must be `provider`, not `identity`: this runs as owed work itself and would wait there for
    // its own end.
    tokens.session.tokens = provider(stop)->refresh(tokens.session.tokens, tokens.signer.get(), stop);
  } catch (const auth::AuthError& error) {
    if (error.kind != auth::AuthError::Kind::refresh_rejected) throw;
    if (take_stored(number, tokens, stop)) return refresh(number, stop);
    const SessionError expired = unauthenticated("session expired; sign in again");
    ended.send(expired.error());
    throw expired;
  }

  bool is_current;
  {
    auto state = state_.lock();
    is_current = state->number == number;
    if (is_current) {
      // `account` may have named the account while the provider was asked; the copy in `tokens`
      // would undo that.
      tokens.session.account = state->tokens->session.account;
      state->tokens = tokens;
    }
  }
  if (is_current) {
    // The provider takes the old token no more, so nothing may keep the new one from being stored. Nobody waits for
    // that: the token store may ask for a password.
    start_owed([this, number](const Stop&) {
      // Enters without a stop and reads the session only then, so what is stored is the latest,
      // with an account named meanwhile. If the reader has changed, nothing is stored.
      const auto pass = change_.enter({});
      std::optional<model::StoredSession> renewed;
      if (auto state = state_.lock(); state->number == number) renewed = state->tokens->session;
      if (renewed) try {
          save(*renewed);
        } catch (const core::Failure& failure) {
          core::log(Level::error, log_target, "the renewed session is not stored", {{"error", failure}});
        }
    });
    return;
  }
  // The session that these tokens were for is gone. Nothing else holds them, so they are given
  // back here.
  say_goodbye(std::move(tokens), {});
  throw changed();
}

// After the provider refused a refresh token: the store may have a later one. If not, the reader is signed out.
bool Session::take_stored(std::uint64_t number, const Tokens& refused, const Stop& stop) {
  const auto pass = change_.enter(stop);
  if (state_.lock()->number != number) throw changed();
  try {
    auto stored = load();
    // The store may hold another account's session, which must not slip in here. Nor may the
    // refused token come back, or `refresh` would call itself with it again and again.
    if (stored && stored->session.account == refused.session.account &&
        stored->session.tokens.refresh_token != refused.session.tokens.refresh_token) {
      state_.lock()->tokens = std::move(stored);
      return true;
    }
  } catch (const core::Failure& failure) {
    core::log(Level::error, log_target, "the stored session is of no use", {{"error", failure}});
  }
  // Takes the tokens but, unlike `sign_out`, does not close the library here.
  forget();
  return false;
}

std::shared_ptr<const auth::OidcClient> Session::identity(const Stop& stop) {
  // Lets the goodbyes of earlier sessions finish first, as a late one might end the new sign-in as
  // well. After 2 s + 5 s it goes on regardless.
  await_owed(longest_removal + longest_revocation, stop);
  return provider(stop);
}

// Looks twice: before the pass, so that a known provider costs no waiting, and behind it, as
// another caller may have found it meanwhile. A failed discovery keeps nothing, so the next call
// tries again.
std::shared_ptr<const auth::OidcClient> Session::provider(const Stop& stop) {
  if (auto known = *identity_.lock()) return known;
  const auto pass = discovery_.enter(stop);
  if (auto known = *identity_.lock()) return known;
  const Configuration& about = core_.configuration;
  auto found = std::make_shared<const auth::OidcClient>(auth::OidcClient::discover(
      {about.issuer, about.client_id, about.redirect_uri}, core_.api.http(), core_.clock, stop));
  *identity_.lock() = found;
  return found;
}

void Session::adopt(model::TokenSet tokens, std::shared_ptr<auth::Dpop> signer, SignIn who, const Stop& stop) {
  // Taken before the work starts, so that a sign-in or sign-out from here on makes `take_on` give
  // up.
  const std::uint64_t number = state_.lock()->number;
  const auto work = start_owed([=, this](const Stop& own) {
    Tokens taken{{tokens, {}, {}}, signer};
    try {
      // Gets a copy, so `taken` still has the tokens for the goodbye. The work goes on when the
      // caller stops waiting, and the tokens end up either installed or given back.
      take_on(taken, who, number, stop, own);
    } catch (...) {
      say_goodbye(std::move(taken), {});
      throw;
    }
  });
  work.wait(stop);
}

void Session::take_on(Tokens tokens, SignIn who, std::uint64_t number, const Stop& caller, const Stop& stop) {
  if (tokens.signer && !auth::is_dpop(tokens.session.tokens))
    throw SessionError(ErrorCategory::internal,
                       "the identity provider returned an unbound token although DPoP was requested; check the IdP's "
                       "DPoP setting");
  if (!tokens.signer && auth::is_dpop(tokens.session.tokens))
    throw SessionError(ErrorCategory::internal,
                       "the identity provider returned a bound token although DPoP was not requested; check the IdP's "
                       "DPoP setting");
  // Bound tokens are of no use without their key, and `load` makes the signer from it after a
  // restart.
  if (tokens.signer) tokens.session.dpop_key = tokens.signer->key.export_secret();

  try {
    tokens.session.account = core_.api.get<model::Me>("/v1/me", tokens.credential(), stop).id;
  } catch (const core::Failure& failure) {
    // That it is the same reader must come from the service itself. Any other sign-in goes on with
    // the account remembered for this subject, or with none, which `account` looks up later.
    if (who == SignIn::same_reader) throw;
    // Who comes back finds everything as it was left.
    if (const auto subject = subject_of(tokens.session))
      tokens.session.account = core_.data_folder.account_of(*subject);
    core::log(Level::warn, log_target, "couldn't look up the account after sign-in",
              {{"error", failure}, {"known", tokens.session.account.has_value()}});
  }

  const auto pass = change_.enter(stop);
  // Asked before anything has changed, and again after `install`, when taking it back means a
  // whole sign-out. With `same_reader` the caller's stop doesn't count here, because that would
  // sign out someone who was signed in before.
  const auto is_unwanted = [&] { return who == SignIn::anybody && caller.stop_requested(); };
  if (is_unwanted()) throw core::Cancelled();
  {
    auto state = state_.lock();
    if (state->number != number) throw changed();
    if (who == SignIn::same_reader && (!state->tokens || state->tokens->session.account != tokens.session.account))
      throw SessionError(ErrorCategory::forbidden,
                         "The browser is signed in to another account. Sign out there, then add the passkey again.");
  }
  install(std::move(tokens), number + 1);
  if (!is_unwanted()) return;  // the token store may have waited for a password
  forget();
  close_library();
}

// The library is open and the session stored before anybody sees the new reader.
void Session::install(Tokens tokens, std::uint64_t number) {
  const model::StoredSession session = tokens.session;
  // Opening the library and storing the session can both fail. They come before `state_` and the
  // current account are touched, so the running session then stays in place.
  auto account = core_.accounts.prepare(library_of(session, core_.data_folder), session.account);
  save(session);
  bool is_new;
  {
    auto state = state_.lock();
    // `take_on` comes with the next number, say 5 after 4, and that is a new reader. `account`
    // comes with 4 again and has merely named the one who is there.
    is_new = std::exchange(state->number, number) != number;
    // The older refresh token may be spent by now. The renewed one is stored by the work that
    // `refresh` has started, which waits for `change_`.
    if (!is_new) tokens.session.tokens = state->tokens->session.tokens;  // they may have been renewed meanwhile
    state->tokens = std::move(tokens);
    if (is_new) state->refresh = {};  // nobody waits for that of another one
    state->generation = account->generation;
  }
  const auto left = core_.accounts.install(account);
  core_.leave(left);
  // Only what was done while nobody was signed in moves along; a former reader's library is left
  // alone. If this fails, the sign-in still stands.
  if (left && core_.data_folder.is_nobodys(left->folder)) try {
      carry_over(*left, *account, is_new);
    } catch (const std::exception& failure) {
      core::log(Level::error, log_target, "what was chosen before the sign-in is lost", {{"error", failure}});
    }
  if (session.account) take_up(session, *account);
  core::log(Level::info, log_target, "opened the account's data directory",
            {{"signed_in", session.account.has_value()}});
}

// What has waited for the account to be known goes on in it.
void Session::take_up(const model::StoredSession& session, Account& account) try {
  // Remembered first, so that a later sign-in finds the account even when the service can't be
  // asked.
  if (const auto subject = subject_of(session)) core_.data_folder.remember(*subject, *session.account);
  const auto waiting = unnamed_library(session, core_.data_folder);
  if (!waiting || !std::filesystem::exists(*waiting)) return;
  carry_over(*core_.accounts.prepare(*waiting, {}), account, false);
  // Comes last: if carrying over fails, the folder is still there for another try.
  std::filesystem::remove_all(*waiting);
} catch (const std::exception& failure) {
  core::log(Level::error, log_target, "changes made before the account was known wait for the next start",
            {{"error", failure}});
}

void Session::sign_out(const Stop& stop) {
  const auto pass = change_.enter(stop);
  // Before the library is closed, because the note of the push device is read from its cache.
  forget();
  close_library();
}

// To be called with `change_` entered. It leaves the library open; who wants it closed calls
// `close_library` afterwards.
void Session::forget() {
  std::optional<core::Id> device;
  try {
    cache::Cache& cache = *core_.accounts.current()->cache;
    // The note is emptied as the id is taken out, so the next sign-out does not find it again. If
    // emptying fails, the device is still removed.
    device = core::Id::parse(cache.get_meta(push_device_note).value_or(""));
    if (*device)
      cache.set_meta(push_device_note, "");
    else
      device.reset();
  } catch (const core::Failure& failure) {
    core::log(Level::warn, log_target, "couldn't forget the push device", {{"error", failure}});
  }

  std::optional<Tokens> tokens;
  {
    auto state = state_.lock();
    tokens.swap(state->tokens);
    ++state->number;
  }
  // Done even when no tokens were known, since the store may hold a session that `load` could not
  // read.
  erase();
  if (tokens) say_goodbye(*std::move(tokens), device);
}

void Session::close_library() {
  std::shared_ptr<Account> left;
  try {
    left = core_.accounts.open(core_.data_folder.without_account(), {});
  } catch (const core::Failure& failure) {
    core::log(Level::warn, log_target, "couldn't close the account's data on sign-out", {{"error", failure}});
    // Without a folder for nobody the account is closed with the failure as its reason, so that
    // the reader's library does not stay current after the sign-out.
    left = core_.accounts.close(std::current_exception());
  }
  core_.leave(std::move(left));
}

// The device first: without the refresh token the provider may end the access token too.
void Session::say_goodbye(Tokens tokens, std::optional<core::Id> push_device) {
  const auto step = [this](core::Clock::Time limit, const Stop& stop, std::string_view done, std::string_view failed,
                           std::string_view late, const std::function<void(Stop)>& say) {
    try {
      within(limit, core_, stop, say);
      if (!done.empty()) core::log(Level::info, log_target, done);
    } catch (const core::Failure& failure) {
      core::log(Level::warn, log_target, failed, {{"error", failure}});
    } catch (const core::Cancelled&) {
      // Both the limit and `stop` end a step with Cancelled. If it was `stop`, this throws on and
      // the goodbye ends; if the time ran out, the next half still has its turn.
      core::check(stop);
      core::log(Level::warn, log_target, late);
    }
  };
  // Works on its own copies and is not waited for, because `forget` calls this with `change_`
  // entered and the network may be slow.
  start_owed([=, this](const Stop& stop) {
    if (push_device) {
      step(longest_removal, stop, "push device removed", "couldn't remove the push device",
           "removing the push device timed out", [&](const Stop& limited) {
             core_.api.send({.method = "DELETE", .address = "/v1/social/me/push-devices/" + push_device->text()},
                            tokens.credential(), limited);
           });
    }
    const auto& token = tokens.session.tokens.refresh_token;
    if (!token) return;
    {
      auto state = state_.lock();  // the provider may end all sign-ins of a reader together
      // Looked at after the device is removed, so a sign-in made during that time counts too. Two
      // sessions without a subject are taken for the same reader, and the token is then not
      // revoked.
      if (state->tokens && subject_of(state->tokens->session) == subject_of(tokens.session)) return;
    }
    step(longest_revocation, stop, "", "couldn't revoke the refresh token", "revoking the refresh token timed out",
         [&](const Stop& limited) {
           const bool is_revoked = provider(limited)->revoke(*token, tokens.signer.get(), limited);
           core::log(Level::info, log_target,
                     is_revoked ? "refresh token revoked" : "the identity provider has no revocation endpoint");
         });
  });
}

core::Work<void> Session::start_owed(std::function<void(Stop)> work) {
  ++*owed_.lock();
  // The deleter runs although the pointer is null, once the last copy is gone. So the count falls
  // whether the work ends, throws or is dropped before it starts, and `await_owed` does not wait
  // for it in vain.
  const std::shared_ptr<void> paid(nullptr, [this](void*) { --*owed_.lock(); });
  return core_.workers.start([work = std::move(work), paid](const Stop& stop) { work(stop); });
}

void Session::await_owed(core::Clock::Time longest, const Stop& stop) {
  auto owed = owed_.lock();
  owed.wait_until(core_.clock, core_.clock.now() + longest, stop, [&] { return *owed == 0; });
}

// Nothing means that nobody is signed in; a throw means that something is stored but of no use.
// The mark outweighs the store, which may have kept a session that `erase` wanted gone.
std::optional<Session::Tokens> Session::load() {
  if (std::filesystem::exists(core_.data_folder.path / ended_mark)) return {};
  const auto text = store_.load();
  if (!text || text->empty()) return {};
  Tokens tokens;
  json::Error error;
  if (!json::decode(*text, tokens.session, error)) throw unauthenticated("stored tokens unreadable; sign in again");
  if (auth::is_dpop(tokens.session.tokens)) {
    if (!tokens.session.dpop_key) throw unauthenticated("DPoP key missing; sign in again");
    tokens.signer = std::make_shared<auth::Dpop>(auth::DpopKey::from_secret(*tokens.session.dpop_key), core_.clock);
  }
  return tokens;
}

void Session::save(const model::StoredSession& session) {
  const std::string text = json::encode(session);
  try {
    store_.save(text);
    // Reading it back shows whether the store has really kept the text. Then the mark must go as
    // well: while it lies there, `load` ignores the store, and the next start would find nobody.
    // So a mark that stays makes the sign-in fail.
    if (store_.load() == text) {
      std::error_code stays;
      std::filesystem::remove(core_.data_folder.path / ended_mark, stays);
      if (!stays) return;
    }
  } catch (const core::Failure& failure) {
    core::log(Level::error, log_target, "the token store refuses the session", {{"error", failure}});
    throw SessionError(ErrorCategory::internal,
                       "Couldn't save your sign-in securely on this device. Unlock its password store, or install one "
                       "such as GNOME Keyring or KWallet, and try again.");
  }
  throw SessionError(ErrorCategory::internal, "Couldn't save your sign-in securely on this device. Try again.");
}

// However the store behaves, the next start finds nobody signed in. The mark comes first: a locked store may wait for a
// password, and a desktop's forgets nothing then without a word.
void Session::erase() {
  try {
    core::write_file(core_.data_folder.path / ended_mark, "");
  } catch (const core::Failure& failure) {
    core::log(Level::error, log_target, "the sign-out may not outlast a restart", {{"error", failure}});
  }
  try {
    return store_.clear();
  } catch (const core::Failure& failure) {
    core::log(Level::warn, log_target, "the token store keeps the session; emptying it", {{"error", failure}});
  }
  try {
    // For `load`, an empty text is as good as no session.
    store_.save("");
  } catch (const core::Failure&) {}
}

}  // namespace service
