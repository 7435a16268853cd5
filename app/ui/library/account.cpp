#include "app/ui/library/account.h"

#include "app/ui/library/leave_question.h"
#include "app/ui/program/app_model.h"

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
    if (!hasEnded()) root_.surroundings.preferences.set("account.email", user.peek()->email.value_or(""));
    if (!id.peek() && isReady()) id = root_.clients.core->accountId();
  });
}

// Some try to mend a lost connection so.
void Account::signOut() {
  if (hasEnded()) return;
  LibraryModel& library = *root_.library.peek();
  const interface::LiveClient* const live = library.clients.live;
  if (!library.sync.hasFailed.peek() || (live && live->state() == model::LiveState::live)) return root_.signOut();
  library.get<LeaveQuestion>().ask(
      "Signing in again needs a connection. Until there is one, your books can't be opened on this computer.",
      [this](bool leaves) {
        if (leaves && !hasEnded()) root_.signOut();
      },
      {"Quarrendel can't be reached", "Stay", "Sign Out Anyway"});
}

void Account::presentError(const core::CoreError& error, bool quiet) {
  if (!hasEnded()) root_.presentError(error, quiet);
}

}  // namespace app
