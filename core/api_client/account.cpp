/*
 * Builds the requests for an account's deletion and its export; one address serves to read, order
 * and withdraw the deletion, told apart by method.
 */
#include "core/api_client/account.h"

namespace api_client {

constexpr const char* deletion = "/v1/social/me/deletion";

RequestFor<model::AccountDeletion> account_deletion() { return {{.address = deletion}}; }
RequestFor<model::AccountDeletion> set_account_deletion(bool is_wanted) {
  return {{.method = is_wanted ? "POST" : "DELETE", .address = deletion}};
}
Request social_export() { return {.address = "/v1/social/me/export"}; }

}  // namespace api_client
