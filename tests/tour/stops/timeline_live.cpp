// What another reader does reaches the timeline as it happens.
#include "core/model/social/reviews.h"
#include "local/routes.h"
#include "local/sample/catalog.h"
#include "tests/tour/other_readers.h"

// Acts as Bo without a window of his own: the request goes straight to the service, and what comes
// back is handed on for ids to be read from it.
static std::string bo_sends(tour::Tour& tour, const char* method, const std::string& path, const std::string& body) {
  return send(tour, "bo_b", method, "/v1/social/" + path, body);
}

// The id follows from the title, so a path can be built without asking. For a rating of Emma the
// pieces join to "/v1/social/works/", the id and "/my-rating".
static std::string work(const char* title) { return "works/" + local::sample::id_of("work", title).text(); }

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().expect_error("must be");
  add_reader(tour, "bo_b", "Bo Lindqvist");
  tour.act("A Study in Scarlet", "Open Book").menu("Reading status", "Currently Reading");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_king").type("Display name", "Ada King");
  tour.press("Save").wait_for("Welcome to Quarrendel");
  for (const char* name : {"Mira Okafor", "Bo Lindqvist"})
    tour.type("Search", name).press("Follow " + std::string(name)).wait_for("Following, " + std::string(name));
  tour.type("Search", "").press("Update progress").press("50 percent").press("Share with my followers");
  tour.press("Save and Share").wait_for("You are making progress");

  // At the top a post slides in. Further down it waits, and comes when the reader is back.
  const std::string answer =
      bo_sends(tour, "POST", work("Silas Marner") + "/reviews", json::encode(model::CreateReview{"Short and kind."}));
  // The id comes from the answer, as the comment and the removal further down must reach this very
  // review.
  const std::string review = "reviews/" + *local::body_of<json::Value>(answer)["id"].text();
  tour.wait_for("Bo Lindqvist reviewed").picture("arrived").drag(0.95, 0.2, 0.95, 0.2);
  // Eight strokes lead away from the top, so that the quote sent next has to wait behind "1 new
  // post".
  for (int i = 0; i < 8; ++i) tour.key("J");
  bo_sends(tour, "POST", work("Silas Marner") + "/quotes",
           json::encode(model::CreateQuote{"The gold had asked that he should sit weaving."}));
  tour.wait_for("1 new post").picture("waiting");
  tour.key("Home").wait_for("Bo Lindqvist shared a quote").wait_until_gone("1 new post");

  // A like that is taken back among the comments is gone from the card too.
  tour.act("Bo Lindqvist reviewed", "Like");
  bo_sends(tour, "POST", review + "/comments", json::encode(model::CreateComment{"Read it in one evening."}));
  tour.press("1 comment").wait_for("Read it in one evening.").picture("comments").press("Unlike, 1 like").press("Done");
  // The card offers "Like" again only once it has taken up the "Unlike" from the comments, so this
  // step would wait in vain if the card kept the old state.
  tour.act("Bo Lindqvist reviewed", "Like").act("Bo Lindqvist reviewed", "Unlike");

  bo_sends(tour, "PUT", work("A Study in Scarlet") + "/my-status",
           R"({"shelf":"reading","progress_percent":70,"announce":true,"note":"Utah, of all places."})");
  // Both numbers were set in this tour: 70 by Bo's request just above, 50 by the reader's own "50
  // percent" earlier.
  tour.press("1 new post").wait_for("Bo Lindqvist is 70% through; you are 50% through").picture("together");
  bo_sends(tour, "DELETE", review, "");
  tour.wait_until_gone("Bo Lindqvist reviewed");

  tour.select("Books");
  // Counted in halves, so 9 means four and a half stars. It is sent while Books is open and must
  // be on the timeline at the return.
  bo_sends(tour, "PUT", work("Emma") + "/my-rating", R"({"half_stars":9})");
  tour.select("Timeline").wait_for("Bo Lindqvist rated").act("Bo Lindqvist rated", "Mute @bo_b");
  tour.wait_until_gone("Bo Lindqvist rated").wait_until_gone("Bo Lindqvist shared a quote");
  // Muting has taken his cards away, so the way to "Unmute" leads through the search to his
  // profile.
  tour.type("Search", "bo_b").wait_for("Bo Lindqvist, @bo_b").key("Down").key("Return").menu("More", "Unmute @bo_b");
  tour.press("Back").type("Search", "").press("Refresh").wait_for("Bo Lindqvist rated");

  tour.select("Explore").press("Join").wait_until_gone("Join").select("Timeline").press("Refresh").press("Clubs");
  tour.resize(1100, 1800).wait_for("Mira Okafor is choosing a book").picture("clubs");
});
