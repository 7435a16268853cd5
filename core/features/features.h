#pragma once
#include <memory>

#include "core/features/service_call.h"
#include "core/interface/clients.h"
#include "core/service/core.h"

namespace features {

// Makes every feature over a core. Outlived by the core, and ended only after core.finish().
class Features {
 public:
  explicit Features(service::Core& core);
  Features(service::Core& core, ServiceCall::Credentials credentials);  // as somebody else than who is signed in
  ~Features();

  interface::Clients clients() const;

 private:
  ServiceCall service_;
  std::unique_ptr<interface::CoreClient> library_;
  std::unique_ptr<interface::AccountClient> account_;
  std::unique_ptr<interface::PlanClient> plan_;
};

}  // namespace features
