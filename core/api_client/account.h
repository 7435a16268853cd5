/*
 * Declares builders for account deletion and export requests; nothing goes out until ApiClient
 * sends them.
 */
#pragma once
#include <optional>

#include "core/api_client/client.h"
#include "core/model/account/account.h"

namespace api_client {

RequestFor<model::AccountDeletion> account_deletion();
RequestFor<model::AccountDeletion> set_account_deletion(bool is_wanted);
Request social_export();

}  // namespace api_client
