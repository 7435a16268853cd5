/*
 * Moves books across the board, then reads a three-page PDF to its last page, which brings up the
 * prompt to mark it as read once the main window is back.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_books().resize(1400, 800);
  tour.select("Reading").act("Emma", "Move to Want to Read").act("Middlemarch", "Move to Read");
  tour.act("A Walk by the Sea", "Open Book").press("read-book").window("A Walk by the Sea").wait_for("Page 1 of 3");
  tour.key("Right").wait_for("Page 2 of 3").key("Right").wait_for("Page 3 of 3").press("Close Book");
  tour.window("Quarrendel").press("Back").wait_for("You reached the end").picture("prompt");
  tour.press("Mark as Read").wait_until_gone("You reached the end").resize(900, 700).picture("narrow");
});
