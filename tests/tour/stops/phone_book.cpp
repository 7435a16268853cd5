/*
 * Takes one book through its page on a phone: rating, lists, shelves, progress, reviews, a note
 * made in the reader, and then the series and the author. The sample world must be in the service
 * before the book is dropped, as the page shows its reviews and series. The height changes between
 * steps so that a long page fits in one picture, and then returns to a phone's size.
 */
#include "local/sample/books.h"
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.service.add_sample_world();
  tour.create_account().press("All Books");
  tour.drop(local::sample::write_books(tour.folder / "sample"));
  tour.press("A Study in Scarlet").wait_for("buy-menu").wait_for("book-segments").picture("page");

  // The first rating asks for a profile, and is sent once there is one.
  tour.act("Your rating", "Add your rating").wait_for("Date read").picture("rating").press("Save");
  tour.expect_error("must be");
  tour.type("Handle", "ada_reads").type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");

  tour.press("Reading status: Read").press("New List…").type("Title", "Detectives").press("Save");
  tour.wait_for("Detectives").press("New Shelf…").type("Shelf name", "Baker Street").press("Add");
  // The status moves from Read to Currently Reading here, and the progress steps that follow
  // belong to a book still being read.
  tour.wait_until_gone("Shelf name").picture("shelve").press("Currently Reading");
  tour.press("Update progress").press("50 percent").picture("progress").press("Save").wait_for("Update progress");
  tour.resize(360, 740).picture("reading").resize(360, 2400).picture("about");
  tour.press("Reviews").wait_for("Show spoilers").picture("reviews").resize(360, 740);

  tour.resize(390, 844).press("read-book").window("A Study in Scarlet").wait_for("Position in book").rest();
  tour.picture("reader");
  // Points are fractions of the width and height, so the drag doesn't depend on the window's size
  // in pixels.
  tour.drag(0.2, 0.25, 0.7, 0.3).press("Note").type("Note", "How they meet").press("Done").wait_until_gone("Done");
  tour.press("Close Book")
      .window("Quarrendel")
      .wait_for("book-segments")
      .press("Highlights")
      .wait_for("Open in Highlights");
  tour.resize(360, 1200).picture("highlights").resize(360, 740);

  tour.press("About").press("Next book: The Sign of the Four").press("Next book: The Valley of Fear");
  // This book is reached through the series and isn't among those read so far, so its status is
  // chosen from the start.
  tour.wait_for("Subjects:").menu("Choose reading status", "Want to Read");
  tour.wait_for("Reading status: Want to Read").picture("work");
  tour.press("See all 4 in Sherlock Holmes").wait_for("In reading order").resize(360, 1800).picture("series");
  tour.press("Arthur Conan Doyle").wait_for("Bibliography").picture("author");
});
