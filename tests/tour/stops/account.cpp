#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.wait_for("create-account").picture("welcome");
  tour.press("sign-in").type("Email", "ada@example.org").picture("sign-in");
  tour.press("Forgot password?").wait_for("Forgot your password?").picture("alert").key("Escape");
  tour.expect_error("don't match").type("Password", "not this one").press("submit-sign-in").wait_for("error-Password");
  tour.press("Back").create_account();
  tour.menu("File", "Settings…").window("Settings").picture("settings");
});
