// Two readers, who take turns at one computer.
#include "local/sample/catalog.h"
#include "local/sample/highlights.h"
#include "local/service.h"
#include "tests/tour/tour.h"

// Ada's account is made by create_account and Ben's by hand, yet turn_to signs both in with this,
// so it must equal the password used there.
static constexpr const char* password = "a long walk by the sea";

// Must run once for each account while it is signed in, as "Create Profile" is offered to those
// who have none.
static void make_profile(tour::Tour& tour, const std::string& handle, const std::string& name) {
  tour.select("Timeline").press("Create Profile").type("Handle", handle).type("Display name", name);
  tour.menu("Account", "Public").press("Save").wait_until_gone("Your Reader Profile");
}

static tour::Tour& sign_out(tour::Tour& tour) { return tour.select("Reading").menu("Account", "Sign Out"); }

// Expects someone to be signed in. It returns after "Up to date", so the next step finds the new
// reader's data in place.
static void turn_to(tour::Tour& tour, const std::string& email) {
  sign_out(tour).press("sign-in").type("Email", email).type("Password", password).press("submit-sign-in");
  tour.wait_for("Up to date");
}

static tour::Tour& open_reviews(tour::Tour& tour) {
  tour.select("Books").act("A Study in Scarlet", "Open Book").wait_for("5 stars:");
  // Mira's review is awaited as a sign that the reviews have loaded. Without it, a check that
  // Ben's review is missing could pass too early.
  return tour.press("Go to Ratings & Reviews").wait_for("Review by Mira");
}

static tour::Tour& open_ben(tour::Tour& tour) {
  // The handle finds Ben alone, and the keys open the first result, so callers land on his
  // profile.
  return tour.select("Timeline").type("Search", "ben_b").wait_for("Ben, @ben_b").key("Down").key("Return");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000).expect_error("must be");
  make_profile(tour, "ada_reads", "Ada");
  sign_out(tour).press("create-account").type("Your name", "Ben").type("Email", "ben@example.org");
  tour.type("Password", password).press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip").wait_for("Up to date");
  // Ada's books don't pass to Ben's account, so he adds the same ones for himself.
  tour.select("Books").add_sample_books();
  make_profile(tour, "ben_b", "Ben");

  // Ben rates, and writes for his followers.
  open_reviews(tour).act("Your rating", "Add your rating").wait_for("Date read").key("Right").press("Date read");
  tour.wait_for("Previous month").key("Up").key("Return").press("Save").wait_for("Reading status: Read");
  tour.press("Go to Overview").picture("day");
  tour.menu("More actions", "Write a Review");
  // One text carries bold type, a spoiler between double bars, a paragraph from right to left and
  // a word of 150 letters that has no place to break. It ends in an unfinished handle, which
  // brings up the suggestion pressed next.
  tour.type("Review", "Lestrade is **no fool**.\n\nهذه رواية قصيرة، و||القاتل سائق عربة|| في لندن.\n\n" +
                          std::string(150, 'w') + " Thanks, @ad");
  // The cursor goes to the start and the first word is selected, so "Lestrade" becomes a second
  // spoiler beside the one typed with bars.
  tour.press("Mention Ada").key("Ctrl+Home").key("Ctrl+Shift+Right").press("Mark as Spoiler");
  tour.menu("Who can see it", "Followers");
  tour.picture("composer").press("Post").wait_until_gone("Who can see it");
  tour.select("Reading").wait_for("A Study in Scarlet").picture("board");
  tour.select("All Highlights").press("Import File…").choose_file(local::sample::write_highlights(tour.folder));
  // The quote is shared from Ben's imported highlights and turns up on his profile when Ada opens
  // it.
  tour.wait_for("31 new").select("A Study in Scarlet, ").select("A man in such a position").press("share-quote");
  tour.type("Your comment", "The best first words.").press("share-quote-post").wait_until_gone("Share Quote");

  // Ada sees the review only while she follows him.
  turn_to(tour, "ada@example.org");
  open_reviews(tour).wait_for("3.7 stars, 15 ratings").wait_until_gone("Review by Ben");
  open_ben(tour).press("profile-follow").wait_for("Following").wait_for("“A man in such a position").picture("quote");
  // The label of a hidden passage begins with a no-break space, so a plain space here would not
  // match it.
  open_reviews(tour).wait_for("Review by Ben").picture("hidden").press("\u00A0spoiler").picture("shown");
  // The same button unfollows. The message about it is awaited here, and must be gone again before
  // the reviews are checked.
  open_ben(tour).wait_for("Following").press("profile-follow").wait_for("Unfollowed @ben_b");
  open_reviews(tour).wait_until_gone("Unfollowed @ben_b").wait_until_gone("Review by Ben");
  // Ada follows once more, or she could not see Ben's edited review on her next turn.
  open_ben(tour).press("profile-follow").wait_for("Following");

  turn_to(tour, "ben@example.org");
  open_reviews(tour).wait_for("Review by Ben").menu("review-more", "Edit Review").type("Review", "Better each time.");
  tour.press("Save").wait_until_gone("Who can see it").wait_for("Edited");
  // The review goes at once, and Undo brings back the edited text, which Ada reads and reports
  // below.
  tour.menu("review-more", "Delete Review")
      .wait_until_gone("Review by Ben")
      .press("Undo")
      .wait_for("Better each time.");

  turn_to(tour, "ada@example.org");
  open_reviews(tour).wait_for("Better each time.").menu("review-more", "Report Review…").menu("Reason", "Spam");
  tour.press("Send").wait_for("Thanks for the report").press("Done");
  // The block hides Ben's review from Ada, and her new one from him when he returns, though he
  // still sees his own.
  tour.menu("review-more", "Block @ben_b").press("Block").wait_until_gone("Review by Ben");
  tour.menu("More actions", "Write a Review").type("Review", "Mine.").press("Post").wait_until_gone("Who can see it");
  tour.press("Go to Ratings & Reviews").wait_for("Review by Ada");
  turn_to(tour, "ben@example.org");
  open_reviews(tour).wait_for("Better each time.").wait_until_gone("Review by Ada");

  // What can't be posted stays, also when he would quit.
  const std::string address =
      "/v1/social/works/" + local::sample::id_of("work", "The Sign of the Four").text() + "/reviews";
  // Nine empty answers are queued for posts to this one address, so repeated tries fail as well.
  // The ID has to be that of the book whose page is opened next, or the review would go through.
  for (int i = 0; i < 9; ++i) tour.service.answer_next("POST", address, [](auto& visit) { visit.write(""); });
  tour.press("Next book: The Sign of the Four").wait_for("Next book: The Valley of Fear");
  tour.menu("More actions", "Write a Review");
  tour.expect_error("reach Quarrendel").type("Review", "Kept.").press("Post").wait_for("Problem:").picture("offline");
  // Quitting stops at a question while the text is unsent, and "Keep Editing" leads back to the
  // same words.
  tour.key("Ctrl+Q").wait_for("Unsaved changes").picture("quit").press("Keep Editing").wait_for("Kept.");
});
