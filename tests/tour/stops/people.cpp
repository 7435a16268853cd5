/*
 * Follows one reader from having no profile to finding, following, reporting and blocking others.
 * The profile has to be saved first, because the suggestions and the search come after it. Each
 * later page is reached from the one before, so the steps can't be reordered freely.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.select("Timeline").wait_for("Set up your reader profile").picture("no-profile");
  tour.expect_error("must be").press("Create Profile");
  tour.type("Handle", "mira_reads").type("Display name", "Ada King");
  // "mira_reads" belongs to a sample reader, who is found by the search below. The form stays open
  // after the refusal, so only the handle is typed again.
  tour.expect_error("That handle is taken.").press("Save").wait_for("Problem: That handle is taken.").picture("form");
  tour.type("Handle", "ada_king").press("Save").wait_for("Readers to follow").picture("suggestions");

  tour.type("Search", "zzz").wait_for("No readers match").picture("nobody");
  tour.type("Search", "mira").wait_for("Mira Okafor, @mira_reads").wait_until_gone("No readers match");
  tour.key("Down").picture("search").key("Return").wait_for("Recent reviews").wait_for("For the Night Shift");
  tour.press("profile-follow").wait_for("Following").picture("wide");
  tour.resize(700, 1000).picture("narrow").resize(1400, 1000);
  tour.press("For the Night Shift").wait_for("The Invisible Man").picture("shelf");
  tour.press("Report…").wait_for("Why are you reporting").press("Cancel").press("Done");
  tour.menu("profile-more", "Share Profile").wait_for("Copy Link").picture("share").key("Escape");

  tour.press("4 following").wait_for("Odile Marchand").picture("following");
  tour.press("Odile Marchand").wait_for("This account is private");
  // Following a private account ends in "Requested", where the open one above went straight to
  // "Following".
  tour.press("profile-follow").wait_for("Requested").picture("locked").press("Back");
  tour.press("Juniper Hale").menu("profile-more", "Block @juniper…").picture("block-question");
  tour.press("Block").wait_for("You blocked @juniper").picture("blocked");
  tour.press("Unblock").wait_for("Recent reviews");
});
