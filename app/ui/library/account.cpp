#include "app/ui/library/account.h"

#include "app/ui/library/app_model.h"

namespace app {

Account::Account(AppModel& root) : id(root.clients.core->accountId()), root_(root) {}

bool Account::hasEnded() const { return !root_.library.peek() || &root_.library.peek()->account != this; }

bool Account::isReady() const { return root_.phase.peek() == AppModel::Phase::ready && !hasEnded(); }

void Account::refreshUser() {
  if (!isReady() || std::exchange(isRefreshing_, true)) return;
  job_.run(root_.clients.core->me(), [this](core::Result<model::Me> me) {
    isRefreshing_ = false;
    if (!me) return presentError(me.error(), true);  // nobody asked, and the sync beside it tells
    user = std::move(*me);
    if (!id.peek() && isReady()) id = root_.clients.core->accountId();
  });
}

void Account::signOut() {
  if (!hasEnded()) root_.signOut();
}

void Account::presentError(const core::CoreError& error, bool quiet) {
  if (!hasEnded()) root_.presentError(error, quiet);
}

}  // namespace app
