#pragma once
#include "core/interface/account.h"
#include "tests/fakes/core_client.h"
#include "tests/fakes/web_authenticator.h"

namespace fakes {

// Everybody may sign in, also with a password that is none.
class FakeAccountClient final : public interface::AccountClient {
 public:
  FakeAccountClient(FakeLibrary& library, FakeCoreClient& core) : library_(library), core_(core) {}

  // Set by addPasskey(); a test may also set it beforehand.
  bool has_passkey = false;

  core::Call<void> signIn(std::string email, std::string) override;
  core::Call<void> createAccount(model::SignUpInput input) override;
  core::Call<void> finishOnboarding(std::uint32_t version) override;
  core::Call<void> signInWith(interface::SocialProvider, interface::WebAuthenticator& browser) override;
  core::Call<void> signInWithPasskey(interface::WebAuthenticator& browser) override;
  core::Call<void> addPasskey(interface::WebAuthenticator& browser) override;
  core::Call<bool> hasPasskey() override;
  core::Feed<core::CoreError>::Listening onSignInEnd(std::function<void(core::CoreError)> hear) override {
    return ended_.listen(std::move(hear));
  }

  // For tests: ends the session as if it had expired and tells those listening through
  // onSignInEnd().
  void end_sign_in();

 private:
  void sign_in(const std::string& email, std::optional<std::string> name);
  core::Call<void> in_browser(const std::string& method, interface::WebAuthenticator& browser,
                              const std::function<void()>& then);

  // Both are references, so the library and the core client must outlive this object.
  FakeLibrary& library_;
  FakeCoreClient& core_;
  core::Feed<core::CoreError> ended_;
};

// Gives back whatever plan holds; a test changes that field to play another plan.
class FakePlanClient final : public interface::PlanClient {
 public:
  explicit FakePlanClient(FakeLibrary& library) : library_(library) {}

  // The sizes are shifts: 300 << 20 is 300 MiB used of 1 << 30, which is 1 GiB.
  model::PlanStatus plan{
      .plan = "free", .name = "Free", .used_bytes = 300 << 20, .quota_bytes = 1 << 30, .purchasable = true};

  core::Call<model::PlanStatus> accountPlan() override;

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
