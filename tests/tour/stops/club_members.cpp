// An owner lets people in and sends one away; then she is a guest in the clubs of another.
#include <thread>

#include "app/shell/start.h"
#include "core/json/codec.h"
#include "core/model/web_site.h"
#include "core/net/http.h"
#include "local/routes.h"
#include "local/service.h"
#include "tests/tour/tour.h"

// As another reader's program would.
static std::string send(tour::Tour& tour, const std::string& handle, const char* method, const std::string& path,
                        const std::string& body = "") {
  // Builds a clock, a network and a client for this one request and waits for the whole reply. The
  // path's leading slash is cut off before it is joined to url(), so "/v1/social/clubs" is sent as
  // "v1/social/clubs" behind it; a path without a slash would lose a letter.
  core::SystemClock clock;
  net::Network network(clock);
  return net::Client(network)
      .send({method, tour.service.url() + path.substr(1), {{"Authorization", "Bearer " + handle}}, body}, {})
      .all({});
}

// The handle doubles as the bearer token, so the service must accept it before send can speak for
// this reader. The profile is put before the request to join. Handle and name go into the JSON as
// they are, so neither may hold a quote or a backslash.
static void ask_to_join(tour::Tour& tour, const std::string& club, const std::string& handle, const std::string& name) {
  tour.service.accept_token(handle, handle + "@example.org");
  send(tour, handle, "PUT", "/v1/social/me/profile",
       R"({"handle":")" + handle + R"(","account_visibility":"public","display_name":")" + name + "\"}");
  send(tour, handle, "POST", club + "/join");
}

// The path of what Ben has made.
static std::string ben_makes(tour::Tour& tour, const std::string& path, const std::string& body) {
  // Relies on an earlier ask_to_join for ben_b, which made his token valid. The reply must be JSON
  // with a text under "path", since the value is dereferenced without a check.
  return *local::body_of<json::Value>(send(tour, "ben_b", "POST", path, body))["path"].text();
}

// As the desktop does it: a second start hands the link to the program that runs.
static void open_link(tour::Tour& tour, const std::string& link) {
  // The hand-over runs on its own thread while this one keeps driving the tour. The jthread joins
  // at the end of the function, so the captured references outlive it and the link has been passed
  // on by the time this returns.
  const std::jthread second([&] { shell::OneProgram(tour.folder / "data").hand_over({link}); });
  tour.wait_for("Close");
}

const tour::Stops stops([](tour::Tour& tour) {
  tour.create_account().add_sample_books().resize(1100, 900).expect_error("must be");
  tour.select("Timeline").press("Create Profile").type("Handle", "ada_reads").type("Display name", "Ada");
  tour.press("Save").wait_until_gone("Your Reader Profile");
  tour.select("Book Clubs").press("New Club").type("Name", "Night Owls").press("Public").press("Create");
  tour.menu("Club actions", "Moderation Log").wait_for("Nothing yet").picture("empty-log").press("Done");

  // Inviting Mira also leaves a request to the club's /invites path, from which the club's own
  // path is taken further down.
  tour.menu("Club actions", "Invite…")
      .type("@handle or name", "mira")
      .press("Mira Okafor")
      .wait_until_gone("Mira Okafor");
  tour.press("Share Invite Link").wait_for("Copy Link").picture("share").press("Copy Link");
  tour.type("@handle or name", "mira").wait_for("Mira Okafor").picture("invite").press("Done");

  // The club's path is read from the requests the service recorded: "/v1/social/clubs/x/invites"
  // is cut at its last slash to "/v1/social/clubs/x". A later match replaces an earlier one, and
  // without an invitation the path would stay empty.
  std::string club;
  for (const auto& request : tour.service.requests())
    if (request.path.ends_with("/invites")) club = request.path.substr(0, request.path.rfind('/'));
  tour.menu("Club actions", "Members").wait_for("Ada (you)");
  ask_to_join(tour, club, "ben_b", "Ben");
  tour.press("Approve").context_menu("member-ben_b", "Make Moderator").wait_for("Ben, @ben_b, Moderator");
  // A name written from right to left, followed below by a very long one that is pictured in a
  // narrower window.
  ask_to_join(tour, club, "layla", "ليلى عبد الرحمن");
  tour.press("Approve").context_menu("member-layla", "Ban…").picture("ban").press("Ban").wait_for("Unban");
  ask_to_join(tour, club, "maximiliane", "Maximiliane Friederike von Hohenberg-Wittgenstein");
  tour.wait_for("Deny").resize(820, 700).picture("members").press("Unban").wait_until_gone("Unban");
  tour.press("Back").menu("Club actions", "Moderation Log").wait_for("Unbanned a member").picture("log");
  tour.press("Done").resize(1100, 900);

  // A code of 32 equal letters that no club gave out, for the page of a link that doesn't work.
  open_link(tour, "quarrendel://clubs/join/" + std::string(32, 'a'));
  tour.wait_for("This link doesn't work").picture("expired").press("Close");
  // ben_makes returns a path without "/v1/social", so it is put in front before further requests
  // are sent to the club. The path of an invite link goes to web_page as it came.
  const std::string sagas = "/v1/social" + ben_makes(tour, "/v1/social/clubs", R"({"name":"Sunday Sagas",
      "description":"Icelanders, *slowly*, with cake.","visibility":"private"})");
  // The club is private, so a search doesn't find it, and she gets in by the link instead.
  tour.type("Search", "sagas").wait_for("No Results").type("Search", "");
  open_link(tour, model::web_page(ben_makes(tour, sagas + "/invite-links", "{}")));
  tour.wait_for("Join Sunday Sagas").picture("invitation").press("Join Sunday Sagas").wait_for("Done");
  tour.picture("joined").press("Done").wait_for("No book yet. The organisers");

  const std::string poets =
      "/v1/social" + ben_makes(tour, "/v1/social/clubs", R"({"name":"Poets","emoji":"🌙","visibility":"public"})");
  // Ben invites her by request, outside her program; she then leaves Book Clubs and returns before
  // the invitation is awaited.
  send(tour, "ben_b", "POST", poets + "/invites", R"({"handle":"ada_reads"})");
  tour.select("Books").select("Book Clubs").wait_for("Accept").picture("invited");
  tour.select("Notifications").press("Ben invited").press("Accept Invitation").wait_for("No book yet. The organisers");

  // She is made a moderator while no page of the club is open.
  tour.select("Books");
  // She has to have accepted the invitation by now, as this changes the role of an existing
  // member. Cyrus asks to join only after it, so his request meets her as a moderator and she can
  // approve it from the notification.
  send(tour, "ben_b", "PATCH", poets + "/members/ada_reads", R"({"role":"moderator"})");
  ask_to_join(tour, poets, "cyrus", "Cyrus");
  tour.select("Notifications").wait_for("Cyrus").picture("notifications").press("Cyrus");
  tour.press("Approve").wait_for("member-cyrus");
});
