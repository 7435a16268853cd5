#include <cstdlib>

#include "local/sample/calibre.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  local::sample::write_calibre(tour.folder);
  ::setenv("CALIBRE_CONFIG_DIRECTORY", (tour.folder / "calibre-settings").c_str(), 1);
  tour.press("create-account").type("Your name", "Ada King").type("Email", "ada@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.wait_for("Step 1 of 5").picture("profile");
  tour.expect_error("reserved").expect_error("handle").type("Handle", "admin").press("Continue");
  tour.wait_for("error-Handle").picture("refused").type("Handle", "ada_king").press("Continue");
  tour.wait_for("Step 2 of 5").picture("passkey").press("Maybe later");
  tour.wait_for("Step 3 of 5").press("privacy-public").picture("privacy").press("Continue");
  tour.wait_for("calibre-read-column").picture("calibre").press("Import");
  tour.press("24 books").picture("goal").press("Set goal");
  tour.wait_for("You're all set").picture("done").press("Start reading");
  tour.wait_for("Added ").select("Books").picture("library");
});
