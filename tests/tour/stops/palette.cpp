/*
 * Opens the palette with Ctrl+K, finds Emma by letters missing from its title, and runs a command
 * from "new sm".
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_books();
  tour.key("Ctrl+K").wait_for("Go to Library").picture("commands");
  tour.type("palette-field", "aus").wait_for("Open “Emma”").picture("found");
  tour.resize(390, 500).picture("narrow");
  tour.type("palette-field", "new sm").key("Return").wait_for("Query");
});
