#pragma once
#include <functional>

#include "core/interface/account.h"

namespace fakes {

// The reader in front of the identity provider's page.
class FakeWebAuthenticator final : public interface::WebAuthenticator {
 public:
  // Gives the callback. Throws core::Cancelled for a reader who closes the page.
  std::function<std::string(const std::string& url)> visit = [](const std::string&) {
    return "quarrendel://oauth/callback";
  };

  int opened_again = 0;

  std::string authenticate(std::string url, std::string, core::Stop) override { return visit(url); }
  void openAgain() override { ++opened_again; }
};

}  // namespace fakes
