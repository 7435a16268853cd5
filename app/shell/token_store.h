#pragma once
#include "core/service/token_store.h"

namespace shell {

// Keeps the sign-in with the desktop's other secrets. Without a secret service nobody can stay signed in.
class DesktopTokenStore final : public service::TokenStore {
 public:
  std::optional<std::string> load() override;
  void save(const std::string& session) override;
  void clear() override;
};

}  // namespace shell
