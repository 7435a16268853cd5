#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/base/ids.h"
#include "local/http_server.h"
#include "local/state.h"
#include "local/uploads.h"

namespace local {

// The readers, with what the service and the identity provider know of them.
class Accounts {
 public:
  Accounts(State& state, Uploads& uploads);

  bool answer_anybody(Visit& visit);                  // registration; false: not about this
  bool answer(Visit& visit, const core::Id& reader);  // the same

  core::Id add(std::string_view name, std::string_view email, std::string_view password);  // throws Refused
  core::Id find(std::string_view email);                                                   // nothing: nobody
  bool is_password(const core::Id& reader, std::string_view password);

  void add_passkey(const core::Id& reader);
  std::int64_t passkeys(const core::Id& reader);
  core::Id last_passkey();  // whose it is that was added last

 private:
  State& state_;
  Uploads& uploads_;
};

}  // namespace local
