#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/account.h"
#include "core/model/account/account.h"

namespace app {

// Signing in and creating an account: what is typed, what is wrong with it, and one call at a time.
class AuthModel {
 public:
  // Without `web` there are neither social buttons nor passkeys.
  AuthModel(interface::AccountClient&, interface::WebAuthenticator* web, Action signedIn);

  enum class Screen : std::uint8_t { welcome, signIn, createAccount };
  Prop<Screen> screen{Screen::welcome};
  // A change takes the field's message away, and the banner.
  Prop<std::string> displayName{}, email{}, password{};
  Prop<bool> acceptedTerms{false};
  Prop<bool> showsForgotPassword{false};
  Prop<bool> busy{false};
  Prop<bool> inBrowser{false};                        // the reader goes on there; `cancel` and `openAgain` lead back
  Prop<std::map<std::string, std::string>> issues{};  // messages by field, such as "display_name"
  Prop<std::string> banner{};                         // a message of no field; empty: none
  Prop<int> refusals{0};                              // rises with new messages, which must be seen

  bool hasBrowser() const { return web_; }
  bool canSubmit() const;
  std::optional<model::PasswordCheck> passwordCheck() const;
  std::string issue(const std::string& field) const;  // empty: none
  void show(Screen);
  void submit();
  void signIn(interface::SocialProvider);
  void signInWithPasskey();
  void cancel();     // what runs
  void openAgain();  // the page in the browser

 private:
  void run(core::Call<void>, bool usesBrowser = false);
  void refuse(const std::vector<core::FieldIssue>&, std::string otherwise = {});
  interface::AccountClient& client_;
  interface::WebAuthenticator* web_;
  Action signed_in_;
  Job job_;
};

}  // namespace app
