#include "core/features/features.h"

#include "core/features/account.h"
#include "core/features/library.h"

namespace features {

Features::Features(service::Core& core)
    : Features(core, [&session = core.session](const core::Stop& stop) {
        return session.fresh_credential(*session.account(stop), stop);
      }) {}

Features::Features(service::Core& core, ServiceCall::Credentials credentials)
    : service_(core.api, std::move(credentials)),
      library_(make_library(core, service_)),
      account_(make_account(core, service_)),
      plan_(make_plan(core, service_)) {}

Features::~Features() = default;

interface::Clients Features::clients() const {
  return {.core = library_.get(), .account = account_.get(), .plan = plan_.get()};
}

}  // namespace features
