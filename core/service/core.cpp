/*
 * Builds what the features share, checks the configured addresses before anything uses them, and
 * takes it all down in a fixed order. Work on an account that is being left goes through the
 * `edits` queue, behind the changes already asked for. That queue therefore has to outlast the
 * session and the other workers, and `finish` ends it last.
 */
#include "core/service/core.h"

#include <utility>

#include "core/base/log.h"

namespace service {
namespace {

constexpr std::uint64_t file_budget = 2ull << 30;  // bytes of book files and covers that an account keeps here
// One day. Files used within it stay even if they exceed the budget together.
constexpr std::int64_t shortest_stay = 86'400;  // seconds that a file is kept after its last use, whatever the budget

net::Url parsed(std::string_view key, const std::string& address) {
  auto url = net::Url::parse(address);
  if (!url) throw core::Failure(core::ErrorCategory::invalid_input, std::string(key) + ": " + url.error());
  return *std::move(url);
}

Configuration checked(const Configuration& configuration) {
  check_addresses(configuration);
  return configuration;
}

net::Options options(const Configuration& configuration) {
  // Dereferenced without a test, which holds only for addresses that `check_addresses` has let
  // through.
  const auto is_https = [](const std::string& address) { return net::Url::parse(address)->scheme == "https"; };
  // One plain http address, API or identity provider, turns the restriction off for the whole
  // client.
  return {.https_only = is_https(configuration.api_base) && is_https(configuration.issuer)};
}

}  // namespace

void check_addresses(const Configuration& configuration) {
  const struct {
    std::string_view key, name;  // `name` is empty where any scheme of a program will do
    const std::string& address;
  } addresses[] = {{"api_base", "API", configuration.api_base},
                   {"oidc_issuer", "identity provider", configuration.issuer},
                   {"redirect_uri", "", configuration.redirect_uri}};
  for (const auto& [key, name, address] : addresses) {
    const net::Url url = parsed(key, address);
    if (url.scheme == "https") continue;
    if (configuration.requires_https) {
      if (!name.empty() || url.scheme == "http")
        throw core::Failure(core::ErrorCategory::invalid_input,
                            std::string(key) + " must be an https address in this build: " + address);
    } else if (!name.empty() && !(url.scheme == "http" && url.is_loopback())) {
      throw core::Failure(core::ErrorCategory::invalid_input,
                          "the " + std::string(name) + " address must use https: " + url.text());
    }
  }
}

// Members are built in the order in which the class declares them, not as listed here.
// `configuration` comes first, so `options` and `parsed` work on checked addresses.
Core::Core(const Configuration& configuration, const core::Clock& clock, TokenStore& tokens)
    : configuration(checked(configuration)),
      clock(clock),
      network_(clock),
      api(net::Client(network_, options(configuration)), clock, parsed("api_base", configuration.api_base)),
      data_folder(configuration.data_folder),
      accounts(clock),
      session(*this, tokens),
      uploads(api, clock, accounts, [this](const Account& account, const core::Stop& stop) {
        return session.fresh_credential(account, stop);
      }) {}

void Core::make_room(const Account& account, std::string_view after) const {
  try {
    account.cache->evict(file_budget, shortest_stay);
  } catch (const std::exception& failure) {
    core::log(core::Level::warn, "qvl_core", "eviction after " + std::string(after) + " failed", {{"error", failure}});
  }
}

void Core::leave(std::shared_ptr<Account> account) {
  // Null is what `install` and `close` give when there was no account to leave.
  if (!account) return;
  const auto done = edits.start([account = std::move(account)](const core::Stop&) {
    for (const model::UndoFailure& failure : finish_all(*account))
      core::log(core::Level::error, "qvl_core", "a change is lost with its account", {{"error", failure.message}});
  });
  // Waits until the job is done, so this must not be called from a job on `edits`: it would wait
  // for one queued behind itself.
  done.wait({});
}

void Core::finish() {
  session.finish();
  workers.finish();
  try {
    // `current` may give null, which `leave` accepts, or throw why the last account was closed,
    // which is only logged. Either way `edits` is finished below.
    leave(accounts.current());
  } catch (const std::exception& failure) {  // no account is open
    core::log(core::Level::warn, "qvl_core", "nothing to finish", {{"error", failure}});
  }
  edits.finish();
}

}  // namespace service
