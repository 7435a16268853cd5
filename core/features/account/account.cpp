/*
 * Signs readers in by password or browser, creates accounts, adds and detects passkeys, and reads
 * the reader's plan. Both ways of signing in end alike: a new signer takes part in getting the
 * tokens, then tokens and signer go to session_.adopt together. The sign-in and passkey methods
 * run their private counterparts as Calls on workers_, and trouble travels as thrown Failures
 * worded for the form. last_provider_ is the state that these Calls share: sign-in writes it, and
 * adding a passkey reads it.
 */
#include "core/interface/account.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "core/base/guarded.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/asking.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/json/codec.h"
#include "core/model/account/account.h"
#include "core/model/library/storage.h"

namespace features {

// The answer to a registration. It brings no tokens, so create_account still has to sign in, with
// the email given here.
struct AccountCreated {
  std::string email, display_name;
};
JSON_DECLARE(AccountCreated);
JSON_RECORD(AccountCreated, F(email), F(display_name))

namespace {

using core::Call;
using core::CoreError;
using core::ErrorCategory;
using core::Failure;
using core::Stop;
using interface::SocialProvider;
using interface::WebAuthenticator;
using service::SignIn;

// Goes out with each registration as the terms that the reader agreed to, so it must change
// together with the form's link.
constexpr const char* accepted_terms = "2026-11-22";  // the version that the sign-up form links to

// Throws all issues in one Failure, so that a form can mark each bad field at once. An empty list
// passes.
void check(std::vector<core::FieldIssue> issues) {
  if (!issues.empty()) throw Failure(CoreError::invalid(std::move(issues)));
}

// What a refused password sign-in means to the reader.
Failure sign_in_error(const auth::AuthError& error) {
  using Kind = auth::AuthError::Kind;
  // Without a default label a compiler can warn when a new kind has no case. The kinds that break
  // keep their own wording, through the return at the end.
  switch (error.kind) {
    case Kind::wrong_credentials:
      // Shown at the password field, but worded so that it doesn't tell which of the two was
      // wrong.
      return invalid("password",
                     "That email and password don't match. After several tries, sign-in pauses for a few minutes.");
    case Kind::account_refused:
      return {ErrorCategory::forbidden, "This account can't sign in right now. Contact support if it keeps happening."};
    case Kind::too_many_attempts:
      return {ErrorCategory::rate_limited, "Too many sign-in attempts. Wait a few minutes and try again."};
    // The detail goes to the log alone; the reader can't act on it and gets a neutral sentence.
    case Kind::bad_configuration:
      core::log(core::Level::error, "qvl_core", "password sign-in is not enabled at the IdP",
                {{"detail", error.detail}});
      return {ErrorCategory::unavailable, "In-app sign-in isn't available on this server yet. Try again later."};
    case Kind::unreachable:
    case Kind::invalid_response:
    case Kind::denied:
    case Kind::state_mismatch:
    case Kind::no_sign_in_in_progress:
    case Kind::refresh_rejected:
    case Kind::wrong_clock: break;
  }
  return error;
}

// The order matters: a taken email is recognised by its problem name before the general 422 case
// would word it from the message.
Failure sign_up_error(const api_client::ApiError& error) {
  if (error.is_problem("email-taken"))
    return invalid("email", "There's already an account with this email. Sign in instead.");
  const std::string& message = error.error().message;
  if (error.status == 422) {
    // Cuts a leading field name: "password: too short" becomes "too short". Only the first ": "
    // counts. A message without one must be kept whole, since npos + 2 wraps round to 1 and would
    // cut its first letter.
    const auto colon = message.find(": ");
    return invalid(error.extension_str("field").value_or("email"),
                   colon == message.npos ? message : message.substr(colon + 2));
  }
  if (error.error().category == ErrorCategory::rate_limited)
    return {ErrorCategory::rate_limited, "Too many new accounts from this network. Try again in a little while."};
  // Only an unavailable service that did answer, with a status, gets the wording below. Without a
  // status the error keeps its own.
  if (error.error().category != ErrorCategory::unavailable || !error.status) return error;
  return {ErrorCategory::unavailable, "Quarrendel can't create accounts right now. Try again in a little while."};
}

// The Calls capture `this`, and those with a browser a reference to the caller's WebAuthenticator,
// so both must outlive a running Call.
class Account final : public interface::AccountClient {
 public:
  explicit Account(const Context& context) : context_(context) {}

  // The strings are captured as copies, because the work may run after the caller's own have gone.
  Call<void> signIn(std::string email, std::string password) override {
    return {workers_, [=, this](Stop stop) { sign_in(email, password, stop); }};
  }
  Call<void> createAccount(model::SignUpInput input) override {
    return {workers_, [=, this](Stop stop) { create_account(input, stop); }};
  }
  Call<void> finishOnboarding(std::uint32_t version) override {
    const auto finish = [=](const Asking& service) {
      service.write<model::PutOnboarding>("PUT", "/v1/me/onboarding", model::PutOnboarding{version});
    };
    return asking(context_, finish, Errors::plain);
  }
  Call<void> signInWith(SocialProvider provider, WebAuthenticator& browser) override {
    return {workers_, [=, this, &browser](Stop stop) { sign_in_there(provider, browser, stop); }};
  }
  Call<void> signInWithPasskey(WebAuthenticator& browser) override {
    return {workers_, [this, &browser](Stop stop) { sign_in_there({}, browser, stop); }};
  }
  Call<void> addPasskey(WebAuthenticator& browser) override {
    return {workers_, [this, &browser](Stop stop) { add_passkey(browser, stop); }};
  }
  Call<bool> hasPasskey() override {
    return {workers_, [this](Stop stop) { return has_passkey(stop); }};
  }
  core::Feed<CoreError>::Listening onSignInEnd(std::function<void(CoreError)> hear) override {
    return session_.ended.listen(std::move(hear));
  }

 private:
  // Checks the form before anything is sent, so a malformed email or password costs no request.
  void sign_in(const std::string& email, const std::string& password, const Stop& stop) {
    check(model::validate_sign_in(email, password));
    const auto identity = session_.identity(stop);
    const auto signer = new_signer();
    model::TokenSet tokens;
    try {
      // The dereference relies on the check above having refused any address that normalize_email
      // can't handle.
      tokens = identity->password_grant(*model::normalize_email(email), password, signer.get(), stop);
    } catch (const auth::AuthError& error) { throw sign_in_error(error); }
    // Forgets an earlier provider. Otherwise add_passkey would send a reader who now uses a
    // password to Apple or Google.
    last_provider_.lock()->reset();
    session_.adopt(std::move(tokens), signer, SignIn::anybody, stop);
  }

  // Registers without credentials and then signs in with the same password. If the email is taken,
  // it tries that sign-in anyway and falls back on the refusal.
  void create_account(const model::SignUpInput& input, const Stop& stop) {
    check(model::validate_sign_up(input));
    // Name and email are trimmed, but the password goes out as typed, since spaces may belong to
    // it.
    const model::RegisterAccount wish{std::string(core::trim(input.display_name)), std::string(core::trim(input.email)),
                                      input.password, accepted_terms};
    AccountCreated created;
    try {
      created = core_.api
                    .ask<AccountCreated>(
                        {.method = "POST", .address = "/v1/auth/register", .body = api_client::json_body(wish)},
                        api_client::Anonymous(), stop)
                    .value;
    } catch (const api_client::ApiError& error) {
      // Worded before the second try, because this is what the reader must see if that try fails
      // too.
      const Failure refusal = sign_up_error(error);
      const auto is_taken = [](const core::FieldIssue& issue) {  // some services say it in words only
        // The search minds capitals: "is already in use" matches, "Already in use" doesn't.
        return issue.field == "email" && issue.message.contains("already");
      };
      if (!error.is_problem("email-taken") && std::ranges::none_of(refusal.error().issues, is_taken)) throw refusal;
      // Perhaps it is the reader's own: an earlier answer may have been lost on its way.
      try {
        // If the password fits, the account is the reader's and the sign-up ends as a sign-in. If
        // not, the first refusal is thrown, as a complaint about a wrong password would puzzle
        // someone who is signing up.
        return sign_in(wish.email, wish.password, stop);
      } catch (const Failure&) { throw refusal; }
    }
    // Outside the try, so a failure here is reported as a sign-in error and isn't reworded as a
    // refused sign-up.
    sign_in(created.email, input.password, stop);
  }

  // Without a provider: on the page where a passkey can be used.
  void sign_in_there(std::optional<SocialProvider> provider, WebAuthenticator& browser, const Stop& stop) {
    if (!provider) last_provider_.lock()->reset();
    const auto identity = session_.identity(stop);
    *last_provider_.lock() = provider;
    auth::Parameters wish = hint(provider);
    wish.emplace_back("prompt", "login");  // the browser may still know who has signed out here
    visit(*identity, wish, browser, SignIn::anybody, stop);
  }

  // The provider answers as to a sign-in, with tokens of whoever is signed in in the browser.
  void add_passkey(WebAuthenticator& browser, const Stop& stop) {
    // A signed-in reader must come back as the same one, since the browser may be signed in as
    // somebody else. Without a session there is nobody to compare with.
    const SignIn who = session_.is_signed_in() ? SignIn::same_reader : SignIn::anybody;
    // The provider runs this action within an ordinary sign-in, so visit can handle the answer
    // like any other.
    auth::Parameters wish{{"kc_action", "webauthn-register-passwordless"}};
    try {
      // The hint only spares some typing, so neither a failure nor an account without an email may
      // stop the passkey from being added.
      if (const auto me = Asking(context_, Errors::plain, stop).get<model::Me>("/v1/me"); me.email)
        wish.emplace_back("login_hint", *me.email);
    } catch (const Failure&) {}  // then the reader types it
    // A reader who came through Apple or Google is led the same way again; with no provider
    // remembered, nothing is added.
    std::ranges::copy(hint(*last_provider_.lock()), std::back_inserter(wish));
    visit(*session_.identity(stop), wish, browser, who, stop);
  }

  // One trip to the provider's page: begin makes the request, the browser brings back the
  // callback, complete exchanges it for tokens. The same request must go to complete, which
  // matches the callback against it.
  void visit(const auth::OidcClient& identity, const auth::Parameters& wish, WebAuthenticator& browser, SignIn who,
             const Stop& stop) {
    const auto signer = new_signer();
    const auth::AuthorizationRequest request = identity.begin(wish);
    const std::string& back = identity.config.redirect_uri;
    // The browser waits for the scheme of the redirect address, the part before the first colon:
    // "app:/done" gives "app".
    const std::string callback = browser.authenticate(request.url, back.substr(0, back.find(':')), stop);
    model::TokenSet tokens;
    try {
      tokens = identity.complete(request, callback, signer.get(), stop);
    } catch (const auth::AuthError& error) {
      // The kind alone doesn't tell: a denial with another error code in the callback is thrown on
      // as a real failure.
      if (error.kind == auth::AuthError::Kind::denied && callback.contains("error=access_denied"))
        throw core::Cancelled();  // the reader has left the page
      throw;
    }
    session_.adopt(std::move(tokens), signer, who, stop);
  }

  // Asks the identity provider itself, not the service, so it needs a client of its own with the
  // issuer as base address. The configured issuer has to be a valid URL.
  bool has_passkey(const Stop& stop) {
    const auto credential = session_.fresh_credential(*session_.account(stop), stop);
    const api_client::ApiClient provider(core_.api.http(), core_.clock, *net::Url::parse(core_.configuration.issuer));
    // Without that header it answers with a page.
    const api_client::Request asked{.address = "/account/credentials", .headers = {{"Accept", "application/json"}}};
    const auto groups = provider.ask<json::Value>(asked, credential, stop).value;
    // The answer is a list of groups by type. A group may be there with nothing in it: type
    // "webauthn-passwordless" with an empty userCredentialMetadatas gives false, as does an answer
    // that is no list.
    return groups.list() && std::ranges::any_of(*groups.list(), [](const json::Value& group) {
             const json::Value::List* passkeys = group["userCredentialMetadatas"].list();
             return group["type"] == json::Value("webauthn-passwordless") && passkeys && !passkeys->empty();
           });
  }

  // A new key for each sign-in. DPoP binds tokens to the key that signed the request for them, so
  // the signer used there must be the one given to adopt.
  std::shared_ptr<auth::Dpop> new_signer() const {
    return std::make_shared<auth::Dpop>(auth::DpopKey::generate(), core_.clock);
  }
  // Whatever isn't apple is sent as google, so a further SocialProvider needs a case of its own
  // here.
  static auth::Parameters hint(std::optional<SocialProvider> provider) {
    if (!provider) return {};
    return {{"kc_idp_hint", *provider == SocialProvider::apple ? "apple" : "google"}};
  }

  // Must stay the first member: the references below are initialised from it, in the order of
  // declaration.
  const Context context_;
  service::Core& core_ = context_.core;
  core::Workers& workers_ = core_.workers;
  service::Session& session_ = core_.session;
  // Guarded because Calls may run on several workers at once. It lives in memory only, so after a
  // restart add_passkey sends no provider hint.
  core::Guarded<std::optional<SocialProvider>> last_provider_;  // with whom the reader signed in, for adding a passkey
};

// Its Call refers to context_ and doesn't copy it, so the client must outlive the Call.
class Plan final : public interface::PlanClient {
 public:
  explicit Plan(const Context& context) : context_(context) {}

  Call<model::PlanStatus> accountPlan() override {
    return asking(
        context_, [](const Asking& service) { return service.get<model::PlanStatus>("/v1/me/plan"); }, Errors::plain);
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::AccountClient> make_account(const Context& context) {
  return std::make_unique<Account>(context);
}

std::unique_ptr<interface::PlanClient> make_plan(const Context& context) { return std::make_unique<Plan>(context); }

}  // namespace features
