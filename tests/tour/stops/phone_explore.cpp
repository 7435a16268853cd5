// A book, a reader and a club are found on a phone. Then the reader's own tab, and the next reader's.
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  // The service is filled before the account is made, so the first look at Explore already has a
  // club to show.
  tour.service.add_sample_world();
  tour.create_account().press("tab-explore").wait_for("The Lamplighters").picture("new");
  tour.press("tab-library").press("All Books").add_sample_books();
  // This status is set on a book of Ada's own library. The one for The Valley of Fear further down
  // is set from the catalog, and the two are told apart on her profile.
  tour.press("A Study in Scarlet").press("Reading status: none").press("Read").press("tab-profile");
  tour.wait_for("Set a Goal").picture("prompt").press("Create Profile").expect_error("must be");
  tour.type("Handle", "ada_reads").type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");

  tour.press("tab-explore").wait_for("Readers to Follow").picture("idle");
  // The title doesn't contain "doyle", so this match has to come from the author.
  tour.type("Search", "doyle").wait_for("The Valley of Fear").picture("books");
  tour.press("The Valley of Fear").press("Reading status: none").press("Read").wait_for("Reading status: Read");
  tour.press("Back");
  tour.resize(360, 740).press("Readers").type("Search", "mira").wait_for("Mira Okafor").picture("readers");
  tour.press("Clubs").type("Search", "lamp").wait_for("The Lamplighters").picture("clubs");
  // Joining comes before posting, and it is also what puts "All Clubs" on Ada's profile.
  tour.press("The Lamplighters").press("Join Club").wait_for("Hidden thread").press("General");
  tour.type("Add to the discussion", "Good evening!").press("Send").wait_for("Good evening!");

  tour.press("tab-profile").menu("Settings", "Set Reading Goal…").wait_for("goal").picture("goal").press("Save");
  tour.wait_for("Change Goal").wait_for("All Clubs").picture("profile").resize(390, 1300).picture("whole-profile");
  // The page has the work that was shelved in the catalog; the status of a book of the library stays private.
  tour.wait_for("Read and rated").wait_for("The Valley of Fear").wait_until_gone("A Study in Scarlet");
  // The count takes in both books, the library's A Study in Scarlet and the catalog's The Valley
  // of Fear, although the public part above lists only the second.
  tour.resize(390, 844).press("2 books finished").wait_for("A Study in Scarlet").picture("year").press("Back");
  // A " > " in a menu path leads into a submenu.
  tour.menu("Settings", "Widgets When Locked > Hide Highlights").menu("Settings", "Theme > Dark");
  tour.menu("Settings", "Sign Out");

  tour.press("create-account").type("Your name", "Ben").type("Email", "ben@example.org");
  tour.type("Password", "another walk by the sea").press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip").press("tab-explore").wait_for("The Lamplighters").wait_until_gone("Search for");
  // Ben has no goal, profile or club, so each of Ada's must be missing. Waiting for his own
  // prompts first shows that the tab has loaded before "All Clubs" is looked for.
  tour.press("tab-profile").wait_for("Set a Goal").wait_for("Create Profile").wait_until_gone("All Clubs");
});
