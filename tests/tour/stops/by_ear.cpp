/*
 * Uses the program mostly by keyboard and checks what a screen reader is told, from the first page
 * to signing out. The name of this file begins with by_ear, which makes main open the ears before
 * the program starts. The steps build on each other: the account, the books, the profile and the
 * open inspector are used further down.
 */
#include "local/sample/highlights.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.wait_for("create-account").listen("welcome");
  tour.press("create-account").wait_for("Your name").listen("create account");
  // Too short a password brings up the advice; Back then returns to the page where create_account
  // begins.
  tour.type("Password", "short").hear("appears Password strength, Use at least").press("Back").create_account();
  tour.hear("appears Timeline").add_sample_books().resize(1200, 1000).listen("books");

  tour.press("New Shelf…")
      .hear("focus Name")
      .listen("new shelf")
      .type("Name", "Austen")
      .press("Create")
      .wait_for("Austen");
  // Back to covers, as the following steps expect.
  tour.select("Books").menu("View", "Table").listen("table").menu("View", "Covers");
  // The emptied search must bring the books back before the keyboard moves among them.
  tour.type("Search", "zebra").hear("appears No Results for “zebra”").type("Search", "").wait_for("A Study in Scarlet");
  // Closing a menu has to return the focus to where it was, not to the start of the window.
  tour.tab_to("Group By").key("Alt+F").hear("menu item").key("Escape").hear("focus Group By");
  tour.key("Ctrl+3").hear("appears Devices").key("Ctrl+1").hear("appears Library");

  tour.tab_to("A Study in Scarlet").key("Return").hear("appears A Study in Scarlet").wait_for("buy-menu");
  tour.menu("Reading status", "Read").hear("appears").listen("book");
  // The first rating asks for a profile: Up gives 3.5 stars, and Return leads to the form for the
  // handle instead of finishing.
  tour.tab_to("Your rating")
      .key("Up")
      .hear("3.5 stars")
      .key("Return")
      .hear("focus Handle")
      .expect_error("must be")
      .type("Handle", "ada_king")
      .type("Display name", "Ada")
      .press("Save");
  // One more Up gives 4 stars, so the 3.5 chosen before the form was kept. With a profile there,
  // Return now stays at the rating.
  tour.wait_until_gone("Handle").tab_to("Your rating").key("Up").hear("4 stars").key("Return").hear("4 stars");
  // Leaves the slider and returns, to hear name, role and value together as the focus arrives.
  tour.key("Tab").key("Shift+Tab").hear("focus Your rating, slider, 4 stars");
  // Fields are told by their names, wherever the cursor was in them.
  tour.tab_to("Edit Details").key("Return").hear("focus Title").key("Tab").hear("focus Author").key("Shift+Tab");
  // Saves by shortcut from within the field, with an exclamation mark added to the title.
  tour.hear("focus Title").key("End").write("!").key("Ctrl+S").hear("appears Saved");
  // Takes the mark off and saves again, because later steps look for the book by its exact title.
  tour.key("Backspace").key("Ctrl+S").hear("appears Saved").key("Ctrl+Alt+I");
  // The comma belongs to the search: what follows it in the button's name is left open.
  tour.tab_to("Like, ").key("Return").hear("appears Unlike, ").key("Alt+Left").wait_for("Sidebar");

  for (const char* place : {"Timeline", "Explore", "Notifications", "Reading", "Lists", "Lore", "Suggestions",
                            "Book Clubs", "All Devices", "All Highlights", "Daily Review"})
    tour.select(place).listen(place);
  // The Time Machine is gone from here on; the books used below are others.
  tour.select("Books").select("The Time Machine").key("Delete").hear("appears Deleted");
  tour.key("Ctrl+K").hear("focus ").listen("commands").key("Escape");
  // The second from a page on which nothing has the focus, and both beside the inspector with headings of its own.
  tour.key("Ctrl+Alt+I");
  // A string, not a char pointer, so that the expected words can be joined with +.
  for (const std::string book : {"Pride and Prejudice", "A Study in Scarlet"})
    tour.key("Ctrl+K")
        .hear("focus ")
        .write(book)
        .hear("appears Open “" + book + "”")
        .key("Return")
        .hear("appears " + book);
  // The same keys as before the loop put the inspector away again.
  tour.key("Ctrl+Alt+I").menu("File", "Settings…").hear("window Settings").hear("appears Storage");
  tour.window("Settings").wait_for("Storage used").listen("settings");

  // Steps go to the window named last, so the tour must leave the settings before it can select in
  // the library.
  tour.window("Quarrendel").select("Books").act("A Study in Scarlet", "Open Book").press("read-book");
  tour.window("A Study in Scarlet").wait_for("Position in book").key("Tab").hear("document web");
  // Signing out comes last, since it takes the library away.
  tour.key("Ctrl+W").window("Quarrendel").key("Ctrl+1").menu("Account", "Sign Out").hear("appears Quarrendel");
});
