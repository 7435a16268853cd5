#pragma once
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"

namespace model {

struct SignUpInput {
  std::string display_name, email, password;
  bool accepted_terms = false;
};

// What is wrong with a form, in the order of its fields and at most once for each. Nothing: it may be sent.
std::vector<core::FieldIssue> validate_sign_in(std::string_view email, std::string_view password);
std::vector<core::FieldIssue> validate_sign_up(const SignUpInput& input);

// A name as other readers see it: as it is stored, or what is wrong.
std::expected<std::string, std::string_view> validate_display_name(std::string_view typed);

// Whether the program was called back from this page of the identity provider. Any other page can call it too.
bool is_sign_in_answer(std::string_view callback, std::string_view page);

}  // namespace model
