/*
 * Chooses sentences with the arrow keys, marks them, and finds the marks among the highlights,
 * once in a PDF and once in an EPUB. The expected words follow the text that add_books puts into
 * both.
 */
#include "tests/tour/tour.h"

// Passages are chosen and marked by somebody who sees no page and has no mouse.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_books();
  tour.act("A Walk by the Sea", "Open Book").press("read-book").window("A Walk by the Sea").wait_for_text("Page 1");
  // Each press goes one sentence on.
  tour.key("Shift+Down").hear("appears The tide").key("Shift+Down").hear("appears It was").picture("pdf");
  // Tab goes from the passage to the colours, yellow first, then green, which Space applies.
  tour.key("Tab").hear("Highlight in yellow").key("Tab").hear("green").key("Space").hear("appears Highlighted");
  tour.picture("pdf-mark").key("Ctrl+W").window("Quarrendel").press("Back");

  tour.act("Emma", "Open Book").press("read-book").window("Emma").hear("appears The Sands The tide");
  tour.key("Shift+Down").hear("appears The Sands").key("Down").hear("appears The tide").key("Down").hear("It was");
  // The paragraph has its two sentences twice, so after "It was" comes "The tide" again.
  tour.key("Shift+Down").hear("appears The tide").key("Shift+Down").hear("appears It was");
  tour.key("Shift+Up").hear("appears The tide").picture("epub").key("Tab").hear("Highlight in yellow").picture("bar");
  tour.key("Return").hear("appears Highlighted").picture("epub-mark");
  // After the highlight, choosing starts again at the heading.
  tour.key("Shift+Down").hear("appears The Sands").key("Escape").key("Right").hear("appears").key("Ctrl+W");

  // The first was marked in the PDF, the second in Emma.
  tour.window("Quarrendel").select("All Highlights").wait_for("It was a delightful").wait_for("The tide had gone out");
  tour.picture("marked");
});
