#pragma once
#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "core/api_client/client.h"
#include "core/base/clock.h"
#include "core/base/workers.h"
#include "core/net/http.h"
#include "core/service/account.h"
#include "core/service/data_folder.h"
#include "core/service/session.h"
#include "core/service/uploads.h"

namespace service {

struct Configuration {
  std::string api_base;  // address of the service
  std::string issuer;    // and of its identity provider
  std::filesystem::path data_folder;
  bool requires_https = true;  // off: plain http to this computer is allowed
  std::string client_id = "quarrendel-apple", redirect_uri = "quarrendel://oauth/callback";
};

void check_addresses(const Configuration& configuration);  // throws what to tell the person who configured them

// What all features stand on. Made on a worker, since the token store may wait for a dialog.
class Core {
 public:
  Core(const Configuration& configuration, const core::Clock& clock, TokenStore& tokens);

  // After a file was stored for the account: removes those not used for longest until the rest is within 2 GiB.
  // Never fails; `after` is for the log ("a book download").
  void make_room(const Account& account, std::string_view after) const;

  // Makes final, after the changes that were asked for before, what can still be undone in an account that is no longer
  // in use.
  void leave(std::shared_ptr<Account> account);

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
  // Where the reader's own changes are made: in the order in which they were asked, though who asked has gone. They
  // wait for nothing but the library's database. `edits.start([](core::Stop) {}).wait(stop)` waits for those before.
  core::Workers edits{core::Workers::Order::as_asked};
  Session session;
  Uploads uploads;
};

}  // namespace service
