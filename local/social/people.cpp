// Profiles, and what readers do about each other: follow, mute, block, report.
#include "core/model/social/content.h"
#include "core/model/social/forms.h"
#include "local/live.h"
#include "local/sample/pictures.h"
#include "local/social/asked.h"
#include "local/social/notifications.h"
#include "local/social/social.h"

namespace local::social {
namespace {

using core::ErrorCategory;
using model::AccountVisibility;
using model::FollowStatus;

FollowStatus follow_status(const Community& community, const Id& other) {
  // An accepted follow is looked for first, so it wins should both ties be there.
  if (community.is(community.viewer, Tie::follows, other)) return FollowStatus::accepted;
  return community.is(community.viewer, Tie::asks_to_follow, other) ? FollowStatus::pending : FollowStatus::none;
}

// Serves to unfollow, to withdraw a request and to block, so it clears both ties without asking
// which of them is there.
void end_follow(const Community& community, const Id& follower, const Id& followed) {
  for (const Tie tie : {Tie::follows, Tie::asks_to_follow}) community.set(follower, tie, followed, false);
}

void answer_request(const Community& community, const Id& asker, bool approve) {
  // Taking the request away is also the test that there was one, as set tells whether it changed
  // anything. It must come first: otherwise anybody's handle could be approved into a follower
  // without having asked.
  if (!community.set(asker, Tie::asks_to_follow, community.viewer, false)) throw not_found("there is no such request");
  // When the answer is no, this sets the follow to false, and the asker is left with neither tie.
  community.set(asker, Tie::follows, community.viewer, approve);
}

// How much the viewer must see of the other is the caller's choice: ending a follow or a block
// asks for nothing, asking to follow needs the name. The viewer's own handle is refused, so no tie
// from a reader to themselves comes through here.
Id other_reader(const Asked& asked, Sight at_least) {
  Id other = asked.reader(asked.handle(), at_least);
  if (other == asked.viewer) throw invalid("that is you");
  return other;
}

model::MyProfile own_profile(Asked& asked) {
  if (auto mine = asked.profile(asked.viewer)) return std::move(*mine);
  throw not_found("you have no profile");
}

model::MyProfile save_profile(Asked& asked) { return put_profile(asked, asked.body<model::PutProfile>()); }

model::Profile profile_of_reader(Asked& asked) {
  const Id reader = asked.reader(asked.handle(), Sight::profile);
  const model::MyProfile theirs = asked.profile(reader).value();
  // The two numbers are followers, then followed. They count the ties as they are, while the lists
  // made by people leave out those whose name the viewer may not see, so a number can be higher
  // than the rows listed.
  return {theirs.handle,
          theirs.display_name,
          theirs.bio,
          theirs.account_visibility,
          asked.tied_to(reader, Tie::follows).size(),
          asked.tied_by(reader, Tie::follows).size(),
          relationship(asked, reader)};
}

model::Page<model::ProfileSummary> people(const Asked& asked, std::vector<Tied> rows) {
  // Rows are dropped before the page is cut, so that hidden readers leave no gaps in it.
  std::erase_if(rows, [&](const Tied& row) { return asked.sight(row.reader) < Sight::name; });
  return asked.page(rows, [&](const Tied& row) { return asked.summary(row.reader); });
}

// Also of one who has blocked the viewer first: the answer must not tell.
void set_blocked(Asked& asked, bool is_blocked) {
  const Id other = other_reader(asked, Sight::nothing);
  asked.set(asked.viewer, Tie::blocks, other, is_blocked);
  // Unblocking ends here: the follows that the block has ended do not come back by themselves.
  if (!is_blocked) return;
  // Both directions are ended, open requests included, so neither still follows the other after an
  // unblock.
  end_follow(asked, asked.viewer, other);
  end_follow(asked, other, asked.viewer);
  for (const Id& reader : {asked.viewer, other}) Live::store(asked.database, reader, "reset", "");  // of open timelines
  // Has to come after the tie is set, because inbox asks for the sight of each actor while it
  // counts.
  tell_unread(asked);  // what they have caused is not counted any more
}

model::Report report(Asked& asked) {
  auto wish = asked.body<model::CreateReport>();
  // The checked form of the note replaces the one sent, so that is what the record keeps.
  if (wish.note) wish.note = passed(model::validate_note(*wish.note));
  using enum model::ReportTargetType;
  const model::ReportTargetType type = wish.target_type;
  if (type == unknown || wish.target_id.empty()) throw invalid("say what you report");
  // For a profile the target is a handle. The reader found is not used; the call is there to throw
  // if the viewer cannot see that profile.
  if (type == profile) asked.reader(wish.target_id, Sight::profile);
  // For these kinds the target is the id of a post. Text that is no id and an id that finds no
  // post get the same answer.
  if (type == review || type == rating || type == quote || type == activity)
    if (const Id id = Id::parse(wish.target_id); !id || !asked.post({.id = id})) throw not_found("it is not there");
  const model::Report made{Id::at(asked.now_ms), model::ReportStatus::open, asked.now()};
  // The wish is stored whole as the record; the status goes into the answer but is no column of
  // its own.
  asked.database.run("INSERT INTO reports VALUES (?, ?, ?, ?)", made.id.text(), asked.viewer.text(), made.created_at,
                     json::encode(wish));
  asked.status = 201;
  return made;
}

// Asked for without credentials, like the pictures of a web page.
void avatar(Request& request) {
  // The lambda bounds the lock: statement and database are released when it returns, before the
  // portrait is made, so other requests need not wait for the drawing. The motif is copied into a
  // string because the row is gone by then.
  const std::string motif = [&] {
    auto database = request.state.database.lock();
    // The join gives no row for an unknown handle nor for a reader without a picture, so both are
    // answered alike.
    core::Statement row = database->query("SELECT motif FROM avatars JOIN profiles USING(reader) WHERE handle = ?",
                                          request.variable("handle"));
    if (!row.next()) throw not_found("there is no picture");
    return std::string(row.text(0));
  }();
  // 86400 seconds are one day, during which a browser may go on showing an earlier picture.
  request.visit.answer(200, sample::portrait(motif),
                       {{"Content-Type", "image/jpeg"}, {"Cache-Control", "max-age=86400"}});
}

}  // namespace

model::MyProfile put_profile(const Community& community, const model::PutProfile& wish) {
  // The bio is checked as empty text when none was sent, which is why it is taken over below only
  // if the wish has one.
  const auto clean = passed(model::clean_profile({wish.handle, wish.display_name, wish.bio.value_or("")}));
  // Keeping one's own handle is no conflict. The cleaned handle is compared, since that is the one
  // stored.
  if (const Id owner = community.owner_of(clean.handle); owner && owner != community.viewer)
    throw refused(409, "handle-taken", ErrorCategory::conflict, "that handle is taken");
  // A first profile starts as private, with public as the audience of its posts. Later saves start
  // from the stored profile, so a field left out of the wish keeps its value and created_at stays.
  model::MyProfile mine = community.profile(community.viewer)
                              .value_or(model::MyProfile{.account_visibility = AccountVisibility::private_,
                                                         .default_audience = model::Audience::public_,
                                                         .created_at = community.now()});
  mine.handle = clean.handle;
  mine.display_name = clean.display_name;
  if (wish.bio) mine.bio = clean.bio;
  mine.account_visibility = wish.account_visibility.value_or(mine.account_visibility);
  mine.default_audience = wish.default_audience.value_or(mine.default_audience);
  mine.discoverable = wish.discoverable.value_or(mine.discoverable);
  mine.updated_at = community.now();
  // The handle has a column besides its place in the record, so that a reader can be found by it
  // in SQL, as avatar does. Both must be written together.
  community.database.run("INSERT OR REPLACE INTO profiles VALUES (?, ?, ?)", community.viewer.text(), mine.handle,
                         json::encode(mine));
  // With a public account nobody has to ask, so requests still waiting are accepted. This runs
  // after the profile is stored, and on later saves finds nothing to do unless requests are open.
  if (mine.account_visibility == AccountVisibility::public_)
    for (const Tied& asker : community.tied_to(community.viewer, Tie::asks_to_follow))
      answer_request(community, asker.reader, true);
  return mine;
}

FollowStatus follow(const Community& community, const Id& other) {
  // Who already sees everything of the other follows at once and gets accepted; anyone else leaves
  // a request and gets pending.
  const bool is_open = community.sight(other) == Sight::all;
  // set reports whether the tie is new. Repeating the call changes nothing and sends no second
  // notification.
  if (community.set(community.viewer, is_open ? Tie::follows : Tie::asks_to_follow, other, true))
    notify(
        community, other,
        {.kind = is_open ? model::NotificationKind::follow : model::NotificationKind::follow_request,
         .text = community.my_profile().display_name + (is_open ? " started following you" : " asked to follow you")});
  return follow_status(community, other);
}

model::RelationshipView relationship(const Community& community, const Id& other) {
  return {other == community.viewer, follow_status(community, other),
          community.is(other, Tie::follows, community.viewer), community.is(community.viewer, Tie::mutes, other)};
}

void add_people(Routes& routes) {
  add(routes, "GET /me/profile", own_profile);
  // This is the route that makes the profile, so it cannot ask for one.
  add(routes, "PUT /me/profile", save_profile, Profile::not_needed);
  add(routes, "GET /users/{handle}", profile_of_reader);
  routes.add_for_anybody("GET /v1/social/users/{handle}/avatar", avatar);

  add(routes, "PUT /users/{handle}/follow",
      [](Asked& asked) { return model::FollowResult{follow(asked, other_reader(asked, Sight::name))}; });
  // Asks for no sight at all, so that a follow can be ended even when the other is no longer
  // visible to the viewer.
  add(routes, "DELETE /users/{handle}/follow",
      [](Asked& asked) { end_follow(asked, asked.viewer, other_reader(asked, Sight::nothing)); });
  add(routes, "GET /users/{handle}/followers", [](Asked& asked) {
    // The lists of followers and followed need full sight, more than the profile with its two
    // counts.
    return people(asked, asked.tied_to(asked.reader(asked.handle(), Sight::all), Tie::follows));
  });
  add(routes, "GET /users/{handle}/following", [](Asked& asked) {
    return people(asked, asked.tied_by(asked.reader(asked.handle(), Sight::all), Tie::follows));
  });
  add(routes, "GET /me/follow-requests",
      [](Asked& asked) { return people(asked, asked.tied_to(asked.viewer, Tie::asks_to_follow)); });
  add(routes, "POST /me/follow-requests/{handle}/approve",
      [](Asked& asked) { answer_request(asked, other_reader(asked, Sight::name), true); });
  add(routes, "DELETE /me/follow-requests/{handle}",
      [](Asked& asked) { answer_request(asked, other_reader(asked, Sight::name), false); });

  // PUT switches the tie on and DELETE off. The handlers copy is_on, as they are called long after
  // this loop has ended.
  for (const bool is_on : {true, false}) {
    const std::string method = is_on ? "PUT" : "DELETE";
    add(routes, method + " /me/mutes/{handle}",
        [=](Asked& asked) { asked.set(asked.viewer, Tie::mutes, other_reader(asked, Sight::profile), is_on); });
    add(routes, method + " /me/blocks/{handle}", [=](Asked& asked) { set_blocked(asked, is_on); });
  }
  add(routes, "POST /reports", report);
}

}  // namespace local::social
