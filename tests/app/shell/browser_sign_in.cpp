/*
 * Checks when a sign-in in the browser ends: by the matching return address, by cancelling, by a
 * newer sign-in or by a browser that can't be opened. authenticate() blocks, so it runs on a
 * worker, while the test's thread plays the browser through returned() and failed().
 */
#include "app/shell/browser_sign_in.h"

#include <gtest/gtest.h>

#include <future>

namespace shell {
namespace {

const std::string page = "http://127.0.0.1/identity/authorize?client_id=q&state=mine&nonce=n";

class SignIn : public testing::Test {
 protected:
  // Begins on a worker, and returns once the page is open.
  std::future<std::string> start(const std::string& address) {
    // The address and the stop token are copied, as the worker goes on after start() has returned.
    auto answer = std::async(std::launch::async, [this, address, stop = stop.get_token()] {
      return browser.authenticate(address, "quarrendel", stop);
    });
    auto seen = opened.lock();
    seen.wait({}, [&] { return !seen->empty() && seen->back() == address; });
    return answer;
  }

  std::stop_source stop;
  core::Guarded<std::vector<std::string>> opened;
  BrowserSignIn browser{[this](const std::string& address) { opened.lock()->push_back(address); }};
};

TEST_F(SignIn, OnlyTheAddressOfItsOwnPageEndsIt) {
  // The address would match later on, but no sign-in is waiting yet, so it is not taken.
  EXPECT_FALSE(browser.returned("quarrendel://oauth/callback?code=1&state=mine"));
  auto answer = start(page);
  // Each of the next three differs in one respect or more: the state, the scheme, the place it
  // leads to.
  EXPECT_FALSE(browser.returned("quarrendel://oauth/callback?code=1&state=foreign"));
  EXPECT_FALSE(browser.returned("https://oauth/callback?code=1&state=mine"));
  EXPECT_FALSE(browser.returned("quarrendel://book/1"));
  browser.openAgain();
  EXPECT_EQ(opened.lock()->size(), 2u);
  EXPECT_TRUE(browser.returned("quarrendel://oauth/callback?code=1&state=mine"));
  EXPECT_EQ(answer.get(), "quarrendel://oauth/callback?code=1&state=mine");
  EXPECT_FALSE(browser.returned("quarrendel://oauth/callback?code=1&state=mine"));
}

TEST_F(SignIn, EndsWhenItIsCancelledReplacedOrHasNoBrowser) {
  auto replaced = start(page);
  // A different address lets start() tell this page from the first, and failed() name the one it
  // means.
  auto without_browser = start(page + "&more");
  EXPECT_THROW(replaced.get(), core::Cancelled);
  browser.failed(page);  // of the one before
  browser.failed(page + "&more");
  try {
    without_browser.get();
    ADD_FAILURE();
  } catch (const core::Failure& failure) { EXPECT_STREQ(failure.what(), "Couldn't open your browser."); }

  auto cancelled = start(page);
  stop.request_stop();
  EXPECT_THROW(cancelled.get(), core::Cancelled);
}

}  // namespace
}  // namespace shell
