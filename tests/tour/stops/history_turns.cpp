// What an import leaves alone: a rating given before it, and the next account at this computer.
#include "core/base/files.h"
#include "local/sample/histories.h"
#include "tests/tour/tour.h"

// The import page must be open already. "Detected" shows that the file has been read, so the
// caller can press Import at once.
static tour::Tour& choose(tour::Tour& tour, const std::filesystem::path& file) {
  return tour.press("Choose CSV File…").choose_file(file).wait_for("Detected");
}

// Two parts on one account. The first imports and undoes a small history around a book that
// already has a rating; the second starts a long import and changes accounts while it is on.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000).expect_error("must be");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.press("Save").wait_until_gone("Your Reader Profile");
  tour.select("Books").act("A Study in Scarlet", "Open Book").wait_for("5 stars:").press("Go to Ratings & Reviews");
  // Saving a rating with its date also sets the status to Read, and this has to outlast both the
  // import and its undoing.
  tour.act("Your rating", "Add your rating").wait_for("Date read").press("Save").wait_for("Reading status: Read");

  tour.select("Reading").menu("File", "Settings…").window("Settings").press("Reading Profile");
  choose(tour.press("Import from Goodreads"), local::sample::write_histories(tour.folder));
  tour.press("Import").press("Done").key("Ctrl+W");
  tour.window("Quarrendel").wait_for("Persuasion").wait_for("favourites").wait_for("See What Was").picture("shelves");
  // The one book already here is the one rated above, so the import doesn't count it as its own.
  tour.press("See What Was Imported").wait_for("1 book you already had here").press("Undo This Import…");
  tour.press("Undo Import").wait_for("Import undone.").press("Done");
  // Undo takes away the book and the shelf that the import brought, and leaves the rated book in
  // place.
  tour.wait_until_gone("Persuasion").wait_until_gone("favourites").wait_for("A Study in Scarlet");
  tour.select("Books").act("A Study in Scarlet", "Open Book").wait_for("Reading status: Read").picture("rating-kept");

  std::string many = "title,author,rating,shelf\n";
  // Gives 100 rows, two a round: a long Arabic title with author, rating and shelf, and 90 letters
  // without a space, followed by three empty columns. The number at the end keeps the titles
  // apart, as in "…0" and "…49".
  for (int i = 0; i < 50; ++i)
    many += "رسالة الغفران وما جاء فيها من أخبار الشعراء في الجنة والنار وما دار بينهم من حديث طويل " +
            std::to_string(i) + ",أبو العلاء المعري,3.5,read\n" + std::string(90, 'w') + std::to_string(i) + ",,,\n";
  core::write_file(tour.folder / "many.csv", many);
  tour.select("Reading").menu("File", "Settings…").window("Settings").press("Reading Profile");
  choose(tour.press("Import from Goodreads").press("Import Another File"), tour.folder / "many.csv");
  tour.press("Import").wait_for("Wrong book?").picture("long").press("Done").key("Ctrl+W");
  // Signs out while the import's bar is still up, which is what makes the next account a test.
  tour.window("Quarrendel").wait_for("reading-import-bar").picture("running").menu("Account", "Sign Out");
  tour.press("create-account").type("Your name", "Cy").type("Email", "cy@example.org");
  tour.type("Password", "a long walk by the sea").press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip");
  // The bar of the earlier account must not be there for the new one.
  tour.wait_for("Up to date").select("Reading").wait_until_gone("reading-import-bar").picture("next-account");
  // The new account must be offered the choice of a file, not the import that someone else began.
  tour.menu("File", "Settings…").window("Settings").press("Reading Profile").press("Import from Goodreads");
  tour.wait_for("Choose CSV File…");
});
