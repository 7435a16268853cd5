#pragma once
#include <memory>

#include "core/features/service_call.h"
#include "core/interface/clients.h"
#include "core/service/core.h"

namespace features {

// Makes every feature over a core. Outlived by the core, and ended only after core.workers.finish().
class Features {
 public:
  Features(service::Core& core, ServiceCall::Credentials credentials);
  ~Features();

  interface::Clients clients() const;

 private:
  ServiceCall service_;
  std::unique_ptr<interface::CoreClient> library_;
};

}  // namespace features
