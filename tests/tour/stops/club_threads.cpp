// An organiser's first days with a club: poll, schedule, meeting and talk.
#include "core/model/clubs/club.h"
#include "local/sample/highlights.h"
#include "local/service.h"
#include "tests/tour/other_readers.h"

// Finds the field for a new post, and its return also shows that a thread has been unlocked.
static constexpr const char* prompt = "Add to the discussion";

// The note is typed before the title, so that the suggestions for the title are still open when
// Down picks one and Return takes it. The note's heading must then vanish, or the next nomination
// would start while this dialog is still up.
static void nominate(tour::Tour& tour, const std::string& title, const std::string& note) {
  tour.press("Nominate a Book").type("A note for the club", note).type("Any book: title", title).wait_for(title);
  tour.key("Down").picture("nominate").key("Return").wait_until_gone("Why this one?");
}

// Highlights, profile and club come first, as the poll, the meeting and the quoting all build on
// them. The last part stages the service's answers for one thread to show a message that waits,
// one that is refused and a thread that is ahead of the reader.
const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1100, 900).expect_error("must be");
  // The 31 imported highlights supply the quotation that the composer picks from later.
  tour.select("All Highlights").press("Import File…").choose_file(local::sample::write_highlights(tour.folder));
  tour.wait_for("31 new").select("Timeline").press("Create Profile").type("Handle", "ada_reads");
  tour.type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");
  tour.select("Book Clubs").press("New Club").type("Name", "Night Owls").press("Create");

  tour.menu("Club actions", "Open a Poll…").wait_for("No poll open").picture("no-poll").press("Open a Poll");
  nominate(tour, "The Sign of the Four", "");
  nominate(tour, "A Study in Scarlet", "Where it all begins, and short enough for one month.");
  // Approving one of the two nominations counts as the first vote and makes that book the winner
  // to schedule.
  tour.act("A Study in Scarlet", "Approve").wait_for("1 member has voted").picture("poll");
  tour.press("Make It the Next Pick").press("Percent").press("Start it now").picture("schedule");
  tour.type("Label", "The first part").press("Save").wait_until_gone("Start it now").press("Done");
  tour.menu("Club actions", "Open a Poll…").wait_for("Winner").picture("closed-poll").press("Done");

  tour.menu("Club actions", "New Meeting…")
      .type("Time zone", "America/New_York")
      .type("Place (optional)", "The library");
  // "call me" is no link and brings up the expected error; the address typed next replaces it, so
  // that Save can go through.
  tour.expect_error("link").type("Video link (optional)", "call me").picture("meeting");
  tour.type("Video link (optional)", "https://example.org/owls").press("Save").wait_for("Next meeting");

  tour.press("General").wait_for("No posts yet.").picture("empty");
  tour.type(prompt, "Who else thought it was ||the landlady||?").press("Send").wait_for("Like, 0 likes");
  tour.press("Like, 0 likes").press("Reply").press("Quote a Highlight").wait_for("A man in such").picture("quotes");
  tour.press("A man in such")
      .type(prompt, "هذه رواية قصيرة، و**جميلة** جدًا.\n\nThanks, @ada_reads")
      .picture("composer");
  // The first post has been liked by now and reads "Unlike, 1 like", so a "Like, 0 likes" can only
  // belong to the reply just sent.
  tour.key("Ctrl+Return").wait_until_gone("Waiting to send").wait_for("Like, 0 likes");
  // The count tells which post is deleted: "Unlike, 1 like" leaves with the first post and comes
  // back with Undo.
  tour.menu("post-more", "Delete Post").wait_until_gone("Unlike, 1 like").press("Undo").wait_for("Unlike, 1 like");

  const std::string path = tour::open_thread(tour);
  // The answer must be staged before Send. The 500 keeps the message on the page as waiting.
  tour.service.answer_next("POST", path, [](auto& visit) { visit.answer(500); });
  tour.type(prompt, "This one waits.").press("Send").wait_for("Waiting to send").resize(820, 700).picture("thread");
  tour.expect_error("post your message").type(prompt, "And this one is half");
  // Locking the thread with a message still waiting ends its wait with the expected error, while a
  // half-written text stands in the field. The field comes back once the thread is unlocked.
  tour.menu("thread-more", "Lock Thread").wait_for("Locked").wait_until_gone("Waiting to send");
  tour.menu("thread-more", "Unlock Thread").wait_for(prompt).picture("refused");

  // As a notification may lead to a thread that the reader has not come to.
  const model::ClubPostPage ahead{{.id = core::Id::random(), .kind = model::ThreadKind::book, .title = "The end"},
                                  {{.id = core::Id::random(),
                                    .thread_id = core::Id::random(),
                                    .author = {"ben", "Ben"},
                                    .body = "Nobody saw the cabman coming."}}};
  // Staged three times, so that up to three loads of the thread get this page. Each answer carries
  // its own copy of it.
  for (int i = 0; i < 3; ++i)
    tour.service.answer_next("GET", path, [ahead](auto& visit) { visit.answer(200, json::encode(ahead)); });
  // Loads the thread again, which is what fetches the staged page.
  tour.key("Ctrl+R").wait_for("Show Anyway").picture("gate");
});
