/*
 * Plays the account and plan services in memory. The calls pass through the library's later()
 * under their method name, with a function that changes or reads the shared state: the sign-in
 * flag and account in the core client, the passkey flag here. Those that need a browser share
 * in_browser().
 */
#include "tests/fakes/account_clients.h"

namespace fakes {

// The password is ignored, and the display name is cleared, since none is known here.
core::Call<void> FakeAccountClient::signIn(std::string email, std::string) {
  return library_.later("signIn", [&] { sign_in(email, {}); });
}

core::Call<void> FakeAccountClient::createAccount(model::SignUpInput input) {
  return library_.later("createAccount", [&] { sign_in(input.email, input.display_name); });
}

core::Call<void> FakeAccountClient::finishOnboarding(std::uint32_t version) {
  return library_.later("finishOnboarding", [&] { core_.account.onboarding_version = version; });
}

// Just the flag changes; e-mail and name stay as they were.
core::Call<void> FakeAccountClient::signInWith(interface::SocialProvider, interface::WebAuthenticator& browser) {
  return in_browser("signInWith", browser, [&] { core_.is_signed_in = true; });
}

core::Call<void> FakeAccountClient::signInWithPasskey(interface::WebAuthenticator& browser) {
  return in_browser("signInWithPasskey", browser, [&] { core_.is_signed_in = true; });
}

core::Call<void> FakeAccountClient::addPasskey(interface::WebAuthenticator& browser) {
  return in_browser("addPasskey", browser, [&] { has_passkey = true; });
}

core::Call<bool> FakeAccountClient::hasPasskey() {
  return library_.later("hasPasskey", [&] { return has_passkey; });
}

void FakeAccountClient::end_sign_in() {
  // Cleared before the listeners are told, so they already find the account signed out.
  core_.is_signed_in = false;
  ended_.send({.category = core::ErrorCategory::unauthenticated, .message = "session expired; sign in again"});
}

void FakeAccountClient::sign_in(const std::string& email, std::optional<std::string> name) {
  core_.is_signed_in = true;
  core_.account.email = email;
  core_.account.display_name = std::move(name);
}

core::Call<void> FakeAccountClient::in_browser(const std::string& method, interface::WebAuthenticator& browser,
                                               const std::function<void()>& then) {
  return library_.later(method, [&] {
    try {
      browser.authenticate("https://id.example.org/authorize", "quarrendel", {});
    } catch (const core::Cancelled&) { throw core::Failure(core::CoreError::cancelled()); }
    // Reached when the browser returned normally, so a cancelled or failed attempt changes
    // nothing.
    then();
  });
}

core::Call<model::PlanStatus> FakePlanClient::accountPlan() {
  // The plan is read when this function runs, not when the call is made.
  return library_.later("accountPlan", [&] { return plan; });
}

}  // namespace fakes
