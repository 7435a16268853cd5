#include "app/ui/library/account.h"

#include "app/ui/library/model.h"
#include "core/base/log.h"

namespace app {

Account::Account(LibraryModel& library) : library_(library) {
  if (library.clients.core->isSignedIn()) phase = Phase::ready;
}

void Account::signedIn() {
  lastError = std::nullopt;
  phase = Phase::ready;
  library_.browse.reload();
  if (library_.clients.live) library_.clients.live->start();
  refreshUser();
  library_.sync.settle();
}

void Account::refreshUser() {
  if (std::exchange(isRefreshing_, true)) return;
  job_.run(library_.clients.core->me(), [this](core::Result<model::Me> me) {
    isRefreshing_ = false;
    if (me)
      user = std::move(*me);
    else
      presentError(me.error());
  });
}

void Account::signOut() {
  library_.editing.leave([this](bool may_leave) {
    if (!may_leave) return;
    library_.closeReaders();
    library_.imports.clear();
    library_.sync.clear();
    if (library_.clients.live) library_.clients.live->stop();
    job_.cancel();
    isRefreshing_ = false;
    phase = Phase::signedOut;
    user = std::nullopt;
    library_.navigation.clear();
    library_.browse.clear();
    if (library_.covers) library_.covers->clear();
    if (library_.auth) library_.auth->show(AuthModel::Screen::welcome);
    job_.run(library_.clients.core->signOut(), [this](const core::Result<void>& done) {
      if (!done) presentError(done.error());
    });
  });
}

void Account::presentError(const core::CoreError& error, bool quiet) {
  if (error.is_cancelled) return;
  core::log(core::Level::warn, "library", (quiet ? "quiet: " : "shown: ") + error.message);
  const bool ends = error.category == core::ErrorCategory::unauthenticated;
  if (ends) phase = Phase::signedOut;
  if (ends || !quiet) lastError = error;
}

}  // namespace app
