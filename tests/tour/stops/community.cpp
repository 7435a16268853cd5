// Comments, lists and the inbox, between two readers who take turns at one computer.
#include "tests/tour/tour.h"

// Serves for Ben's new account and for Ada's return, so it has to match the password that
// create_account gave her.
static constexpr const char* password = "a long walk by the sea";

// Needs a signed-in reader without a profile. The account is made public, so that the other reader
// can open the profile and what is on it. The form must be gone before the caller goes on.
static void make_profile(tour::Tour& tour, const std::string& handle, const std::string& name) {
  tour.select("Timeline").press("Create Profile").type("Handle", handle).type("Display name", name);
  tour.menu("Account", "Public").press("Save").wait_until_gone("Your Reader Profile");
}

// Goes to Reading first, so that signing out starts from the same page wherever the reader was,
// and returns the tour for the next sign-in.
static tour::Tour& sign_out(tour::Tour& tour) { return tour.select("Reading").menu("Account", "Sign Out"); }

// The row of star counts is the sign that the book's page has loaded.
static tour::Tour& open_book(tour::Tour& tour, const std::string& title) {
  return tour.select("Books").act(title, "Open Book").wait_for("5 stars:");
}

// Ada comments, reviews and makes a list; Ben signs up, answers and follows her; then Ada finds
// his doings in her inbox. The library belongs to the account, so Ben adds the sample books for
// himself before he can open the same book.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000).expect_error("must be");
  make_profile(tour, "ada_reads", "Ada");
  tour.select("Notifications").wait_for("No notifications yet").select("Lists").wait_for("No lists yet");

  // Ada talks beneath Mira's review, and writes her own.
  open_book(tour, "A Study in Scarlet").press("Go to Ratings & Reviews").press("5 comments");
  // Her like raises this count from 3 to 4, which is checked once the comments are closed.
  tour.wait_for("Comment by Tomás").press("Like, 3 likes").menu("comment-more", "Reply");
  // Ending the text with "@mira" brings up the suggestion that is pressed next.
  tour.type("Add a comment", "I forgave it for ||the ring||, @mira").press("Mention Mira").picture("comments");
  tour.press("Post").wait_for("Comment by Ada").wait_for("6 comments").picture("posted").press("Done");
  tour.wait_for("Unlike, 4 likes").picture("review");
  tour.menu("More actions", "Write a Review").type("Review", "Mine.").press("Post").wait_until_gone("Who can see it");

  // A list for everyone.
  tour.menu("More actions", "Add to List…").press("New List…").type("Title", "Foggy Evenings");
  // Everyone may see the list, which is how Ben can open it from her profile.
  tour.type("Description", "For when the lamps are lit at four.").press("Everyone").picture("editor").press("Save");
  tour.wait_for("Foggy Evenings, For when the lamps are lit at four., 1 book").picture("add").press("Done");
  // The button names the following book, so a new name on it shows that the page has moved on to
  // the second one.
  tour.press("Go to Overview").press("Next book: The Sign of the Four").wait_for("Next book: The Valley of Fear");
  tour.menu("More actions", "Add to List…").press("Foggy Evenings");
  // The label holds the number of books, so going from 1 to 2 proves that the second was added.
  tour.wait_for("Foggy Evenings, For when the lamps are lit at four., 2 books").press("Done");
  tour.select("Lists").wait_for("Foggy Evenings").picture("lists").press("Foggy Evenings");
  tour.context_menu("The Sign of the Four", "Edit Note…").type("Why it's here", "The chase down the river.");
  tour.picture("note").press("Save").wait_until_gone("Why it's here").wait_for("The chase down the river.");
  // A row's label begins with its place. Alt+Up turns "2, The Sign of the Four" into "1, …", and
  // Ben later finds it in that place.
  tour.select("2, The Sign of the Four").key("Alt+Up").wait_for("1, The Sign of the Four").picture("list");

  sign_out(tour).press("create-account").type("Your name", "Ben").type("Email", "ben@example.org");
  tour.type("Password", password).press("accept-terms").press("submit-create-account");
  tour.press("onboarding-skip").wait_for("Up to date");
  tour.select("Books").add_sample_books();
  make_profile(tour, "ben_b", "Ben");
  open_book(tour, "A Study in Scarlet").press("Go to Ratings & Reviews").wait_for("Review by Ada");
  // This comment and the follow after it are the two things that Ada's inbox must tell her of.
  tour.press("Like, 0 likes").press("0 comments").type("Add a comment", "Short and true.").press("Post");
  tour.wait_for("comment-more").press("Done").press("Ada, @ada_reads").press("profile-follow").wait_for("Following");
  tour.wait_for("Foggy Evenings").picture("profile").press("Foggy Evenings").wait_for("1, The Sign of the Four");
  tour.wait_for("The chase down the river.");

  sign_out(tour).press("sign-in").type("Email", "ada@example.org").type("Password", password).press("submit-sign-in");
  tour.wait_for("Up to date").select("Notifications").wait_for("Ben started following you").resize(820, 700);
  // The notification opens the comments on her review, so Done leaves her on the review itself.
  tour.picture("inbox").press("Mark All Read").press("Ben commented on your review of A Study in Scarlet");
  tour.wait_for("Comment by Ben").picture("answered").press("Done").wait_for("Review by Ada");
});
