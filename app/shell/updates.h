#pragma once
#include "app/ui/design/tokens.h"

namespace shell {

// New versions of the program. Packages of a distribution are updated by it, so this one cannot check.
class Updates {
 public:
  app::Prop<bool> can_check{false};
  app::Prop<std::string> version{};  // that could be installed; empty: none known
  void check() {}
};

}  // namespace shell
