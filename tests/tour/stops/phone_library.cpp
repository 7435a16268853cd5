/*
 * Fills an empty phone library and works through its gestures, menus, search, shelves and groups.
 * Files come in both through the file chooser and by dropping. Later steps rely on earlier ones:
 * the new shelf holds Emma, and Currently Reading has to be set before that shelf is opened.
 */
#include "local/sample/books.h"
#include "local/service.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.service.add_sample_world();
  tour.create_account().wait_for("New Smart Shelf…").picture("empty");
  tour.press("All Books").wait_for("No books here").picture("no-books").add_books().picture("covers");

  // A short swipe to the left leaves the row open for the picture. At -300, below, the swipe goes
  // all the way and removes the book, until Undo brings it back.
  tour.menu("View Options", "List").swipe("Emma", -100).picture("swiped");
  tour.swipe("Middlemarch", -300).wait_until_gone("Middlemarch").press("Undo").wait_for("Middlemarch");
  tour.long_press("Emma").picture("menu").key("Escape");
  tour.type("Search", "whales").wait_for("No Results").picture("no-results").type("Search", "");

  const auto files = local::sample::write_books(tour.folder / "sample");
  // The first file goes through the chooser and the rest are dropped, so no file is added twice.
  // The list must have at least one entry.
  tour.press("Back").press("Import Books").choose_file(files[0]).press("All Books").wait_for(files[0].stem());
  tour.drop({files.begin() + 1, files.end()}).wait_for("A Study in Scarlet");
  tour.context_menu("A Study in Scarlet", "Reading Status > Currently Reading")
      .context_menu("Emma", "Reading Status > Currently Reading");
  tour.context_menu("Emma", "Add to Shelf > New Shelf…")
      .type("Name", "To lend to the neighbours over the summer")
      .press("Create");
  tour.menu("View Options", "Group By > Author").wait_for("Daniel Defoe, 1 book").resize(360, 740).picture("groups");
  tour.menu("View Options", "Covers").picture("groups-of-covers").menu("View Options", "Group By > None");

  tour.press("Back").wait_for("To lend").resize(360, 1200).picture("root").resize(390, 844);
  tour.press("To lend").wait_for("Shelf Settings").wait_for("Emma").picture("shelf").press("Back");
  tour.press("Currently Reading").swipe("Emma", 100).picture("reading").press("Back");
  tour.press("Authors").wait_for("Jane Austen").picture("authors");
});
