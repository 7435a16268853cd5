#pragma once
#include <functional>
#include <string>

#include "core/base/guarded.h"
#include "core/interface/account.h"

namespace shell {

// Signs in with the reader's own browser. It comes back as another start of this program with an address.
class BrowserSignIn final : public interface::WebAuthenticator {
 public:
  explicit BrowserSignIn(std::function<void(std::string)> open) : open_(std::move(open)) {}

  std::string authenticate(std::string url, std::string callback_scheme, core::Stop) override;
  bool returned(const std::string& address);  // false: nobody waits for it
  void failed(const std::string& page);       // no browser shows it
  void openAgain() override;                  // the page that is waited for

 private:
  struct Waiting {
    std::string page, scheme, answer;
    bool has_failed = false;
  };
  std::function<void(std::string)> open_;  // on any thread
  core::Guarded<Waiting> waiting_;         // for the newest sign-in only
};

}  // namespace shell
