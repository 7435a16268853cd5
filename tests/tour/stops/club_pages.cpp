// A reader finds the sample club, joins it and reads along; then starts one of her own.
#include <thread>

#include "app/shell/start.h"
#include "core/model/clubs/club.h"
#include "local/service.h"
#include "tests/tour/tour.h"

// As the desktop does it: a second start hands the link to the program that runs.
static void open_invitation(tour::Tour& tour, const std::string& code) {
  const std::jthread second(
      [&] { shell::OneProgram(tour.folder / "data").hand_over({"quarrendel://clubs/join/" + code}); });
  tour.wait_for("Close");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1400, 1000);
  tour.select("Timeline").press("Create Profile").expect_error("must be").type("Handle", "ada_reads");
  tour.type("Display name", "Ada").press("Save").wait_until_gone("Your Reader Profile");
  tour.select("Books").act("The Sign of the Four", "Open Book").wait_for("Clubs Reading This");
  tour.select("Explore").wait_for("The Lamplighters").picture("explore");

  tour.select("Book Clubs").wait_for("Not in a club yet").wait_for("Popular Clubs").picture("discover");
  tour.type("Search", "doyle").wait_until_gone("Not in a club yet").wait_for("Join").picture("search");
  tour.type("Search", "").wait_for("Not in a club yet").press("The Lamplighters").wait_for("Members only");
  tour.picture("outside").press("Join Club").wait_for("Hidden thread").press("Maybe, 1").wait_for("Maybe, 2");
  tour.select("The Lamplighters").wait_for("Hidden thread").picture("page");
  tour.press("Show Anyway").wait_for("Chapters 1–3, 4 posts").picture("threads");
  tour.menu("Club actions", "Share Club").wait_for("Copy Link").picture("share").key("Escape");
  tour.resize(820, 700).press("Maybe, 2").picture("narrow");
  tour.menu("Club actions", "Leave Club").wait_for("Not in a club yet").press("Undo").wait_for("Your Clubs");

  tour.press("New Club").type("Name", "نادي القراءة الليلي — The Night Owls of the Upper Reading Room");
  tour.type("Emoji (optional)", "🦉").type("About", "One long book a season.").press("Public").picture("form");
  tour.press("Create").wait_for("Set Next Book").picture("new");
  tour.menu("Club actions", "Delete Club").wait_for("Club deleted").press("Undo").wait_for("نادي").picture("list");

  const std::string code(32, 'a');
  open_invitation(tour, code);
  tour.wait_for("This link doesn't work").picture("expired").press("Close");
  const model::Club club{.id = core::Id::random(),
                         .name = "Sunday Sagas",
                         .description = "Icelanders, *slowly*, with cake.",
                         .member_cap = 12,
                         .member_count = 5,
                         .owner = {"ben", "Ben"}};
  tour.service.answer_next("GET", "/v1/social/club-links/" + code,
                           [club](auto& visit) { visit.answer(200, json::encode(club)); });
  open_invitation(tour, code);
  tour.wait_for("Join Sunday Sagas").picture("invitation");
});
