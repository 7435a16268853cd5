/*
 * Takes one reader through a book's ratings and reviews: rating it, making a profile, sharing,
 * reading, reporting, muting and writing, and at the end posting a quote from imported highlights.
 * The steps run in order, and most wait for what the one before has brought. Later steps lean on
 * earlier ones: the reader who is muted must still be absent when the new review shows.
 */
#include "local/sample/highlights.h"
#include "tests/tour/tour.h"

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.act("A Study in Scarlet", "Open Book").wait_for("5 stars:");

  // The first rating asks for a profile, and is sent once there is one.
  tour.act("Your rating", "Add your rating").wait_for("Date read").key("Right").picture("prompt").press("Save");
  // Errors with these words in them may show from here to the end, as the list of expected ones
  // only grows. No check runs between the press above and this line.
  tour.expect_error("must be");
  tour.type("Handle", "ada_reads").type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");
  tour.wait_for("Reading status: Read").picture("rated");
  tour.press("Share").wait_for("Copy Link").picture("share").key("Escape");

  tour.press("Go to Ratings & Reviews").wait_for("Show spoilers").picture("community");
  tour.press("Show spoilers").wait_for("Hide spoilers").resize(700, 1000).picture("narrow").resize(1400, 1000);
  tour.menu("review-more", "Report Review…").menu("Reason", "Spam").picture("report").press("Send");
  tour.wait_for("Thanks for the report").picture("reported").press("Done");
  tour.menu("review-more", "Block @mira_reads").wait_for("Block @mira_reads?").picture("block").press("Cancel");
  tour.menu("review-more", "Mute @mira_reads").wait_until_gone("Review by Mira");
  tour.menu("More actions", "Write a Review");
  tour.type("Review", "A **fine** beginning, though ||the cabman|| comes late. Thank you, @mi");
  tour.wait_for("Mention Mira Okafor").picture("composer").press("Mention Mira Okafor");
  // Shift+Right from the start selects one letter, the "A" that the text begins with, so that
  // there is something to mark.
  tour.key("Ctrl+Home").key("Shift+Right").press("Mark as Spoiler").picture("marked").press("Post");
  tour.wait_until_gone("Who can see it")
      .press("Go to Ratings & Reviews")
      .wait_for("Review by Ada")
      .wait_until_gone("Review by Mira");
  tour.picture("posted");

  tour.press("Next book: The Sign of the Four").press("Next book: The Valley of Fear");
  tour.menu("Reading status: Add to Shelf", "Want to Read").wait_for("Reading status: Want to Read").picture("work");
  tour.press("See all 4").wait_for("In reading order").picture("series");

  tour.select("All Highlights").wait_for("No highlights yet");
  tour.press("Import File…").choose_file(local::sample::write_highlights(tour.folder)).wait_for("31 new");
  // The comma and space narrow the match to a row whose name goes on after the title.
  tour.select("A Study in Scarlet, ").select("A man in such a position").press("share-quote");
  tour.type("Your comment", "The best first words.").picture("quote").press("share-quote-post");
  tour.wait_until_gone("Share Quote");
});
