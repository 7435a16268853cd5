/*
 * Opens, exchanges and closes the library of the account in use. `open` is `prepare` and then
 * `install`: the first finds or builds an Account around a cache, the second swaps it in and hands
 * back the one that was left. On its way a library passes through `open_sound`, which starts a
 * damaged one afresh, and `open_library`, which checks whose it is. `open_` holds weak references
 * only, so an account lives as long as somebody works with it. `carry_over` copies pending edits
 * and drafts from one open account into another.
 */
#include "core/service/account.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "core/base/error.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/sqlite.h"
#include "core/cache/salvage.h"
#include "core/json/codec.h"
#include "core/sync/settings.h"

namespace service {
namespace {

constexpr std::string_view owner_note = "account.id", prompts_note = "reading.prompts";
constexpr const char* damage_met =
    "The library on this computer is damaged. Quit Quarrendel and open it again to have the library fetched anew.";

// Before the account's devices shared this choice, each library kept its own.
void adopt_local_setting(cache::Cache& cache) {
  constexpr std::string_view field = "auto_mark_read_on_finish", note = "reading.auto_mark_read_on_finish";
  try {
    const auto local = cache.get_meta(note);
    if (!local) return;
    // A value that the shared settings already hold wins over the local one, and only a local "1"
    // is passed on.
    if (*local == "1" && !cache.settings_state().fields.contains(std::string(field)))
      cache.record({core::sync::set_setting(field, true).value()});
    // Deleted last: if recording throws, the note stays and the next opening tries again.
    cache.delete_meta(note);
  } catch (const std::exception& failure) {
    core::log(core::Level::warn, "qvl_core", "couldn't adopt the local auto-mark-read setting", {{"error", failure}});
  }
}

// The library in this folder, which belongs to the reader `id`.
std::unique_ptr<cache::Cache> open_library(const std::filesystem::path& folder, const std::optional<core::Id>& id,
                                           const core::Clock& clock) {
  core::make_private_folder(folder);
  auto cache = std::make_unique<cache::Cache>(folder, clock);
  if (id) {
    const auto owner = cache->get_meta(owner_note);
    if (owner && core::Id::parse(*owner) != *id) {
      // Closed before the folder is set aside, since closing SQLite later would touch files by
      // names that the new library uses. The call below then finds no foreign owner.
      cache.reset();
      core::log(core::Level::warn, "qvl_core::slots",
                "a slot's database belongs to another account; starting it afresh",
                {{"kept_as", core::set_aside(folder).string()}});
      return open_library(folder, id, clock);
    }
    // A library without an owner is bound to this reader from here on. Opened without an id, it
    // stays unbound.
    if (!owner) cache->set_meta(owner_note, id->text());
  }
  adopt_local_setting(*cache);
  cache->unhide_all();  // deletions that could still be undone when the program ended
  return cache;
}

}  // namespace

void keep_prompts(Account& account) {
  // The lock lasts for this statement only, so it isn't held while the database is written.
  const std::string prompts = json::encode(account.reading_notices.lock()->prompts);
  // A missing note counts as "[]", so an account that never had a prompt writes nothing.
  if (prompts != account.cache->get_meta(prompts_note).value_or("[]")) account.cache->set_meta(prompts_note, prompts);
}

void carry_over(Account& from, Account& to, bool settings_only) {
  from.cache->restamp();  // one edit from a clock that was ahead, and none would be taken
  std::vector<model::SyncOp> edits = from.cache->pending_batch(std::numeric_limits<std::uint32_t>::max()).ops;
  if (settings_only) std::erase_if(edits, [](const model::SyncOp& edit) { return edit.entity != "settings"; });
  for (model::SyncOp& edit : edits) {  // made when they were made, but the service takes them from this library only
    // A stamp that can't be parsed throws here, before anything has been stored in `to`.
    model::Hlc stamp = model::Hlc::parse(edit.hlc).value();
    stamp.replica = to.cache->replica_id();
    edit.hlc = stamp.text();
  }
  // Shelves, drafts and what is owed stay behind in this case.
  if (settings_only) return to.cache->record(std::move(edits));
  std::vector<cache::Owed> owed = from.cache->owed();
  std::ranges::reverse(owed);  // the newest is noted last
  to.cache->record(std::move(edits), owed);
  for (const model::SmartShelf& shelf : from.cache->shelves()) to.cache->restore_shelf(shelf);
  for (const auto& [form, draft] : from.cache->all_meta(draft_notes)) {
    const auto earlier = to.cache->get_meta(form);
    // If both libraries hold different texts under one name, the one in `to` moves to that name
    // plus "\n" and the carried one takes the plain name. Equal texts leave no second copy.
    if (earlier && earlier != draft) to.cache->set_meta(form + std::string(earlier_draft), *earlier);
    to.cache->set_meta(form, draft);
  }
}

std::shared_ptr<Account> Accounts::open(const std::filesystem::path& folder, std::optional<core::Id> id) {
  return install(prepare(folder, std::move(id)));
}

std::shared_ptr<Account> Accounts::prepare(const std::filesystem::path& folder, std::optional<core::Id> id) {
  {
    auto open = open_.lock();
    std::erase_if(*open, [](const auto& entry) { return entry.second.expired(); });
    const auto known = open->find(folder);
    const auto account = known == open->end() ? nullptr : known->second.lock();
    // Used again only if the id matches too: the same folder asked for with another id gets a new
    // Account. The lock ends with this block, so it isn't held while a database is opened.
    if (account && account->id == id) return account;
  }
  // The generation rises with each Account built, which lets `check` tell apart two that share a
  // folder. If `open_sound` throws, nothing has been entered in `open_` and the current account
  // stays.
  auto account = std::make_shared<Account>(folder, id, ++generation_, open_sound(folder, id));
  std::vector<model::MarkReadPrompt> prompts;
  json::Error unread;
  // Prompts that can't be decoded are left out; they don't keep the library from opening.
  if (json::decode(account->cache->get_meta(prompts_note).value_or("[]"), prompts, unread))
    account->reading_notices.lock()->prompts = std::move(prompts);
  // Captures the folder and not the account: a shared pointer inside the account's own member
  // would keep it alive for good. This object must outlive the watch, which calls into it.
  account->damage_watch.emplace(cache::database_in(folder), [this, folder] {
    if (cache::note_damage(folder)) {
      core::log(core::Level::error, "qvl_core::slots", "the library is damaged; the next start sets it aside");
      tell_damage(damage_met);
    }
    return damage_met;
  });
  open_.lock()->insert_or_assign(folder, account);
  return account;
}

std::unique_ptr<cache::Cache> Accounts::open_sound(const std::filesystem::path& folder,
                                                   const std::optional<core::Id>& id) {
  if (const auto kept = cache::salvage(folder)) {
    core::log(core::Level::error, "qvl_core::slots", "the library is damaged; starting it afresh",
              {{"kept_as", kept->string()}});
    tell_damage("The library on this computer was damaged, so it is fetched again. What there was is kept in " +
                kept->string() + ".");
    return open_library(folder, id, clock_);
  }
  try {
    return open_library(folder, id, clock_);
  } catch (const core::DatabaseError& failure) {
    // Goes round again only for damage that could be noted, because the note is what lets
    // `salvage` set the library aside in the next round. Any other failure goes to the caller.
    if (!failure.is_damaged() || !cache::note_damage(folder)) throw;
  }
  return open_sound(folder, id);
}

void Accounts::tell_damage(const std::string& words) {
  *last_damage_.lock() = words;
  // Sent after it was stored, so whoever subscribes and then asks `last_damage` misses nothing,
  // though the same words may come twice.
  damage.send(words);
}

std::shared_ptr<Account> Accounts::install(std::shared_ptr<Account> account) {
  Current next{account, nullptr};
  std::swap(*current_.lock(), next);
  note_change();
  // Installing the current account again gives null; otherwise the caller would finish off an
  // account that is still in use.
  return next.account == account ? nullptr : std::move(next.account);
}

// With a null `why`, `current` returns a null account and doesn't throw.
std::shared_ptr<Account> Accounts::close(std::exception_ptr why) {
  Current next{nullptr, std::move(why)};
  std::swap(*current_.lock(), next);
  note_change();
  return std::move(next.account);
}

std::shared_ptr<Account> Accounts::current() const {
  auto current = current_.lock();
  if (current->closed) std::rethrow_exception(current->closed);
  return current->account;
}

// Compares generations, not folders or ids. If account 2 was installed after account 1, work that
// began under 1 throws here, even if both belong to the same reader.
void Accounts::check(const Account& account) const {
  auto current = current_.lock();
  if (!current->account || current->account->generation != account.generation)
    throw core::Failure(core::ErrorCategory::unauthenticated, "the account changed; sync stopped");
}

}  // namespace service
