/*
 * Takes a new reader through the five steps of the welcome, with a refused handle and an import
 * from calibre on the way, then signs her in again and lets a second reader skip it all. The
 * sample world, the calibre library and its settings folder are set up before the first sign-up,
 * as the steps draw on them.
 */
#include <cstdlib>

#include "local/sample/calibre.h"
#include "local/service.h"
#include "tests/tour/tour.h"

// Starts from the first screen and ends where the welcome begins. Ada signs in later with this
// same password.
static void sign_up(tour::Tour& tour, const std::string& name, const std::string& email) {
  tour.press("create-account").type("Your name", name).type("Email", email);
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.service.add_sample_world();
  local::sample::write_calibre(tour.folder);
  ::setenv("CALIBRE_CONFIG_DIRECTORY", (tour.folder / "calibre-settings").c_str(), 1);
  sign_up(tour, "Ada King", "ada@example.org");
  tour.wait_for("Step 1 of 5").picture("profile");
  // This handle is already taken, so Continue must stay on the first step with an error until
  // another is typed.
  tour.expect_error("is taken").type("Handle", "mira_reads").press("Continue");
  tour.wait_for("error-Handle").picture("refused").type("Handle", "ada_king").press("Continue");
  tour.wait_for("Step 2 of 5").picture("passkey").press("Maybe later");
  tour.wait_for("Step 3 of 5").press("privacy-public").picture("privacy").press("Continue");
  tour.wait_for("calibre-read-column").picture("calibre").press("Import");
  tour.press("24 books").picture("goal").press("Set goal").wait_until_gone("Step 5 of 5").picture("goal-set");
  tour.wait_for("You're all set").picture("done").press("Start reading");
  tour.wait_for("Added ").select("Books").picture("library");

  tour.menu("Account", "Sign Out").press("sign-in").type("Email", "ada@example.org");
  tour.type("Password", "a long walk by the sea").press("submit-sign-in");
  // The second sign-in goes straight to her library, with no welcome to skip.
  tour.wait_for("Up to date").select("Books").picture("again").menu("Account", "Sign Out");
  sign_up(tour, "Ben", "ben@example.org");
  // Ben still gets the offer to import, though Ada has already done so at this computer.
  tour.press("onboarding-skip").select("Books").wait_for("Import from calibre…");
});
