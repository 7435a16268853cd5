/*
 * Pictures the library empty, as covers, with the inspector and as a table, then its menu and the
 * form for a smart shelf.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().picture("empty");
  tour.add_books().picture("covers");
  tour.menu("View", "Inspector").select("Emma").wait_for("Title").picture("inspector").menu("View", "Inspector");
  tour.key("Alt+F").key("Right").key("Right").picture("menu").key("Escape");
  tour.menu("View", "Table").picture("table");
  tour.menu("File", "New Smart Shelf…").type("Name", "Austen").picture("new-shelf");
  tour.resize(390, 300).picture("new-shelf-narrow");
  // The typed name makes Escape ask before it closes the form.
  tour.key("Escape").wait_for("Discard your changes?").picture("discard").press("Discard Changes");
  tour.wait_for("Sidebar");
});
