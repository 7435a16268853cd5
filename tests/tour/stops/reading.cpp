/*
 * Shelves, dates and annotates books on the desktop, then edits the shelf that holds them. The
 * shelf is made first, because the book pages offer it by name.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);

  tour.press("New Shelf…").type("Name", "Baker Street").type("Description", "Fog, mostly.").press("Create");
  tour.wait_until_gone("Create").act("A Study in Scarlet", "Open Book").wait_for("buy-menu");
  tour.menu("Add to a shelf", "Baker Street").wait_for("Shelves: Baker Street");
  tour.press("Add a Past Read…").press("I know when I started").picture("past-read").press("Add");
  tour.wait_for("Remove the read").type("Private note", "Lend it to Mary — メアリーに貸す").picture("your-reading");
  tour.press("Next book: The Sign of the Four").press("Next book: The Valley of Fear").wait_for("Subjects:");
  tour.menu("Add to a shelf", "Baker Street").wait_for("Shelves: Baker Street");
  // The Valley of Fear was reached through the series and never added as a file, so the shelf
  // lists it as "Not in your library".
  tour.select("Baker Street").wait_for("Not in your library").press("Inspector").select("A Study in Scarlet");
  tour.wait_for("Status").picture("shelf").press("Inspector");
  tour.press("Shelf Settings").type("Name", "Holmes").picture("shelf-editor").press("Save").wait_for("Holmes");
});
