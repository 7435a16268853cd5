// One of a reader's computers: its data folder, and the service that QVL_API_BASE and QVL_OIDC_ISSUER name.
#include <cstdlib>
#include <future>
#include <iostream>

#include "core/api_client/books.h"
#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/features/sync.h"
#include "core/interface/account.h"
#include "core/interface/library.h"
#include "core/service/uploads.h"
#include "tests/console/commands.h"
#include "tests/console/file_store.h"

namespace console {
namespace {

using core::Stop;

// There is no main thread to keep free, so answers are taken where they arrive.
struct Loop final : core::Loop {
  void post(std::function<void()> step) override { step(); }
};

std::string setting(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

std::string read_line(const std::string& prompt) {
  std::cout << prompt << ": " << std::flush;
  std::string line;
  std::getline(std::cin, line);
  return line;
}

void ignore(model::Progress) {}

// Shows the address of a page and takes the one to which the browser was sent back.
class Browser final : public interface::WebAuthenticator {
 public:
  std::string authenticate(std::string url, std::string scheme, Stop) override {
    std::cout << "Open this page:\n" << url << '\n';
    while (std::cin) {
      const std::string callback = read_line("The address that it leads to, " + scheme + ":...");
      if (model::is_sign_in_answer(callback, url)) return callback;
    }
    throw core::Cancelled();
  }
};

struct Computer {
  explicit Computer(const std::string& folder)
      : store(folder), core({setting("QVL_API_BASE"), setting("QVL_OIDC_ISSUER"), folder, false}, clock, store) {}
  ~Computer() { core.finish(); }

  template <class T>
  T result(core::Call<T> call) {
    const auto answer = std::make_shared<std::promise<core::Result<T>>>();
    std::move(call).start(std::make_shared<core::Caller>(loop),
                          [=](core::Result<T> result) { answer->set_value(std::move(result)); });
    core::Result<T> result = answer->get_future().get();
    if (!result) throw core::Failure(result.error());
    return *std::move(result);
  }
  std::shared_ptr<service::Account> reader() { return core.session.account({}); }

  Loop loop;
  core::SystemClock clock;
  FileStore store;
  service::Core core;
  features::Features features{core};
  const service::Credentials credentials = [this](const service::Account& account, const Stop& stop) {
    return core.session.fresh_credential(account, stop);
  };
  interface::AccountClient& account = *features.clients().account;
  interface::CoreClient& library = *features.clients().core;
  Browser browser;
};

void sign_up(const Arguments& arguments) {
  Computer computer(arguments[0]);
  computer.result(computer.account.createAccount({arguments[1], arguments[2], read_line("Password"), true}));
}

void sign_in(const Arguments& arguments) {
  Computer computer(arguments[0]);
  computer.result(computer.account.signIn(arguments[1], read_line("Password")));
}

void sign_in_with(const Arguments& arguments) {
  Computer computer(arguments[0]);
  if (arguments[1] == "passkey") return computer.result(computer.account.signInWithPasskey(computer.browser));
  const auto provider = arguments[1] == "apple" ? interface::SocialProvider::apple : interface::SocialProvider::google;
  computer.result(computer.account.signInWith(provider, computer.browser));
}

void add_passkey(const Arguments& arguments) {
  Computer computer(arguments[0]);
  computer.result(computer.account.addPasskey(computer.browser));
}

void sign_out(const Arguments& arguments) {
  Computer computer(arguments[0]);
  computer.result(computer.library.signOut());
}

void me(const Arguments& arguments) {
  Computer computer(arguments[0]);
  const model::Me me = computer.result(computer.library.me());
  const bool has_passkey = computer.result(computer.account.hasPasskey());
  const auto plan = computer.result(computer.features.clients().plan->accountPlan());
  std::cout << me.display_name.value_or("?") << " <" << me.email.value_or("?") << ">, "
            << (has_passkey ? "with" : "without") << " a passkey, " << plan.used_bytes << " of " << plan.quota_bytes
            << " bytes used\n";
}

void sync(const Arguments& arguments) {
  Computer computer(arguments[0]);
  service::Core& core = computer.core;
  computer.reader();
  const auto done = features::Sync(core.api, core.clock, core.accounts, computer.credentials).pass(ignore, {});
  std::cout << done.pushed << " changes sent, " << done.pulled << " taken\n";
}

void books(const Arguments& arguments) {
  Computer computer(arguments[0]);
  for (const model::BookSummary& book : computer.core.accounts.current()->cache->list_books())
    std::cout << book.id.text() << ' ' << book.metadata.title << '\n';
}

void upload(const Arguments& arguments) {
  Computer computer(arguments[0]);
  service::Core& core = computer.core;
  const std::filesystem::path file = arguments[1];
  const core::FileDigest digest = core::hash_file(file, {});
  service::Uploads uploads(core.api, core.clock, core.accounts, computer.credentials);
  const auto outcome =
      uploads.upload_book(*computer.reader(), file,
                          {digest.hash.text(), digest.size, file.filename(), "application/octet-stream"}, ignore, {});
  std::cout << outcome.completed.book_id.text() << '\n';
}

void download(const Arguments& arguments) {
  Computer computer(arguments[0]);
  const api_client::ApiClient& api = computer.core.api;
  const auto ticket = api.ask(api_client::download_ticket(core::Id::parse(arguments[1]), {}),
                              computer.credentials(*computer.reader(), {}), {});
  core::write_file(arguments[2], api_client::fetch_file(api, ticket.value, ignore, {}));
}

constexpr Command commands[] = {
    {"sign-up", "NAME EMAIL", 2, sign_up},
    {"sign-in", "EMAIL", 1, sign_in},
    {"sign-in-with", "apple|google|passkey", 1, sign_in_with},
    {"add-passkey", "", 0, add_passkey},
    {"sign-out", "", 0, sign_out},
    {"me", "", 0, me},
    {"sync", "", 0, sync},
    {"books", "", 0, books},
    {"upload", "FILE", 1, upload},
    {"download", "BOOK FILE", 2, download},
};

}  // namespace

std::span<const Command> account_commands() { return commands; }

}  // namespace console
