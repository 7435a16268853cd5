// The first steps on a phone, which go on to books and friends.
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  // The later steps search for books and for Mira, so the service needs its sample world before
  // they are reached.
  tour.service.add_sample_world();
  // A long name written from right to left goes through the narrow pages that follow.
  tour.press("create-account").type("Your name", "ليلى بنت عبد الرحمن الأندلسية").type("Email", "layla@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.wait_for("Step 1 of 7").resize(360, 740).picture("profile").press("Continue");
  tour.wait_for("Step 2 of 7").picture("passkey").press("Maybe later");
  tour.wait_for("Step 3 of 7").picture("privacy").press("Continue");
  tour.wait_for("Step 4 of 7").picture("goal").press("I'll set it later");
  // Steps 5 and 6 are recognised by their questions instead of their numbers. Both call their
  // search field "onboarding-book-search", so the question must be awaited before typing, or the
  // text could land in the step before.
  tour.wait_for("Search for what you're reading").picture("reading").type("onboarding-book-search", "doyle");
  tour.press("Add The Sign of the Four").wait_for("Remove The Sign of the Four").picture("found").press("Continue");
  tour.wait_for("Search for a book you loved").type("onboarding-book-search", "scarlet");
  // The query is emptied so that the picture shows the chosen book without the search results.
  tour.press("Add A Study in Scarlet").type("onboarding-book-search", "").picture("loved").press("Continue");
  tour.wait_for("Step 7 of 7").picture("friends").type("Search by name or @handle", "mira");
  tour.press("Follow Mira Okafor").wait_for("Following, Mira Okafor").picture("following").press("Continue");
  tour.wait_for("You're all set").picture("done").press("Start reading");
  tour.wait_for("tab-profile").picture("home").press("tab-profile").picture("own-profile");
});
