#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/base/ids.h"
#include "local/routes.h"

namespace local {

// The readers, with what the service and the identity provider know of them.
class Accounts {
 public:
  Accounts(Routes& routes, State& state);

  core::Id add(std::string_view name, std::string_view email, std::string_view password);  // throws Refused
  core::Id find(std::string_view email);                                                   // nothing: nobody
  bool is_password(const core::Id& reader, std::string_view password);

  void add_passkey(const core::Id& reader);
  std::int64_t passkeys(const core::Id& reader);
  core::Id last_passkey();  // whose it is that was added last

 private:
  State& state_;
};

}  // namespace local
