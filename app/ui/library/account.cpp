#include "app/ui/library/account.h"

#include "app/ui/design/texts.h"
#include "app/ui/library/model.h"
#include "app/ui/reader/model.h"
#include "core/base/log.h"
#include "core/model/problem.h"

namespace app {

Account::Account(LibraryModel& library) : library_(library) {
  if (library.clients.core->isSignedIn()) phase = Phase::ready;
}

void Account::signedIn() {
  // A sign-in that ended by itself has put nothing away. What was typed goes on if this is the same reader.
  const auto is_theirs = [this](const core::Id& book) { return !library_.clients.core->book(book); };
  if (const auto edited = library_.editing.editor.peek(); edited && is_theirs(edited->book.peek().id))
    library_.editing.drop({edited->book.peek().id});
  for (const auto& [book, reader] : std::map(library_.readers()))
    if (is_theirs(book)) reader->leaveEditor();
  library_.closeReaders();
  forget();
  phase = Phase::ready;
  library_.browse.isLoading = true;
  library_.browse.reload();
  if (interface::LiveClient* live = library_.clients.live) {
    live->stop();  // an earlier session that ended by itself left its line waiting
    live->start();
  }
  refreshUser();
  library_.sync.settle();
  library_.imports.signedIn();
}

void Account::refreshUser() {
  if (std::exchange(isRefreshing_, true)) return;
  job_.run(library_.clients.core->me(), [this](core::Result<model::Me> me) {
    if (!me && me.error().is_cancelled) return;  // another may run
    isRefreshing_ = false;
    if (me)
      user = std::move(*me);
    else  // the sync beside it tells that the service is out of reach
      presentError(me.error(), me.error().category == core::ErrorCategory::unavailable);
  });
}

void Account::signOut() {
  library_.editing.leave([this](bool may_leave) {
    if (may_leave) library_.closeReaders([this] { leave(); });
  });
}

void Account::leave() {
  if (phase.peek() != Phase::ready) return;
  phase = Phase::signedOut;
  forget();
  if (library_.clients.live) library_.clients.live->stop();
  AuthModel* const auth = library_.auth.get();
  if (auth) {
    auth->show(AuthModel::Screen::welcome);
    auth->displayName = "";  // the next reader may be another
    auth->email = "";
    auth->acceptedTerms = false;
    auth->busy = true;  // or the next reader is signed out
  }
  leaving_.run(library_.clients.core->signOut(), [this, auth](const core::Result<void>& done) {
    if (auth) auth->busy = false;
    if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
    if (!done) presentError(done.error());
  });
}

void Account::forget() {
  library_.imports.clear();
  library_.sync.clear();
  job_.cancel();
  isRefreshing_ = false;
  user = std::nullopt;
  lastError = std::nullopt;
  library_.edits.clear();
  library_.navigation.clear();
  library_.browse.clear();
  library_.toasts.clear();
  if (library_.covers) library_.covers->clear();
}

void Account::presentError(const core::CoreError& error, bool quiet) {
  if (error.is_cancelled) return;
  core::log(core::Level::warn, "library",
            (quiet ? "quiet: " : "shown: ") + json::encode(error.category) + ' ' + error.message);
  const bool ends = error.category == core::ErrorCategory::unauthenticated;
  if (ends && phase.peek() == Phase::ready) {
    phase = Phase::signedOut;
    if (AuthModel* const auth = library_.auth.get()) {
      auth->show(AuthModel::Screen::signIn);
      if (const auto& gone = user.peek()) auth->email = gone->email.value_or("");
    }
  }
  if (!ends && quiet) return;
  core::CoreError shown = error;
  shown.message = readable(error);
  lastError = std::move(shown);
}

}  // namespace app
