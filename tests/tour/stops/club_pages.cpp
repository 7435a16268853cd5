// A reader finds the sample club, joins it and reads along; then starts one of her own.
#include "tests/tour/tour.h"

// One reader's path from outsider to member to owner. The timeline, explore and discover pages are
// pictured before she joins, and the club's threads before and after she makes progress in the
// book.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.select("Timeline").press("Create Profile").expect_error("must be").type("Handle", "ada_reads");
  tour.type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");
  tour.resize(1400, 2400).wait_for("Clubs to join").wait_for("The Lamplighters").picture("timeline").resize(1400, 1000);
  tour.select("Books").act("The Sign of the Four", "Open Book").wait_for("Clubs Reading This");
  tour.select("Explore").wait_for("The Lamplighters").picture("explore");

  tour.select("Book Clubs").wait_for("Not in a club yet").wait_for("Popular Clubs").picture("discover");
  // The heading for readers without a club goes away while a search is on, so its absence shows
  // that the results have replaced the first page.
  tour.type("Search", "doyle").wait_until_gone("Not in a club yet").wait_for("Join").picture("search");
  tour.type("Search", "").wait_for("Not in a club yet").press("The Lamplighters").wait_for("Members only");
  // Her own answer raises the count from 1 to 2, which the later press on "Maybe, 2" depends on.
  tour.picture("outside").press("Join Club").wait_for("Hidden thread").press("Maybe, 1").wait_for("Maybe, 2");
  tour.select("The Lamplighters").wait_for("Hidden thread").picture("page");
  tour.press("Show Anyway").wait_for("Chapters 1–3, 4 posts").picture("threads");
  // The book becomes Currently Reading before the Timeline is asked to update its progress. At 50
  // percent the thread on chapters 4–6 shows its posts, while a later one is still hidden.
  tour.select("Books").act("The Sign of the Four", "Open Book").menu("Reading status", "Currently Reading");
  tour.select("Timeline").press("Update progress").press("50 percent").press("Save");
  tour.wait_until_gone("Update Progress").select("The Lamplighters").wait_for("Chapters 4–6, 3 posts");
  tour.wait_for("Hidden thread").picture("read");
  tour.menu("Club actions", "Share Club").wait_for("Copy Link").picture("share").key("Escape");
  tour.resize(820, 700).press("Maybe, 2").picture("narrow");
  // Undo must bring the membership back, so the wait is for the list of her clubs.
  tour.menu("Club actions", "Leave Club").wait_for("Not in a club yet").press("Undo").wait_for("Your Clubs");

  tour.press("New Club").type("Name", "نادي القراءة الليلي — The Night Owls of the Upper Reading Room");
  tour.type("Emoji (optional)", "🦉").type("About", "One long book a season.").press("Public").picture("form");
  tour.press("Create").wait_for("Set Next Book").picture("new");
  // The wait is for the first word of the club's name, which shows that the deletion was undone.
  tour.menu("Club actions", "Delete Club").wait_for("Club deleted").press("Undo").wait_for("نادي").picture("list");
});
