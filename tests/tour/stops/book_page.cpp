/*
 * Shows the page of a book in its several states: with a match to confirm, confirmed, refused, and
 * unknown to the catalog. Then it follows a series from book to book, in wide and narrow windows,
 * and ends with imported highlights.
 */
#include "local/sample/highlights.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.act("Pride and Prejudice", "Open Book").wait_for("Yes, Match It").picture("match");
  tour.press("Yes, Match It").wait_for("buy-menu");
  // Gives the book a title that differs from the catalog's, so that there is a source to change
  // back below.
  tour.press("Edit Details").type("Title", "First Impressions").press("Save").press("Inspector");
  tour.press("Sources…").wait_for("Change the source of Title").picture("sources");
  tour.menu("Change the source of Title", "Use Catalog Value").wait_until_gone("First Impressions");
  // The buy menu came with the match, so its going shows that the match was undone.
  tour.menu("More actions", "Not This Book").wait_until_gone("buy-menu").press("Back");
  tour.act("The Time Machine", "Open Book").press("Not This Book").wait_until_gone("Yes, Match It").press("Back");
  tour.act("Notes from the Allotment", "Open Book").wait_for("Go to Details").picture("unknown").press("Back");
  tour.act("A Study in Scarlet", "Open Book").wait_for("buy-menu").wait_for("Next book:").picture("wide");
  // What vanishes here shows that the narrow layout is in place before the picture is taken.
  tour.resize(800, 900).wait_until_gone("Go to Details").picture("narrow").resize(1400, 1000);

  // Once the first book is read, the series names the second as next.
  tour.menu("Reading status: Add to Shelf", "Read").press("See all 4").wait_for("Next up: The Sign of the Four");
  tour.press("Back").press("Next book: The Sign of the Four").press("Next book: The Valley of Fear");
  tour.wait_for("Subjects:").wait_for("buy-menu").picture("work-wide").resize(700, 1000).picture("work-narrow");

  tour.resize(1400, 1000).select("All Highlights").press("Import File…");
  // Waits for the count, so that the import is done before the tour leaves for the book.
  tour.choose_file(local::sample::write_highlights(tour.folder)).wait_for("31 new").select("Books");
  tour.act("A Study in Scarlet", "Open Book").press("Go to Highlights").wait_for("Show all").picture("highlights");
});
