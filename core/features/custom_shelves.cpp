/*
 * Asking for the custom shelves ends in an internal Failure, whatever the account.
 */
#include "core/features/custom_shelves.h"

namespace features {

std::vector<model::MyShelf> custom_shelves(const service::Account&) {
  throw core::Failure(core::ErrorCategory::internal, "Not available in this build.");
}

}  // namespace features
