/*
 * Walks one reader through the app with key presses: she signs up, gets books, opens Middlemarch,
 * renames it, reads it in a second window and returns to make a shelf. It is a single chain on one
 * tour, so a step begins with the focus, page and window that the step before it left. Moving or
 * dropping a step sends the later keys elsewhere.
 */
#include "tests/tour/tour.h"

// From the first screen into a book and back, and no mouse.
const tour::Stops stops([](tour::Tour& tour) {
  tour.tab_to("create-account").key("Return").tab_to("Your name").write("Ada").tab_to("Email").write("ada@example.org");
  tour.tab_to("Password").write("a long walk by the sea").tab_to("accept-terms").key("Space");
  tour.tab_to("submit-create-account").key("Return").tab_to("onboarding-skip").key("Return");
  tour.wait_for("Up to date").tab_to("Timeline").key("Down").key("Down").key("Down").wait_for("Import").add_books();

  tour.tab_to("Emma")
      .key("Right")
      .key("Right")
      .tab_to("Middlemarch")
      .key("Return")
      .wait_for("read-book")
      .picture("book");
  // End puts the caret after the old title, so the written text extends it, and the new name is
  // then awaited as a window title.
  tour.tab_to("Edit Details").key("Return").tab_to("Title").key("End").write(", a Study").tab_to("Save").key("Return");
  tour.wait_for("Middlemarch, a Study").tab_to("read-book").key("Return").window("Middlemarch, a Study");
  tour.wait_for("Position in book").key("Right").tab_to("Text and Theme").key("Return").picture("text");
  tour.key("Escape").key("Ctrl+W").window("Quarrendel").key("Alt+Left").wait_for("Sidebar");

  tour.key("Alt+F").key("Right").key("Left").key("Down").key("Down").key("Return").wait_for("Query").key("Escape");
  tour.wait_for("Sidebar").key("Alt+F").key("Escape").tab_to("New Shelf…").key("Return").tab_to("Name");
  tour.write("Austen").key("Return").wait_for("Austen").key("Ctrl+F").picture("shelf");
});
