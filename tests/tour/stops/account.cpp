/*
 * Fails to sign in, creates an account and then looks through the settings, taking pictures on the
 * way.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.wait_for("create-account").picture("welcome");
  tour.press("sign-in").type("Email", "ada@example.org").picture("sign-in");
  tour.press("Forgot password?").wait_for("Forgot your password?").picture("alert").key("Escape");
  // No account exists yet, so the sign-in has to be refused; the expected error is announced
  // before the press that causes it.
  tour.expect_error("don't match").type("Password", "not this one").press("submit-sign-in").wait_for("error-Password");
  tour.press("Back").create_account();
  tour.menu("File", "Settings…").window("Settings").wait_for("Storage used").picture("settings");
  tour.press("Check Now").wait_for("You're up to date").picture("up-to-date").key("Escape");
  tour.press("Reading Profile").wait_for("Export Social Data").picture("settings-profile");
  tour.press("Diagnostics").wait_for("Detailed logging").picture("settings-diagnostics");
});
