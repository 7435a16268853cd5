/*
 * Keeps the state of the sign-in form and lets one account request run at a time. The form, a
 * provider button and a passkey all end in `run`, which marks the model busy and hands the call to
 * `job_`. Success clears the password and calls `signed_in_`; a failure comes back through
 * `refuse` as messages by field or as a banner. What is typed is checked here first, and a form
 * that fails goes to `refuse` with no request sent.
 */
#include "app/ui/account/sign_in_model.h"

#include "app/ui/design/texts.h"

namespace app {

AuthModel::AuthModel(interface::AccountClient& client, interface::WebAuthenticator* web, Action signedIn)
    : client_(client), web_(web), signed_in_(std::move(signedIn)) {
  // The names are copied into a vector because the handler is kept, while the array behind an
  // initializer list ends with the statement that made it.
  const auto edited = [this](std::initializer_list<const char*> fields) {
    return [this, fields = std::vector<std::string>(fields.begin(), fields.end())] {
      auto left = issues.peek();
      for (const std::string& field : fields) left.erase(field);
      issues = left;
      banner = "";
    };
  };
  displayName.react(edited({"display_name"}));
  email.react(edited({"email", "password"}));  // a password must not be like the address
  password.react(edited({"password"}));
  acceptedTerms.react(edited({"accepted_terms"}));
}

// Asks whether enough is typed, not whether it is valid; `submit` checks that. Signing in needs an
// address and a password, a new account also a name and the accepted terms.
bool AuthModel::canSubmit() const {
  if (busy || screen == Screen::welcome || email->empty() || password->empty()) return false;
  return screen == Screen::signIn || (!displayName->empty() && acceptedTerms);
}

std::optional<model::PasswordCheck> AuthModel::passwordCheck() const {
  if (password->empty()) return {};
  return model::check_password(*password, *email);
}

std::string AuthModel::issue(const std::string& field) const {
  const auto found = issues->find(field);
  return found == issues->end() ? "" : found->second;
}

// The name, the address and the accepted terms stay when the reader changes screens; the password
// does not.
void AuthModel::show(Screen next) {
  screen = next;
  password = "";
  issues = std::map<std::string, std::string>();
  banner = "";
}

void AuthModel::submit() {
  // Checked here as well, so that a submit that did not ask `canSubmit` cannot start a second
  // call.
  if (busy.peek() || screen.peek() == Screen::welcome) return;
  const model::SignUpInput input{displayName.peek(), email.peek(), password.peek(), acceptedTerms.peek()};
  const bool isNew = screen.peek() == Screen::createAccount;
  const auto wrong = isNew ? model::validate_sign_up(input) : model::validate_sign_in(input.email, input.password);
  if (!wrong.empty()) return refuse(wrong);
  run(isNew ? client_.createAccount(input) : client_.signIn(input.email, input.password));
}

void AuthModel::signIn(interface::SocialProvider provider) {
  if (web_ && !busy.peek()) run(client_.signInWith(provider, *web_), true);
}

void AuthModel::signInWithPasskey() {
  if (web_ && !busy.peek()) run(client_.signInWithPasskey(*web_), true);
}

void AuthModel::cancel() { job_.cancel(); }
void AuthModel::openAgain() {
  if (web_) web_->openAgain();
}

void AuthModel::run(core::Call<void> call, bool usesBrowser) {
  busy = true;
  inBrowser = usesBrowser;
  issues = std::map<std::string, std::string>();
  banner = "";
  job_.run(std::move(call), [this](const core::Result<void>& done) {
    busy = false;
    inBrowser = false;
    if (done) {
      // Cleared before the callback, which comes last: nothing here touches the model after it.
      password = "";
      return signed_in_();
    }
    // A cancelled call is no failure to report: the form stays as typed, with no message.
    if (done.error().is_cancelled()) return;
    refuse(done.error().issues, readable(done.error()));
  });
}

void AuthModel::refuse(const std::vector<core::FieldIssue>& found, std::string otherwise) {
  const bool isNew = screen.peek() == Screen::createAccount;
  std::map<std::string, std::string> messages;
  // The first message of a field wins. On the sign-in screen a lone issue with "display_name" has
  // no field to stand at, so it replaces `otherwise` and becomes the banner.
  for (const auto& [field, message] : found)
    if (field == "email" || field == "password" || (isNew && (field == "display_name" || field == "accepted_terms")))
      messages.try_emplace(field, message);
    else
      otherwise = message;  // of a field that this form does not have
  if (messages.empty()) banner = std::move(otherwise);
  issues = std::move(messages);
  // Counts up even when the messages equal the last ones, so that a repeated refusal is still a
  // change.
  refusals = refusals.peek() + 1;
}

}  // namespace app
