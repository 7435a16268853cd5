// Signing in and out, and files at the service.
#include <iostream>

#include "core/api_client/books.h"
#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/service/uploads.h"
#include "tests/console/commands.h"
#include "tests/console/computer.h"

namespace console {
namespace {

using core::Stop;

// At the end of the input this returns an empty string and leaves std::cin failed, which is what
// ends the loop in Browser.
std::string read_line(const std::string& prompt) {
  std::cout << prompt << ": " << std::flush;
  std::string line;
  std::getline(std::cin, line);
  return line;
}

// Shows the address of a page and takes the one to which the browser was sent back.
class Browser final : public interface::WebAuthenticator {
 public:
  // Asks until the address passes is_sign_in_answer for the page shown, so a mistyped one is asked
  // for again. If the input ends first, the sign-in is given up with Cancelled.
  std::string authenticate(std::string url, std::string scheme, Stop) override {
    std::cout << "Open this page:\n" << url << '\n';
    while (std::cin) {
      const std::string callback = read_line("The address that it leads to, " + scheme + ":...");
      if (model::is_sign_in_answer(callback, url)) return callback;
    }
    throw core::Cancelled();
  }
};

void sign_up(Computer& computer, const Arguments& arguments) {
  computer.result(computer.account.createAccount({arguments[0], arguments[1], read_line("Password"), true}));
}

void sign_in(Computer& computer, const Arguments& arguments) {
  computer.result(computer.account.signIn(arguments[0], read_line("Password")));
}

void sign_in_with(Computer& computer, const Arguments& arguments) {
  Browser browser;
  // A passkey has its own call and is no SocialProvider, so it is handled before the provider is
  // chosen.
  if (arguments[0] == "passkey") return computer.result(computer.account.signInWithPasskey(browser));
  const auto provider = arguments[0] == "apple" ? interface::SocialProvider::apple : interface::SocialProvider::google;
  computer.result(computer.account.signInWith(provider, browser));
}

void add_passkey(Computer& computer, const Arguments&) {
  Browser browser;
  computer.result(computer.account.addPasskey(browser));
}

void sign_out(Computer& computer, const Arguments&) { computer.result(computer.library.signOut()); }

// The three answers are awaited one after another before anything is printed, so a failure in one
// of them leaves no half line.
void me(Computer& computer, const Arguments&) {
  const model::Me me = computer.result(computer.library.me());
  const bool has_passkey = computer.result(computer.account.hasPasskey());
  const auto plan = computer.result(computer.features.clients().plan->accountPlan());
  std::cout << me.display_name.value_or("?") << " <" << me.email.value_or("?") << ">, "
            << (has_passkey ? "with" : "without") << " a passkey, " << plan.used_bytes << " of " << plan.quota_bytes
            << " bytes used\n";
}

void upload(Computer& computer, const Arguments& arguments) {
  const std::filesystem::path file = arguments[0];
  // The file is hashed before the upload, since the request states its hash and size along with
  // its name.
  const core::FileDigest digest = core::hash_file(file, {});
  const auto outcome = computer.core.uploads.upload_book(
      *computer.reader(), file, {digest.hash.text(), digest.size, file.filename(), "application/octet-stream"}, ignore,
      {});
  std::cout << outcome.completed.book_id.text() << '\n';
}

void download(Computer& computer, const Arguments& arguments) {
  const api_client::ApiClient& api = computer.core.api;
  // The ticket is asked for with the account's credential, and the file is then fetched by the
  // ticket's value. write_file runs after the whole fetch, so a failed fetch leaves the target
  // file alone.
  const auto ticket = api.ask(api_client::download_ticket(core::Id::parse(arguments[0]), {}),
                              computer.core.session.fresh_credential(*computer.reader(), {}), {});
  core::write_file(arguments[1], api_client::fetch_file(api, ticket.value, ignore, {}));
}

// The count must cover the highest index that the function reads, because the functions don't
// check it: sign_up reads arguments[0] and arguments[1], hence 2. The password is asked for at run
// time and so isn't counted.
constexpr ComputerCommand commands[] = {
    {"sign-up", "NAME EMAIL", 2, sign_up},
    {"sign-in", "EMAIL", 1, sign_in},
    {"sign-in-with", "apple|google|passkey", 1, sign_in_with},
    {"add-passkey", "", 0, add_passkey},
    {"sign-out", "", 0, sign_out},
    {"me", "", 0, me},
    {"upload", "FILE", 1, upload},
    {"download", "BOOK FILE", 2, download},
};

}  // namespace

// The table is static, so the span and pointers into it stay valid until the program ends.
std::span<const ComputerCommand> account_commands() { return commands; }

}  // namespace console
