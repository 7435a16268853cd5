// An owner lets people in and sends one away.
#include "core/net/http.h"
#include "local/service.h"
#include "tests/tour/tour.h"

// As another reader's program would.
static void ask_to_join(tour::Tour& tour, const std::string& club, const std::string& handle, const std::string& name) {
  tour.service.accept_token(handle, handle + "@example.org");
  core::SystemClock clock;
  net::Network network(clock);
  const auto send = [&](const char* method, const std::string& path, const std::string& body) {
    net::Client(network)
        .send({method, tour.service.url() + path, {{"Authorization", "Bearer " + handle}}, body}, {})
        .all({});
  };
  send("PUT", "v1/social/me/profile", R"({"handle":")" + handle + R"(","display_name":")" + name + "\"}");
  send("POST", club.substr(1) + "/join", "");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1100, 900).expect_error("must be");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.press("Save").wait_until_gone("Your Reader Profile");
  tour.select("Book Clubs").press("New Club").type("Name", "Night Owls").press("Public").press("Create");
  tour.menu("Club actions", "Moderation Log").wait_for("Nothing yet").picture("empty-log").press("Done");

  tour.menu("Club actions", "Invite…")
      .type("@handle or name", "mira")
      .press("Mira Okafor")
      .wait_until_gone("Mira Okafor");
  tour.press("Share Invite Link").wait_for("Copy Link").picture("share").press("Copy Link");
  tour.type("@handle or name", "mira").wait_for("Mira Okafor").picture("invite").press("Done");

  std::string club;
  for (const auto& request : tour.service.requests())
    if (request.path.ends_with("/invites")) club = request.path.substr(0, request.path.rfind('/'));
  tour.menu("Club actions", "Members").wait_for("Ada (you)");
  ask_to_join(tour, club, "ben_b", "Ben");
  tour.press("Approve").context_menu("member-ben_b", "Make Moderator").wait_for("Ben, @ben_b, Moderator");
  ask_to_join(tour, club, "layla", "ليلى عبد الرحمن");
  tour.press("Approve").context_menu("member-layla", "Ban…").picture("ban").press("Ban").wait_for("Unban");
  ask_to_join(tour, club, "maximiliane", "Maximiliane Friederike von Hohenberg-Wittgenstein");
  tour.wait_for("Deny").resize(820, 700).picture("members").press("Unban").wait_until_gone("Unban");
  tour.press("Back").menu("Club actions", "Moderation Log").wait_for("Unbanned a member").picture("log");
});
