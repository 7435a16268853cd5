/*
 * Runs a sync pass from start to end and remembers when the service wants to be left alone.
 * Control goes through the salt, the push, the pull and what is owed, all sharing one SyncPass
 * that collects the counts and a possible refusal. A failure is searched for a requested wait,
 * which the next pass checks before it sends anything. The device-id salt is cached as hex text
 * and read back from there.
 */
#include "core/features/sync/sync.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "core/base/base64.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/cache/meta.h"
#include "core/features/context.h"
#include "core/features/owed.h"
#include "core/features/sync/pass.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using core::ErrorCategory;
using core::Failure;

constexpr std::string_view salt_note = "account.device_id_salt";
constexpr std::uint64_t longest_wait = 900;  // seconds, that the service can ask for

// The decoded bytes must fill the digest exactly; anything shorter or longer is a failure, which
// fetch_salt logs without ending the pass.
core::Digest decode_salt(std::string_view text) {
  const auto bytes = core::from_base64url(core::trim(text));
  core::Digest salt;
  if (!bytes || bytes->size() != salt.size())
    throw Failure(ErrorCategory::internal, "The server sent a malformed device-id salt.");
  std::ranges::copy(*bytes, salt.begin());
  return salt;
}

// Its absence fails no pass: the next one asks again.
void fetch_salt(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  // A cached text that can't be read counts as absent here, so it is fetched again and replaced.
  if (device_id_salt(cache)) return;
  try {
    const auto answer = pass.ask<model::DeviceIdSalt>({.address = "/v1/me/device-id-salt"});
    cache.set_meta(salt_note, core::hex(decode_salt(answer.salt)));
    core::log(core::Level::info, "qvl_core", "device-id salt cached");
  } catch (const Failure& failure) {
    core::log(core::Level::warn, "qvl_core", "device-id salt not fetched; device ids stay unkeyed for now",
              {{"error", failure}});
  }
}

}  // namespace

std::optional<core::Digest> device_id_salt(const cache::Cache& cache) {
  const std::string text = cache.get_meta(salt_note).value_or("");
  core::Digest salt;
  if (text.size() != 2 * salt.size()) return {};
  for (std::size_t i = 0; i < salt.size(); ++i) {
    const char* const digits = text.data() + 2 * i;
    // Each byte takes two digits, and both must be used up: "7f" gives 127, while "7g" stops
    // behind the 7 and makes the whole salt absent.
    if (std::from_chars(digits, digits + 2, salt[i], 16).ptr != digits + 2) return {};
  }
  return salt;
}

void take_part(const service::Account& account) {
  if (account.cache->get_meta(cache::meta::only_listens) != "0")
    account.cache->set_meta(cache::meta::only_listens, "0");  // kept, since the first pass may be still to come
}

Sync::Sync(const api_client::ApiClient& api, const core::Clock& clock, service::Accounts& accounts,
           core::Workers& edits, Credentials credentials)
    : api_(api), clock_(clock), accounts_(accounts), edits_(edits), credentials_(std::move(credentials)) {}

interface::SyncReport Sync::pass(const Report& report, const core::Stop& stop) {
  const auto alone = one_pass_.enter(stop);
  // Checked only once the gate is passed, so a pass that stood waiting also sees the wait that the
  // one before it has just noted.
  check_wait();
  const std::shared_ptr<service::Account> account = accounts_.current();
  // Whether a series is going on is read once, here; one that begins later doesn't change this
  // pass.
  SyncPass pass{api_, accounts_, *account, clock_, edits_, credentials_, report, stop, series_ > 0};
  try {
    fetch_salt(pass);
    // A refused push is held back instead of thrown, so the edits of other devices still come in.
    // It is thrown again after the last step, and the caller learns of it then.
    pass.refused = push(pass);
    pull(pass);
    settle_owed(pass);
    if (pass.refused) std::rethrow_exception(pass.refused);
  } catch (...) {
    // What was pulled or repointed before the failure stays in the cache, so the change has to be
    // announced here too.
    if (pass.result.pulled || pass.result.repointed) accounts_.note_change();
    note_wait(std::current_exception());
    throw;
  }
  accounts_.note_change();
  interface::SyncReport& result = pass.result;
  result.pending = account->cache->pending_summary().queued;
  report({model::Progress::Phase::done, result.pulled, {}});
  core::log(core::Level::debug, "qvl_core", "sync complete",
            {{"pushed", result.pushed},
             {"push_duplicates", result.push_duplicates},
             {"pulled", result.pulled},
             {"rejected", result.rejected},
             {"parked", result.parked},
             {"pending", result.pending},
             {"repointed", result.repointed}});
  return result;
}

// Throws while the wait lasts and clears it once it is over. The seconds are rounded down but are
// at least 1: 2500 ms left reads as 2 s, 400 ms as 1 s.
void Sync::check_wait() {
  auto not_before = not_before_.lock();
  if (!*not_before) return;
  const auto left = **not_before - clock_.now();
  if (left <= 0ms) return not_before->reset();
  const auto seconds = std::max<std::int64_t>(std::chrono::floor<std::chrono::seconds>(left).count(), 1);
  throw Failure(ErrorCategory::rate_limited,
                "the server asked us to wait; retrying in " + std::to_string(seconds) + " s");
}

// Throwing the failure again is the way to find its type. Only an ApiError that names a wait
// counts, capped at longest_wait: 3600 becomes 900. The rest is swallowed here, since pass throws
// the original on to its caller.
void Sync::note_wait(const std::exception_ptr& failure) {
  try {
    std::rethrow_exception(failure);
  } catch (const api_client::ApiError& error) {
    if (error.retry_after)
      *not_before_.lock() = clock_.now() + std::chrono::seconds(std::min(*error.retry_after, longest_wait));
  } catch (...) {}
}

std::shared_ptr<Sync> make_sync(service::Core& core, service::Credentials credentials) {
  return std::make_shared<Sync>(core.api, core.clock, core.accounts, core.edits, std::move(credentials));
}

}  // namespace features
