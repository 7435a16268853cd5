/*
 * Imports a reading history from a CSV file, looks over what came in, corrects one match and
 * undoes the import. It begins in the Settings window, where the profile is also exported and its
 * deletion asked for and cancelled, and goes on in the main window. The import must outlive the
 * closing of Settings, because its bar is looked for in the other window.
 */
#include "core/base/files.h"
#include "local/sample/histories.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1100, 900);
  tour.menu("File", "Settings…").window("Settings").press("Reading Profile");
  tour.wait_for("You don't have a reading profile.").press("Import from Goodreads").picture("choose");
  tour.press("Choose CSV File…").choose_file(local::sample::write_histories(tour.folder));
  tour.wait_for("1 row has no title").picture("preview");

  // The import asks for a profile, and goes on with it.
  tour.expect_error("must be");
  tour.press("Import").type("Handle", "ada_reads").type("Display name", "Ada").press("Save");
  // Done leaves the page but not the import, whose result is opened later from the bar.
  tour.wait_for("Wrong book?").picture("running").press("Done");
  tour.wait_for("Weekly email digest").press("Weekly email digest");
  tour.press("Export Social Data…").choose_file(tour.folder / "export.json");
  tour.wait_for("Delete Reading Profile…").picture("settings");
  // The deletion has a grace period, and cancelling it keeps the profile for the steps that
  // follow.
  tour.press("Delete Reading Profile…").press("Delete After Grace Period").wait_for("Cancel Deletion");
  tour.picture("deletion").press("Cancel Deletion").wait_for("Delete Reading Profile…").key("Ctrl+W");

  tour.window("Quarrendel").wait_for("See What Was Imported").picture("bar").press("See What Was Imported");
  tour.wait_for("Undo This Import…").picture("done").menu("Show", "Check these (2)").picture("check");
  tour.press("Wrong book?").type("Any book", "the").wait_for("The Sign of the Four").picture("wrong-book");
  tour.press("The Sign of the Four").wait_until_gone("Leave This Book Out");
  // Looks into the exported file itself, which no picture shows; without the reader's handle in it
  // the tour ends here.
  if (!core::read_file(tour.folder / "export.json", 1 << 20).contains("ada_reads"))
    throw std::runtime_error("the export does not tell of its reader");
  tour.press("Undo This Import…").picture("undo").press("Undo Import").wait_for("Import undone.").picture("undone");
});
