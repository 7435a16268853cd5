/*
 * Shows a sign-in page in a browser and holds the calling thread until its answer is there.
 * `waiting_` is the one place shared between threads: `authenticate` fills it and waits,
 * `returned` and `failed` write the outcome into it. A newer sign-in overwrites it, which the
 * older one notices by the changed page and ends as cancelled.
 */
#include "app/shell/browser_sign_in.h"

#include "core/model/account/forms.h"

namespace shell {

std::string BrowserSignIn::authenticate(std::string url, std::string callback_scheme, core::Stop stop) {
  *waiting_.lock() = {.page = url, .scheme = std::move(callback_scheme)};
  open_(url);
  auto waiting = waiting_.lock();
  const auto is_mine = [&] { return waiting->page == url; };
  // Empties the place on each way out, also when something is thrown, but leaves it alone if a
  // newer sign-in has it. Declared after `waiting`, so it runs while the lock is still held.
  const struct Ended {
    const decltype(is_mine)& mine;
    Waiting& now;
    ~Ended() {
      if (mine()) now = {};
    }
  } ended{is_mine, *waiting};
  waiting.wait(stop, [&] { return !is_mine() || waiting->has_failed || !waiting->answer.empty(); });
  if (!is_mine()) throw core::Cancelled();
  if (waiting->has_failed) throw core::Failure(core::ErrorCategory::internal, "Couldn't open your browser.");
  return waiting->answer;
}

bool BrowserSignIn::returned(const std::string& address) {
  auto waiting = waiting_.lock();
  if (waiting->page.empty() || !address.starts_with(waiting->scheme + ':') ||
      !model::is_sign_in_answer(address, waiting->page))
    return false;
  waiting->answer = address;
  return true;
}

void BrowserSignIn::failed(const std::string& page) {
  if (auto waiting = waiting_.lock(); waiting->page == page) waiting->has_failed = true;
}

void BrowserSignIn::openAgain() {
  const std::string page = waiting_.lock()->page;
  if (!page.empty()) open_(page);
}

}  // namespace shell
