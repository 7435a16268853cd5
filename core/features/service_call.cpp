/*
 * Rewords what the service refused into failures that a feature can show, going by status first
 * and then by problem type or words. Errors decides how far this goes: plain passes the error on
 * as it came.
 */
#include "core/features/service_call.h"

#include <string_view>

#include "core/features/invalid.h"

namespace features {

using core::CoreError;
using core::ErrorCategory;
using core::Failure;

void ServiceCall::refuse(Errors errors, const api_client::ApiError& error) {
  if (errors == Errors::plain) throw error;
  if (error.status == 412 || error.status == 428)
    throw Failure(ErrorCategory::conflict, "This was changed somewhere else. Reload it, then make your edit again.");
  // A service that knows no such types says it in words only.
  const auto says = [&](std::string_view type, std::string_view words) {
    // Only a 409 counts, so the same words under another status change nothing.
    return error.status == 409 && (error.is_problem(type) || std::string_view(error.what()).contains(words));
  };
  if (says("profile-required", "create a social profile first"))
    throw Failure(CoreError::profile_required(), error.what());
  if (says("handle-taken", "handle is taken")) throw invalid("handle", "That handle is taken.");
  if (errors == Errors::club && error.status == 404)
    throw Failure(ErrorCategory::not_found, "That club isn't available.");
  // Any other error keeps its status; ask_unless_busy reads a 409 from it.
  throw error;
}

}  // namespace features
