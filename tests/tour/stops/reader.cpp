/*
 * Marks a passage in an EPUB and then in a PDF, each in its own reader window. The EPUB offers a
 * selection bar after the drag, while the PDF's note is added through a context menu.
 */
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_books();
  tour.act("Emma", "Open Book").press("read-book").window("Emma").wait_for("Position in book").rest().picture("epub");
  tour.point_at("Text and Theme").picture("tooltip");
  tour.drag(0.3, 0.3, 0.6, 0.36).wait_for("reader-selection-bar").picture("epub-selection");
  tour.press("Note").type("Note", "Poor Miss Bates").picture("epub-note");
  tour.press("Done").wait_until_gone("Done").picture("epub-mark");
  // Light is chosen again after the dark picture, so the theme doesn't stay changed for the PDF.
  tour.press("Text and Theme").picture("text-and-theme").press("Dark").picture("dark-page").press("Light");
  tour.key("Escape").press("Close Book");

  tour.window("Quarrendel")
      .press("Back")
      .act("A Walk by the Sea", "Open Book")
      .press("read-book")
      .window("A Walk by the Sea")
      .wait_for_text("Page 1");
  tour.drag(0.3, 0.3, 0.6, 0.36)
      .context_menu("Page 1", "Add Note…")
      .press("Done")
      .wait_until_gone("Done")
      .picture("pdf-mark");
});
