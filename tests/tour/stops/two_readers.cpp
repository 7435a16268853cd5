// Bo and Ada take turns at one computer: what one of them does, the service tells the other.
#include "local/service.h"
#include "tests/tour/tour.h"

static const char* const password = "a long walk by the sea";

static tour::Tour& sign_out(tour::Tour& tour) { return tour.select("Books").menu("Account", "Sign Out"); }

static void change_to(tour::Tour& tour, const char* email) {
  sign_out(tour).press("sign-in").type("Email", email).type("Password", password).press("submit-sign-in");
  tour.wait_for("Up to date").select("Timeline");
}

static void make_profile(tour::Tour& tour, const char* handle, const char* name) {
  tour.select("Timeline").press("Create Profile").type("Handle", handle).type("Display name", name);
  tour.menu("Account", "Public").press("Save").wait_for("Readers to follow");
}

static tour::Tour& search(tour::Tour& tour, const char* text) {
  return tour.type("Search", text).wait_until_gone("Readers to follow");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.service.add_sample_world();
  tour.expect_error("must be").press("create-account").type("Your name", "Bo").type("Email", "bo@example.org");
  tour.type("Password", password).press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip").wait_for("Up to date");
  make_profile(tour, "bo_b", "Bo Lindqvist");
  sign_out(tour).create_account();
  make_profile(tour, "ada_king", "Ada King");

  // The second follow takes the place of the unfollow that is held.
  search(tour, "lindq").wait_for("Follow Bo Lindqvist").key("Down").key("Return");
  tour.press("profile-follow").wait_for("1 follower").press("profile-follow").wait_for("Undo");
  tour.press("profile-follow").wait_until_gone("Undo");
  change_to(tour, "bo@example.org");
  search(tour, "ada k").press("Ada King, @ada_king · Follows you").wait_for("Follow Back").picture("follows-you");

  change_to(tour, "ada@example.org");
  search(tour, "lindq").wait_for("Following, Bo Lindqvist").key("Return").wait_for("Following");
  tour.press("1 follower").press("Ada King").wait_for("Edit Profile").picture("own");

  // An unfollow that is held at the sign-out goes out as hers.
  tour.press("1 following").context_menu("Bo Lindqvist", "Unfollow").wait_for("Undo");
  change_to(tour, "bo@example.org");
  search(tour, "ada k").wait_for("Follow Ada King").key("Return").wait_for("0 following");
});
