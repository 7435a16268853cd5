#pragma once
#include <exception>

#include "core/features/sync/sync.h"

namespace features {

// What the two halves of a pass work with.
struct SyncPass {
  const api_client::ApiClient& api;
  const service::Accounts& accounts;
  const service::Account& account;  // to whom the pass belongs
  const Sync::Credentials& credentials;
  const Sync::Report& report;
  const core::Stop& stop;
  interface::SyncReport result = {};

  // The answer for this account, or an error.
  template <class T>
  T ask(const api_client::Request& request) const {
    T answer = api.ask<T>(request, credentials(account, stop), stop).value;
    accounts.check(account);
    return answer;
  }
};

// push.cpp. Gives the refusal after which the pull runs all the same, or nothing; throws what ends the pass.
std::exception_ptr push(SyncPass& pass);
void pull(SyncPass& pass);  // pull.cpp

}  // namespace features
