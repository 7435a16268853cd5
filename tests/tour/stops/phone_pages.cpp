// The pages and sheets that the desktop has too, on the narrowest phone.
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  // The width is checked before the picture is taken, and the tour is returned so that a chain can
  // go on.
  const auto see = [&](const char* name) -> tour::Tour& { return tour.fits_width().picture(name); };
  // The tab returns to where the library was left, and goes to its first page if the library is
  // already in front. So the row must be one that is in sight after that single press.
  const auto from_library = [&](const char* row) -> tour::Tour& { return tour.press("tab-library").press(row); };
  tour.resize(360, 740).press("sign-in").wait_for("Email").fits_width().press("Back");
  tour.create_account().press("All Books").add_sample_books().expect_error("must be");
  tour.press("tab-home").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.fits_width().press("Save").wait_until_gone("Your Reader Profile");

  // Home was in front, so the tab comes back to All Books, where this book is a row. The next call
  // starts inside the library and therefore reaches its first page, with Lists.
  from_library("A Study in Scarlet").menu("More actions", "Write a Review").type("Review", "A **fine** beginning.");
  see("composer").press("Post").wait_until_gone("Who can see it");
  tour.press("Reading status: ").press("New List…").type("Title", "Foggy Evenings by the Fire with Friends");
  tour.fits_width().press("Save").wait_for("Foggy").key("Escape");
  // The list's name is found by its first word, and its one entry carries its place in the list
  // before the title.
  from_library("Lists").press("Foggy").wait_for("1, A Study").fits_width();

  from_library("Lore").press("The Sign of the Four, 1 book").press("lore-change-position");
  tour.menu("lore-position-chapter", "Finished chapter 4");
  // The position must be saved before Mary Morstan is opened, since it decides what counts as a
  // spoiler there: chapter 4 is finished, and later facts stay hidden.
  see("position").press("Save").press("Mary Morstan").wait_for("Hidden spoiler").fits_width();
  from_library("Authors").press("Arthur Conan Doyle").wait_for("About Arthur").fits_width();
  tour.press("Open the series").wait_for("In reading order").fits_width();

  from_library("Book Clubs").press("The Lamplighters").press("Join Club").wait_for("Hidden thread").fits_width();
  // The thread is hidden at first and has to be shown on purpose before its posts can be answered.
  tour.press("Show Anyway").press("Chapters 1–3, 4 posts").press("Reply");
  see("thread").press("Back").menu("Club actions", "Members").wait_for("Ada (you)").fits_width();
  // This club's long name puts the width of the form and of the club's own page to the test.
  from_library("All Clubs").press("New Club").type("Name", "The Night Owls of the Upper Reading Room").press("Public");
  see("new-club").press("Create").menu("Club actions", "New Meeting…").wait_for("Time zone").fits_width();

  tour.press("Cancel").press("tab-explore").press("Mira Okafor").wait_for("Recent reviews");
  see("reader").press("For the Night Shift").wait_for("The Invisible Man").fits_width().press("Done");
  tour.press("tab-profile").menu("Settings", "Reading Profile Settings").press("Import from Goodreads");
  tour.wait_for("Choose CSV File…").fits_width();
});
