// Who is who in "The Sign of the Four", at its start, a third of the way in, at its end and with all spoilers.
#include "tests/tour/tour.h"

// Starts on a page that shows the position and returns the tour with the new one saved. The text
// must match an entry of the menu, such as "Finished chapter 4".
static tour::Tour& move_to(tour::Tour& tour, const std::string& chapter) {
  return tour.press("lore-change-position").menu("lore-position-chapter", chapter).press("Save");
}

// The position decides what is told, so the same people are looked up again after each move. The
// first half reads the Lore pages, and the second checks that the book's own page follows the
// position and the setting.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1200, 1000);
  for (const char* status : {"Captured", "Imprisoned", "Missing"})
    tour.expect_error(status);  // they bear a warning sign
  tour.select("Lore").wait_for("The Sign of the Four, 1 book").picture("directory");
  tour.press("The Sign of the Four, 1 book").wait_for("Only what's known before you start").picture("start");
  move_to(tour, "Finished chapter 4").press("Show 2 more").wait_for("Thaddeus Sholto").picture("page");
  // Cancelled, so the position stays at chapter 4 for what follows.
  tour.press("lore-change-position").wait_for("Use my reading progress instead").picture("position").press("Cancel");

  tour.press("Mary Morstan").wait_for("Hidden spoiler").picture("hidden").press("Hidden spoiler");
  tour.wait_for("Engaged to Dr Watson");
  // Reveals only up to a chapter, for this visit to the page; after Back the page is opened anew
  // and everything is revealed with one press.
  tour.context_menu("Hidden spoiler", "Reveal everything up to Chapter 11");
  tour.wait_for("The box is opened").resize(820, 1000).picture("revealed").press("Back");
  tour.press("Mary Morstan").press("lore-reveal-all").wait_until_gone("Hidden spoiler").press("Back");

  // At chapter 4 the search must not give away that Tonga exists. The text stays in the field, so
  // the move to the end of the book makes the same search find him.
  tour.type("lore-search", "Tonga").wait_for("Nothing called").picture("nothing-found");
  move_to(tour, "Finished the book").wait_for("Tonga,").type("lore-search", "Thad").press("Thaddeus Sholto");
  tour.press("lore-all-facts").wait_for("Status over time").picture("facts").press("Back").act("lore-search", "Clear");

  tour.resize(1400, 1500).select("Books").act("The Sign of the Four", "Open Book").wait_for("The whole book");
  // Goes back from the end to chapter 4, which must shorten the overview again.
  move_to(tour, "Finished chapter 4").wait_for("Up to chapter 4 of 12").wait_for("lore-all").picture("overview");
  tour.menu("File", "Settings…").window("Settings").press("settings-lore-spoilers").picture("setting");
  // With the setting changed, the main window shows the whole book although the position is still
  // chapter 4. The second press puts the limit back, and both changes arrive without the page
  // being opened again.
  tour.window("Quarrendel").wait_for("The whole book");
  tour.window("Settings").press("settings-lore-spoilers").window("Quarrendel").wait_for("Up to chapter 4 of 12");

  // There is no reading progress yet, so the overview goes away; marking the book as Read brings
  // all of it back.
  tour.press("lore-change-position").press("Use my reading progress instead").wait_until_gone("book-overview");
  tour.menu("Reading status: Add to Shelf", "Read").wait_for("You've finished").wait_for("The whole book");
  tour.press("lore-all").press("Back").wait_for("lore-all").picture("characters");
});
