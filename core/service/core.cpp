#include "core/service/core.h"

namespace service {
namespace {

net::Url parsed(const std::string& address) {
  auto url = net::Url::parse(address);
  if (!url) throw core::Failure(core::ErrorCategory::invalid_input, url.error());
  return *url;
}

}  // namespace

Core::Core(const Configuration& configuration, const core::Clock& clock)
    : clock(clock), network_(clock), api(net::Client(network_), clock, parsed(configuration.api_base)) {}

}  // namespace service
