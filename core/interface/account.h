#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/base/call.h"
#include "core/base/feed.h"
#include "core/base/stop.h"
#include "core/model/account/forms.h"
#include "core/model/library/storage.h"

namespace interface {

// Shows a page of the identity provider and waits for the reader there. Called on workers; outlives them.
class WebAuthenticator {
 public:
  virtual ~WebAuthenticator() = default;
  // The address with this scheme to which the provider sent the reader back. Throws core::Cancelled when the page was
  // closed. Waits on when called with what is_sign_in_answer (core/model/account/forms.h) refuses.
  virtual std::string authenticate(std::string url, std::string callback_scheme, core::Stop) = 0;
  virtual void openAgain() {}  // the page that is waited for
};

enum class SocialProvider { apple, google };

// Signing in, and what belongs to the account alone.
class AccountClient {
 public:
  virtual ~AccountClient() = default;
  virtual core::Call<void> signIn(std::string email, std::string password) = 0;
  virtual core::Call<void> createAccount(model::SignUpInput) = 0;
  virtual core::Call<void> finishOnboarding(std::uint32_t version) = 0;
  virtual core::Call<void> signInWith(SocialProvider, WebAuthenticator&) = 0;
  virtual core::Call<void> signInWithPasskey(WebAuthenticator&) = 0;
  virtual core::Call<void> addPasskey(WebAuthenticator&) = 0;
  virtual core::Call<bool> hasPasskey() = 0;
  // Tells why the sign-in has ended though nobody signed out.
  virtual core::Feed<core::CoreError>::Listening onSignInEnd(std::function<void(core::CoreError)>) = 0;
};

class PlanClient {
 public:
  virtual ~PlanClient() = default;
  virtual core::Call<model::PlanStatus> accountPlan() = 0;
};

}  // namespace interface
