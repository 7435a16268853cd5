#include "core/service/account.h"

#include <utility>

#include "core/base/error.h"
#include "core/base/files.h"

namespace service {

void Accounts::open(const std::filesystem::path& folder, std::optional<core::Id> id) {
  core::make_private_folder(folder);
  auto account = std::make_shared<Account>(folder, std::move(id), 1, std::make_unique<cache::Cache>(folder, clock_));
  auto current = current_.lock();
  if (*current) account->generation = (*current)->generation + 1;
  current->swap(account);
  note_change();
}

std::shared_ptr<Account> Accounts::current() const { return *current_.lock(); }

void Accounts::check(const Account& account) const {
  if (current()->generation != account.generation)
    throw core::Failure(core::ErrorCategory::unauthenticated, "the account changed; sync stopped");
}

}  // namespace service
