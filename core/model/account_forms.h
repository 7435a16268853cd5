/*
 * Carries the input of a sign-up form, with terms unaccepted by default.
 */
#pragma once
#include <string>

namespace model {

struct SignUpInput {
  std::string display_name, email, password;
  bool accepted_terms = false;
};

}  // namespace model
