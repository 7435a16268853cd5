#pragma once
#include "app/ui/account/sign_in_model.h"

namespace app {

// The ways in that lead through the browser, above the fields of a form.
struct SocialSignInButtons {
  AuthModel& model;
  bool passkey = false;
  View body() const;
};

}  // namespace app
