// A new reader on a phone: the first steps, every tab, and the screens that the desktop has too.
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  // The clubs, among them The Lamplighters that is joined at the end, come from the sample world,
  // so it is added before anyone signs up.
  tour.service.add_sample_world();
  tour.wait_for("create-account").picture("sign-in");
  tour.press("create-account").type("Your name", "Ada").type("Email", "ada@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.wait_for("onboarding-skip").picture("onboarding").press("onboarding-skip");
  // The profile is made from the prompt on the new home. Once it is saved, "Clubs to join" is what
  // shows that the page has changed.
  tour.wait_for("Create Profile").picture("new-home").press("Create Profile").expect_error("must be");
  tour.type("Handle", "ada_reads").type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");
  tour.wait_for("Clubs to join").picture("home").press("Notifications").picture("notifications").press("Back");

  tour.press("tab-library").press("All Books").add_sample_books();
  tour.context_menu("A Study in Scarlet", "Edit Details").wait_for("Done").picture("edit-details").press("Done");
  // The reader opens in a window of its own, titled after the book. The tour has to turn to that
  // window, and back to "Quarrendel" after closing it, or later steps would look in the wrong
  // place.
  tour.press("A Study in Scarlet").press("Read").window("A Study in Scarlet").wait_for("Position in book").rest();
  tour.picture("reader");
  tour.press("Close Book").window("Quarrendel").wait_for("book-segments").press("tab-library");

  tour.press("Daily Review").picture("daily-review").press("Back");
  tour.press("Lists").wait_for("My Lists").picture("lists").press("Back");
  tour.press("Lore").wait_for("The Sign of the Four, 1 book").picture("lore").press("The Sign of the Four, 1 book");
  tour.wait_for("lore-change-position").picture("lore-page");

  tour.press("tab-profile").menu("Settings", "Reading Profile Settings");
  tour.wait_for("Diagnostics").picture("account").press("Back");
  tour.menu("Settings", "Devices").picture("delivery").press("Back");
  // The first press returns to the lore page, where the library was left, and the second goes to
  // its first page. Without the second, the Book Clubs row would be out of reach.
  tour.press("tab-library").wait_for("lore-change-position").press("tab-library");
  tour.press("Book Clubs").wait_for("Popular Clubs").picture("clubs").press("The Lamplighters").press("Join Club");
  tour.wait_for("Hidden thread").picture("club").press("General").picture("thread");
});
