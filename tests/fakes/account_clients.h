#pragma once
#include "core/interface/account.h"
#include "tests/fakes/core_client.h"
#include "tests/fakes/web_authenticator.h"

namespace fakes {

// Everybody may sign in, also with a password that is none.
class FakeAccountClient final : public interface::AccountClient {
 public:
  FakeAccountClient(FakeLibrary& library, FakeCoreClient& core) : library_(library), core_(core) {}

  bool has_passkey = false;

  core::Call<void> signIn(std::string email, std::string) override {
    return library_.later("signIn", [&] { sign_in(email, {}); });
  }
  core::Call<void> createAccount(model::SignUpInput input) override {
    return library_.later("createAccount", [&] { sign_in(input.email, input.display_name); });
  }
  core::Call<void> finishOnboarding(std::uint32_t version) override {
    return library_.later("finishOnboarding", [&] { core_.account.onboarding_version = version; });
  }
  core::Call<void> signInWith(interface::SocialProvider, interface::WebAuthenticator& browser) override {
    return in_browser("signInWith", browser, [&] { core_.is_signed_in = true; });
  }
  core::Call<void> signInWithPasskey(interface::WebAuthenticator& browser) override {
    return in_browser("signInWithPasskey", browser, [&] { core_.is_signed_in = true; });
  }
  core::Call<void> addPasskey(interface::WebAuthenticator& browser) override {
    return in_browser("addPasskey", browser, [&] { has_passkey = true; });
  }
  core::Call<bool> hasPasskey() override {
    return library_.later("hasPasskey", [&] { return has_passkey; });
  }

 private:
  void sign_in(const std::string& email, std::optional<std::string> name) {
    core_.is_signed_in = true;
    core_.account.email = email;
    core_.account.display_name = std::move(name);
  }
  core::Call<void> in_browser(const std::string& method, interface::WebAuthenticator& browser,
                              const std::function<void()>& then) {
    return library_.later(method, [&] {
      try {
        browser.authenticate("https://id.example.org/authorize", "quarrendel", {});
      } catch (const core::Cancelled&) { throw core::Failure(core::CoreError::cancelled()); }
      then();
    });
  }

  FakeLibrary& library_;
  FakeCoreClient& core_;
};

class FakePlanClient final : public interface::PlanClient {
 public:
  explicit FakePlanClient(FakeLibrary& library) : library_(library) {}

  interface::AccountPlan plan{
      .plan = "free", .name = "Free", .used_bytes = 300 << 20, .quota_bytes = 1 << 30, .purchasable = true};

  core::Call<interface::AccountPlan> accountPlan() override {
    return library_.later("accountPlan", [&] { return plan; });
  }

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
