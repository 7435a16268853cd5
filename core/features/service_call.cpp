#include "core/features/service_call.h"

#include <string_view>

namespace features {

using core::CoreError;
using core::ErrorCategory;
using core::Failure;

void ServiceCall::refuse(Errors errors, const api_client::ApiError& error) {
  if (errors == Errors::plain) throw error;
  if (error.status == 412 || error.status == 428)
    throw Failure(ErrorCategory::conflict, "This was changed somewhere else. Reload it, then make your edit again.");
  const bool lacks_profile = error.is_problem("profile-required") ||
                             std::string_view(error.what()).find("create a social profile first") != std::string::npos;
  if (error.status == 409 && lacks_profile) throw Failure(CoreError::profile_required(), error.what());
  if (errors == Errors::club && error.status == 404)
    throw Failure(ErrorCategory::not_found, "That club isn't available.");
  throw error;
}

}  // namespace features
