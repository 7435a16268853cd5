#pragma once
#include "app/ui/account/sign_in_model.h"

namespace app {

// What the window shows while nobody is signed in: welcome, sign-in, account.
struct SignIn {
  AuthModel& model;
  View body() const;
};

}  // namespace app
