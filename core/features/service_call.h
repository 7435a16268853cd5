#pragma once
#include <functional>
#include <string>
#include <utility>

#include "core/api_client/client.h"

namespace features {

// How a feature words what the service refuses.
enum class Errors {
  plain,
  social,  // edits that met a newer version, and readers without a profile
  club,    // as social; a club that is not there
};

// The one way in which features ask the service. A feature does its own checks first; then come the credential, the
// request and the wording of errors.
class ServiceCall {
  template <class F>
  static auto worded(Errors errors, const F& request) {
    try {
      return request();
    } catch (const api_client::ApiError& error) { refuse(errors, error); }
  }
  [[noreturn]] static void refuse(Errors errors, const api_client::ApiError& error);

 public:
  using Credentials = std::function<api_client::Credential(core::Stop)>;
  ServiceCall(const api_client::ApiClient& api, Credentials credentials)
      : api_(api), credentials_(std::move(credentials)) {}

  template <class T>
  T get(Errors errors, std::string address, const core::Stop& stop) const {
    return ask<T>(errors, {.address = std::move(address)}, stop).value;
  }

  template <class T>
  api_client::Tagged<T> ask(Errors errors, const api_client::Request& request, const core::Stop& stop) const {
    return worded(errors, [&] { return api_.ask<T>(request, credentials_(stop), stop); });
  }
  template <class T>
  api_client::Tagged<T> ask(Errors errors, const api_client::RequestFor<T>& request, const core::Stop& stop) const {
    return ask<T>(errors, static_cast<const api_client::Request&>(request), stop);
  }

  // For requests whose answer says nothing, or is read by the caller.
  api_client::Answer send(Errors errors, const api_client::Request& request, const core::Stop& stop) const {
    return worded(errors, [&] { return api_.send(request, credentials_(stop), stop); });
  }

 private:
  const api_client::ApiClient& api_;
  const Credentials credentials_;
};

}  // namespace features
