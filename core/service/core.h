#pragma once
#include <string>

#include "core/api_client/client.h"
#include "core/base/clock.h"
#include "core/base/workers.h"
#include "core/net/http.h"

namespace service {

struct Configuration {
  std::string api_base;  // address of the service
};

// What all features stand on. Its owner calls workers.finish() before anything that jobs use goes.
class Core {
 public:
  Core(const Configuration& configuration, const core::Clock& clock);

  const core::Clock& clock;
  core::Workers workers;

 private:
  net::Network network_;

 public:
  const api_client::ApiClient api;
};

}  // namespace service
