#pragma once
#include <filesystem>
#include <string>

#include "core/api_client/client.h"
#include "core/base/clock.h"
#include "core/base/workers.h"
#include "core/net/http.h"
#include "core/service/account.h"
#include "core/service/data_folder.h"
#include "core/service/session.h"

namespace service {

struct Configuration {
  std::string api_base;  // address of the service
  std::string issuer;    // and of its identity provider
  std::filesystem::path data_folder;
  bool requires_https = true;  // off: plain http to this computer is allowed
  bool binds_tokens = true;    // to a key of each sign-in, which signs every request
  std::string client_id = "quarrendel-apple", redirect_uri = "quarrendel://oauth/callback";
};

void check_addresses(const Configuration& configuration);  // throws what to tell the person who configured them

// What all features stand on. Made on a worker, since the token store may wait for a dialog.
class Core {
 public:
  Core(const Configuration& configuration, const core::Clock& clock, TokenStore& tokens);

  // Ends all work. Its owner calls it before anything that jobs use goes.
  void finish();

  const Configuration configuration;
  const core::Clock& clock;

 private:
  net::Network network_;

 public:
  const api_client::ApiClient api;
  DataFolder data_folder;
  Accounts accounts;
  core::Workers workers;
  Session session;
};

}  // namespace service
