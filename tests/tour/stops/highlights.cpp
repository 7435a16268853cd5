/*
 * Imports a file of highlights and then uses them: linking, notes, a highlight added by hand,
 * search, the daily review and the inspector of a book. The import comes first, since the later
 * steps pick rows by the opening words of its quotes.
 */
#include "local/sample/highlights.h"

#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.select("All Highlights").wait_for("No highlights yet").picture("empty");
  tour.press("Import File…").choose_file(local::sample::write_highlights(tour.folder));
  // One highlight has no book, which is what gives the next steps something to link.
  tour.wait_for("31 new, 0 updated, 0 unchanged · 1 not matched to a book · 1 row skipped");
  tour.select("How many a man").wait_for("Link to Book…").picture("imported").press("Close");
  tour.press("Link to Book…")
      .type("Search your library", "")
      .wait_for("The Time Machine")
      .picture("link")
      .key("Escape");

  tour.select("Pride and Prejudice, 8").select("When a man with").wait_for("Open Book").picture("book");
  // The note is typed and left by choosing another row, without a save. The search for "without
  // saving" below then finds it, which proves that it was kept.
  tour.type("highlight-note", "Kept without saving").select("People with large").wait_for("Remove tag wit");
  tour.resize(760, 900).wait_for("Highlight actions").picture("narrow").resize(1400, 1000);
  tour.press("Add Highlight")
      .type("Quote", "雨にも負けず 風にも負けず")
      .picture("add")
      .press("Add")
      .wait_until_gone("Quote");
  tour.type("Search", "without saving").wait_for("Order: best match").wait_for("When a man with").type("Search", "");

  tour.select("Daily Review").wait_for("1 of 5").picture("review");
  // Five cards: Skip leads to the second, and the keys 2, 1, 3 and 4 answer the rest, the last of
  // which ends the day.
  tour.menu("review-actions", "Skip").wait_for("2 of 5").key("2").wait_for("3 of 5");
  tour.key("1").wait_for("4 of 5").key("3").wait_for("5 of 5").key("4").wait_for("That’s today").picture("reviewed");
  tour.select("Books").select("Pride and Prejudice, Jane").key("Ctrl+Alt+I").wait_for("Show All").picture("inspector");
});
