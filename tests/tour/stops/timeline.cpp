/*
 * Shows the timeline without a profile, failed, loading, empty and with posts, then shared
 * progress, the search and the explore page. A handler that puts itself back answers for the
 * service's feed, so the tour decides when loading fails, lasts and ends. The order counts: the
 * trouble is set up before the profile is made, and it ends only after the loading has been
 * pictured.
 */
#include <atomic>
#include <future>

#include "core/base/ids.h"
#include "local/service.h"
#include "tests/tour/tour.h"

namespace {

// Shared by the tour, which writes it, and the feed's answers, which read it and wait on it. The
// pointer copied into the handler keeps it alive while an answer may still need it.
struct Trouble {
  std::atomic<bool> fails{true};
  std::promise<void> end;
};

// The feed fails however often it is asked, since the window tries again by itself after a sync. When it fails no more,
// one answer is held until the trouble ends.
void disturb(local::LocalService& service, const std::shared_ptr<Trouble>& trouble) {
  service.answer_next("GET", "/v1/social/feed/all", [&service, trouble](auto& visit) {
    if (trouble->fails) {
      // Put back before the answer goes out, so that a request which follows at once meets the
      // handler too.
      disturb(service, trouble);
      visit.answer(400, "{}");
    } else {
      // A promise gives out its future only once, which is enough, since this branch does not put
      // the handler back. The limit lets the answer go even if the tour ends before it sets the
      // value.
      trouble->end.get_future().wait_for(std::chrono::minutes(1));
      visit.answer(200, R"({"items":[]})");
    }
  });
}

}  // namespace

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1200, 1000).expect_error("must be");
  tour.select("Timeline").wait_for("Set up your reader profile").picture("no-profile");

  const auto trouble = std::make_shared<Trouble>();
  disturb(tour.service, trouble);
  tour.expect_error("Couldn't load your Timeline");
  tour.press("Create Profile").type("Handle", "ada_king").type("Display name", "Ada King").press("Save");
  tour.press("Try Again").wait_for("Couldn't load your Timeline").picture("failed");
  // Comes before the refresh, whose request meets the handler that the last failure put back. With
  // fails still true it would get a 400 at once, and no loading would stay to be pictured.
  trouble->fails = false;
  tour.press("Refresh").wait_for("Loading your Timeline").picture("loading");
  trouble->end.set_value();

  tour.wait_for("Welcome to Quarrendel").picture("discovery");
  tour.resize(820, 1000).picture("discovery-narrow").resize(1200, 1000);
  tour.press("Want to Read ").wait_for("Added ");  // its post waits until the other books are out of sight
  tour.select("Books").select("Timeline").wait_for("You're all caught up").picture("one-post");
  tour.type("Search", "mira").press("Follow Mira Okafor");
  tour.type("Search", "tomas_v").press("Follow Tom").wait_for("Following, Tom");
  tour.type("Search", "").wait_for("Everything").picture("posts");

  // The keys walk on through the cards, wide and narrow.
  for (const int width : {1200, 820}) {
    // A drag from a point to itself is a click, in the wide window at x 1080 and y 140.
    tour.resize(width, 1000).select("Books").select("Timeline").wait_for("Everything").drag(0.9, 0.14, 0.9, 0.14);
    for (int screen = 1; screen <= 3; ++screen)
      tour.key("J").key("J").key("J").picture("cards-" + std::to_string(width) + '-' + std::to_string(screen));
  }
  tour.resize(1200, 1000)
      .service.emit(
          "ada@example.org", "timeline.new",
          R"({"item_id":")" + core::Id::random().text() + R"(","actor_handle":"mira_reads","at":"","kind":"rated"})");
  tour.wait_for("1 new post").picture("pill").press("1 new post").wait_until_gone("1 new post");
  tour.press("Quotes").picture("quotes").press("Clubs").picture("clubs").press("Everything");

  tour.select("Books").act("A Study in Scarlet", "Open Book").menu("Reading status", "Currently Reading");
  tour.select("Timeline").wait_for("Pick up where you left off").picture("pick-up");
  tour.press("Update progress").press("50 percent").press("Share with my followers");
  tour.type("Note for your followers",
            "فجأة نحن في يوتا (الفصل 8)، ولا أثر لهولمز ولا لواطسون. هل هذا هو الكتاب نفسه الذي بدأته أمس؟")
      .picture("progress")
      .press("Save and Share");
  tour.wait_until_gone("Update Progress").wait_for("You are making progress").picture("shared");

  tour.select("Books").type("Search", "scarlet").wait_for("Search All Books for").picture("search-offer");
  tour.select("Explore").wait_for("Find any book").picture("explore");
  tour.type("explore-search", "doyle").wait_for("A Study in Scarlet").key("Down").picture("explore-books");
  tour.type("explore-search", "@mira").wait_for("Mira Okafor").picture("explore-readers");
  tour.select("Books").type("Search", "marner").press("Search All Books").press("Silas Marner");
  tour.wait_for("People you follow").resize(1200, 1300).picture("friends");
});
