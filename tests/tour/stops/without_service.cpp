// An evening on which the service is out of reach: what is there shows, what is missing says why, and what was typed is
// sent when it is back. Then a sign-out cuts off a post on its way, and the next reader sees nothing of it.
#include "local/service.h"
#include "tests/tour/other_readers.h"

// The second is the name by which the message field of a thread is found.
static constexpr const char *password = "a long walk by the sea", *prompt = "Add to the discussion";

// The comma drops the result of the call and gives back the tour, so that a chain of steps can go
// on from here.
static tour::Tour& lose_service(tour::Tour& tour) { return tour.service.go_away(), tour; }
static tour::Tour& regain_service(tour::Tour& tour) { return tour.service.come_back(), tour; }

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1200, 1000).expect_error("must be");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.press("Save").wait_until_gone("Your Reader Profile").type("Search", "mira").press("Follow Mira Okafor");
  tour.type("Search", "").press("Refresh").wait_for("Everything").select("Books");
  tour.act("A Study in Scarlet", "Open Book").wait_for("buy-menu").wait_for("5 stars:").select("Book Clubs");
  tour.press("The Lamplighters").press("Join Club").wait_for("Hidden thread").press("General").wait_for(prompt);

  // The wait is an argument, so it is over before the service goes away. The loss then doesn't
  // fall into the middle of a sync.
  lose_service(tour.wait_for("Up to date")).expect_error("").key("Ctrl+Shift+R").press("OK");  // it is said once
  tour.type(prompt, "I am reading by candlelight.").press("Send").wait_for("Waiting to send");
  // This text is typed but not sent, and the page is left. The count of its letters tells later
  // whether it was kept.
  tour.type(prompt, "And half of").picture("thread").press("Back").rest().picture("club");
  tour.select("Timeline").press("Refresh").press("OK").type("Search", "tomas").wait_for("Can't reach");
  tour.picture("people").type("Search", "").rest().picture("timeline");
  tour.select("Explore").type("explore-search", "doyle").wait_for("Couldn't search").rest().picture("explore");
  // Each place gives its picture its name.
  for (const char* place : {"Notifications", "Lists", "Lore", "Book Clubs", "The Lamplighters"})
    tour.select(place).rest().picture(place);
  // These are not pictured; it is enough that their loading comes to an end without the service.
  for (const char* place : {"Reading", "Suggestions", "All Devices", "All Highlights", "Daily Review"})
    tour.select(place).rest();
  tour.menu("File", "Settings…").window("Settings").press("Reading Profile").rest().picture("settings");
  tour.window("Quarrendel").select("Books").act("A Study in Scarlet", "Open Book").wait_for("5 stars:").rest();
  tour.type("Private note", "With one eye.").press("Go to Ratings & Reviews").press("Mira Okafor, @mira_reads");
  tour.rest().picture("profile").press("Back").press("Arthur Conan Doyle").rest().picture("author").press("Back");
  tour.press("Next book: The Sign of the Four").press("Go to Ratings & Reviews").rest().picture("book");
  tour.press("Next book: The Valley of Fear").rest().picture("work");
  // The post fails and the sheet stays open with its text. Steps act on the uppermost sheet, so
  // the next "Post" is pressed in this one.
  tour.press("Write a Review").type("Review", "Mine.").press("Post").wait_for("Problem: Can't reach").picture("review");

  // The open pages go on by themselves, also those that are covered.
  regain_service(tour).press("Post").wait_until_gone("Who can see it").wait_for("Edit Your Review");
  // go_on asks for more than the expected errors do: no failure at all may be left on the page,
  // and it presses "Try Again" where that is offered.
  tour.key("Ctrl+Shift+R").wait_for("Subjects:").go_on().picture("work-again").press("Back");
  tour.wait_for("5 stars:").wait_for("buy-menu").go_on();
  for (const char* place : {"Timeline", "Explore", "Notifications", "Lists", "Lore", "Book Clubs", "The Lamplighters"})
    tour.select(place).go_on();
  tour.select("Timeline").wait_until_gone("Offline").select("The Lamplighters");
  // The message written while the service was away must now have gone out without being sent again
  // by hand.
  tour.press("General").wait_until_gone("Waiting to send").wait_for("I am reading by candlelight.").picture("sent");

  tour.select("Books").act("A Study in Scarlet", "Open Book").press("Go to Ratings & Reviews").press("5 comments");
  tour.wait_for("Comment by Tomás");
  lose_service(tour)
      .type("Add a comment", "Not without a candle.")
      .press("Post")
      .wait_for("Couldn't post your comment");
  regain_service(tour).press("Post").wait_for("Comment by Ada").press("Done");

  // "And half of" has 11 characters, so the count shows that the unsent text has outlived the loss
  // and the walk through the other pages.
  tour.select("The Lamplighters").press("General").wait_for("11/4000");
  // Set up before "Send", so that this post meets it. No answer comes until the connection closes,
  // and thus the message is still on its way at the sign-out.
  tour.service.answer_next("POST", tour::open_thread(tour), [](auto& visit) { visit.wait_until_closed(); });
  // "Or not" has 6 characters. It is left unsent beside the held message, so the sign-out meets
  // both.
  tour.type(prompt, "Good night.").press("Send").type(prompt, "Or not").wait_for("6/4000").select("Books");
  tour.menu("Account", "Sign Out").press("create-account").type("Your name", "Bo").type("Email", "bo@example.org");
  tour.type("Password", password).press("accept-terms").press("submit-create-account").press("onboarding-skip");
  tour.select("Timeline").press("Create Profile").type("Handle", "bo_b").type("Display name", "Bo").press("Save");
  tour.wait_until_gone("Your Reader Profile").select("Book Clubs").press("The Lamplighters").press("Join Club");
  // The next reader opens the same thread: "0/4000" shows that the other's unsent text is not in
  // the field.
  tour.wait_for("Hidden thread").press("General").wait_for("0/4000").rest().wait_until_gone("Good night.");

  // The picture is an argument and is taken before the service goes away, so that it shows the
  // thread with the service still there.
  lose_service(tour.picture("next-reader")).select("Books").menu("Account", "Sign Out").wait_for("sign-in");
  regain_service(tour).press("sign-in").type("Email", "ada@example.org").type("Password", password);
  // Back with the first reader, the 6 characters of "Or not" are in the field again, and the
  // message that was cut off is expected as sent.
  tour.press("submit-sign-in").select("The Lamplighters").press("General").wait_for("6/4000");
  tour.wait_for("Good night.").wait_until_gone("Waiting to send").picture("back");
});
