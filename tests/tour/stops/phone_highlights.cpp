/*
 * Imports a file of highlights on a phone, then reviews, searches, deletes, restores, adds and
 * links them. The later steps depend on the import, which must bring 31 highlights, among them
 * ones from Walden and Pride and Prejudice.
 */
#include "local/sample/highlights.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().press("All Books").add_sample_books().press("Back");
  tour.press("Highlights").wait_for("No highlights yet").picture("empty");
  tour.menu("highlights-more", "Import File…").choose_file(local::sample::write_highlights(tour.folder));
  tour.wait_for("31 new").wait_for("Start today's review").picture("imported").press("Close");
  // Key "2" answers the first of five cards and moves to the second. Going back then leaves "1 of
  // 5 done", so a review broken off keeps its place.
  tour.press("Start today's review").wait_for("1 of 5").picture("review").key("2").wait_for("2 of 5").press("Back");
  tour.wait_for("1 of 5 done").resize(360, 1500).picture("home").resize(390, 844);
  tour.type("Search", "great reader").wait_for("He had found out").picture("found").type("Search", "");

  tour.press("All books with highlights").wait_for("Walden").picture("books").press("Pride and Prejudice");
  tour.wait_for("A NEIGHBOUR WITH AN INCOME")
      .picture("book")
      .press("When a man with")
      .wait_for("Open Book")
      .resize(360, 740);
  tour.picture("one").press("Delete Highlight").wait_until_gone("Open Book").picture("deleted").press("Undo");
  tour.wait_for("Open Book").press("Back").menu("highlights-more", "Add Highlight");
  tour.type("Quote", "雨にも負けず 風にも負けず").picture("add").press("Add").wait_until_gone("Quote").press("Back");
  tour.press("Walden").wait_for("How many a man").picture("unlinked");
  // Walden's highlights have no book yet. Linking them to The Time Machine, which is the wrong
  // book, leads to the page that says none are found.
  tour.long_press("How many a man", "Link to Book…").type("Search your library", "").wait_for("The Time Machine");
  tour.picture("link").press("The Time Machine").wait_for("No highlights here").picture("no-match");
});
