/*
 * Pictures the posts of followed readers, wide and narrow, then opens a spoiler and a book from
 * the cards. The follows come first because the cards that are waited for by name are Mira's, and
 * Refresh then asks for the posts anew.
 */
#include "tests/tour/tour.h"

// The window is high enough for one card of each kind.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1000, 3000).expect_error("must be");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_king").type("Display name", "Ada King");
  tour.press("Save").wait_for("Welcome to Quarrendel");
  tour.type("Search", "mira").press("Follow Mira Okafor").wait_for("Following, Mira Okafor");
  tour.type("Search", "tomas").press("Follow Tom").wait_for("Following, Tom").type("Search", "").press("Refresh");
  // A beginning is enough to match, so these need not be whole names. All six must be found before
  // the first picture.
  for (const char* card : {"Mira Okafor is making progress", "Mira Okafor finished and rated", "Mira Okafor rated",
                           "Mira Okafor added 3 books", "Save to my highlights", "Read the full review"})
    tour.wait_for(card);
  tour.picture("wide").resize(620, 3600).picture("narrow").resize(1000, 3000);

  tour.press("Save to my highlights").wait_for("In your highlights");
  tour.press("Show spoilers").wait_for("Hide spoilers").picture("opened");
  tour.resize(1200, 1600).press("Open Silas Marner").wait_for("People you follow").picture("book");
});
