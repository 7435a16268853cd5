#include "app/ui/program/app_model.h"

#include "app/ui/design/texts.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/program/subjects.h"
#include "app/ui/reader/model.h"
#include "core/base/log.h"
#include "core/model/problem.h"

namespace app {

using namespace std::chrono_literals;

AppModel::AppModel(const interface::Clients& clients, const Surroundings& surroundings, ShellHooks hooks)
    : clients(clients),
      surroundings(surroundings),
      hooks(std::move(hooks)),
      settings(clients.settings ? std::make_unique<SettingsModel>(*clients.settings, surroundings.preferences)
                                : nullptr),
      auth(clients.account ? std::make_unique<AuthModel>(*clients.account, this->hooks.web, [this] { signedIn(); })
                           : nullptr),
      freeing_(surroundings.after) {
  if (clients.account)
    sign_in_end_ = clients.account->onSignInEnd([this](const core::CoreError& why) { presentError(why, true); });
  if (!clients.core->isSignedIn()) {
    const std::string email = surroundings.preferences.get("account.email");
    if (auth && !email.empty()) auth->show(AuthModel::Screen::signIn), auth->email = email;
    return;
  }
  library = newLibrary();
  phase = Phase::ready;
  if (clients.live) clients.live->start();
  start(*library.peek());
}

std::shared_ptr<LibraryModel> AppModel::newLibrary() {
  const auto made = std::make_shared<LibraryModel>(
      clients, surroundings, hooks, settings.get(),
      SignInHooks{.isOf = [this](const LibraryModel& one) { return library.peek().get() == &one; },
                  .isHere = [this] { return phase.peek() == Phase::ready; },
                  .end = [this] { signOut(); },
                  .presentError = [this](const core::CoreError& error, bool quiet) { presentError(error, quiet); }});
  const auto asked = [this] {
    if (isAsking() && comeForward) comeForward();
  };
  made->get<LeaveQuestion>().message.react(asked);
  made->editing.unsavedEdits.react(asked);
  addSubjects(*made);
  made->account.id.react([this, &made = *made] {
    start(made);  // this library is another one
    made.sync.settle();
    open({}, {});  // the files that this reader has left
  });
  return made;
}

void AppModel::start(LibraryModel& now) {
  now.start();
  startSubjects(now);
}

void AppModel::signedIn() {
  const auto who = clients.core->accountId();
  if (!library.peek() || !who || library.peek()->account.id.peek() != who) {
    if (const auto& before = library.peek(); before && before->account.id.peek())
      left_files_[*before->account.id.peek()] = before->imports.left();
    endLeaving(false);  // the reader before
    replaceLibrary(newLibrary());
    freeEnded();  // before anything of theirs can go out in this reader's name
  }
  lastError = std::nullopt;
  phase = Phase::ready;
  if (clients.live) {
    clients.live->stop();  // an earlier session that ended by itself left its line waiting
    clients.live->start();
  }
  LibraryModel& now = *library.peek();
  start(now);
  now.account.refreshUser();
  now.sync.settle();
  open(std::exchange(early_files_, {}), {});
  // What a link leads to may come with the first sync.
  if (!early_links_.empty()) now.sync.syncNow([this, links = std::exchange(early_links_, {})] { open({}, links); });
}

void AppModel::open(const std::vector<std::string>& files, const std::vector<std::string>& links) {
  if (LibraryModel* const shown = shownLibrary()) {
    if (!files.empty()) {  // to where they will stand
      shown->browse.query = "";
      shown->navigation.goTo({});
    }
    for (const std::string& link : links) openLink(*shown, link);
    shown->imports.importFiles(files);
    if (const auto& who = shown->account.id.peek()) shown->imports.importFiles(std::exchange(left_files_[*who], {}));
    return;
  }
  early_files_.insert(early_files_.end(), files.begin(), files.end());
  early_links_.insert(early_links_.end(), links.begin(), links.end());
}

bool AppModel::isAsking() const {
  const auto& now = library.peek();
  return now && (now->get<LeaveQuestion>().message.peek() || now->editing.unsavedEdits.peek());
}

// After all was saved for an end that did not come.
static void goOn(LibraryModel& library) {
  if (!library.editing.editor.peek()) library.editing.follow();
}

void AppModel::signOut() {
  if (library.peek()) leave(true, {});
}

void AppModel::quit(std::function<void(bool)> then) { leave(false, std::move(then)); }

void AppModel::leave(bool signsOut, std::function<void(bool)> then) {
  const bool isFirst = !leaving_;
  if (isFirst) leaving_ = std::make_shared<Leaving>();
  leaving_->signsOut |= signsOut;
  if (then) leaving_->waiting.push_back(std::move(then));
  const auto now = library.peek();
  if (!isFirst) {
    if (now) now->keep();  // what was typed since; LeaveQuestion looks again
    if (isAsking() && comeForward) comeForward();
    return;
  }
  const auto end = [this, leaving = leaving_](bool mayLeave) {
    if (leaving != leaving_) return;  // the reader has stayed
    if (mayLeave && clients.live) clients.live->stop();
    mayLeave && leaving->signsOut ? forgetReader() : endLeaving(mayLeave);
  };
  now ? now->leave(end) : end(true);
}

void AppModel::endLeaving(bool hasLeft) {
  const auto leaving = std::exchange(leaving_, {});
  if (!leaving) return;
  if (!hasLeft && library.peek()) goOn(*library.peek());
  for (const auto& then : leaving->waiting) then(hasLeft);
}

void AppModel::forgetReader() {
  phase = Phase::signedOut;
  lastError = std::nullopt;
  replaceLibrary(nullptr);
  surroundings.preferences.set("account.email", "");
  if (auth) {
    auth->show(AuthModel::Screen::welcome);
    auth->displayName = "";  // the next reader may be another
    auth->email = "";
    auth->acceptedTerms = false;
    auth->busy = true;  // or the next reader is signed out
  }
  job_.run(clients.core->signOut(), [this](const core::Result<void>& done) {
    if (auth) auth->busy = false;
    if (!done) presentError(done.error());
    endLeaving(true);
  });
}

// The old one is freed in a later step: it may be the caller, and its views go only when their window is next drawn.
void AppModel::replaceLibrary(std::shared_ptr<LibraryModel> next) {
  const std::shared_ptr<LibraryModel> old = library.peek();
  library = std::move(next);
  if (!old) return;
  old->end();
  ended_.push_back(old);
  freeing_.start(0ms, [this] { freeEnded(); });
}

void AppModel::freeEnded() {
  std::erase_if(ended_, [](const auto& old) { return old.use_count() == 1; });
  if (!ended_.empty()) freeing_.start(20ms, [this] { freeEnded(); });
}

void AppModel::stay() {
  if (!leaving_) return;
  if (leaving_->signsOut) {  // which is meant all the same
    for (const auto& then : std::exchange(leaving_->waiting, {})) then(false);
    return;
  }
  endLeaving(false);
  if (library.peek()) library.peek()->get<LeaveQuestion>().stay();
}

void AppModel::save(std::function<void(bool)> then) {
  const auto now = library.peek();
  if (leaving_) return leave(false, std::move(then));
  if (!now) return then(true);
  now->save([&now = *now, then = std::move(then)](bool saved) {
    goOn(now);
    if (!saved) return then(false);
    // Already now: the sign-in may be renewed for it, and the password store ends together with the program.
    now.send([then] { then(true); });
  });
}

void AppModel::presentError(const core::CoreError& error, bool quiet) {
  if (error.is_cancelled()) return;
  core::log(core::Level::warn, "app",
            (quiet ? "quiet: " : "shown: ") + json::encode(error.category) + ' ' + error.message,
            {{"category", "library"}});
  if (error.category == core::ErrorCategory::unauthenticated && !clients.core->isSignedIn()) return endSignIn();
  // Until that is set right nothing arrives, so it is told once though nobody has asked.
  const bool isNews = error.cause == core::Cause::wrong_clock && !std::exchange(knows_clock_, true);
  if (quiet && !isNews) return;
  core::CoreError shown{error.category, readable(error)};
  if (const auto& unread = lastError.peek()) {
    if (unread->message.contains(shown.message)) return;
    shown.message = unread->message + "\n\n" + shown.message;
  }
  lastError = std::move(shown);
}

// Whoever meets the end first. The page says it, and not an alert before it.
void AppModel::endSignIn() {
  if (phase.peek() != Phase::ready) return;
  phase = Phase::signedOut;
  lastError = std::nullopt;
  library.peek()->keep();
  if (!auth) return;
  auth->show(AuthModel::Screen::signIn);
  auth->email = surroundings.preferences.get("account.email");
  auth->banner = "Your sign-in has ended. Sign in again, and you find everything as you left it.";
}

}  // namespace app
