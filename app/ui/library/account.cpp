/*
 * Ties the models of one reader to the program's sign-in, which they may outlive. Calls that would
 * end the sign-in or report an error first ask hasEnded(), so that they never touch the next
 * reader's.
 */
#include "app/ui/library/account.h"

#include "app/ui/library/leave_question.h"

namespace app {

Account::Account(LibraryModel& library, SignInHooks signIn)
    : id(library.clients.core->accountId()), library_(library), sign_in_(std::move(signIn)) {}

bool Account::hasEnded() const { return !sign_in_.isOf(library_); }

bool Account::isReady() const { return sign_in_.isHere() && !hasEnded(); }

void Account::refreshUser() {
  // The exchange sets the flag only once the reader is ready, and a second call returns here. The
  // answer clears it first, so a failure doesn't block later calls.
  if (!isReady() || std::exchange(isRefreshing_, true)) return;
  job_.run(library_.clients.core->me(), [this](core::Result<model::Me> me) {
    isRefreshing_ = false;
    if (!me) return presentError(me.error(), true);  // nobody asked, and the sync beside it tells
    user = std::move(*me);
    if (!hasEnded()) library_.surroundings.preferences.set("account.email", user.peek()->email.value_or(""));
    if (!id.peek() && isReady()) id = library_.clients.core->accountId();
  });
}

// Some try to mend a lost connection so.
void Account::signOut() {
  if (hasEnded()) return;
  const interface::LiveClient* const live = library_.clients.live;
  // No question is needed while the sync works or the live connection stands.
  if (!library_.sync.hasFailed.peek() || (live && live->state() == model::LiveState::live)) return sign_in_.end();
  library_.get<LeaveQuestion>().ask(
      "Signing in again needs a connection. Until there is one, your books can't be opened on this computer.",
      [this](bool leaves) {
        // The sign-in may have ended while the question was open.
        if (leaves && !hasEnded()) sign_in_.end();
      },
      {"Quarrendel can't be reached", "Stay", "Sign Out Anyway"});
}

void Account::presentError(const core::CoreError& error, bool quiet) {
  if (!hasEnded()) sign_in_.presentError(error, quiet);
}

}  // namespace app
