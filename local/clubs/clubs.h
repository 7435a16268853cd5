#pragma once
#include "core/model/timeline/feed.h"
#include "local/clubs/club.h"

// What the files of this folder give each other and the rest of the service. The viewer is who acts; who calls a
// function that takes a Club has checked their right.
namespace local::clubs {

Club create_club(const Community& community, const model::CreateClub& wish);
// The viewer's, the meetings there that they have planned or answered, and what they have posted in any.
json::Value own_clubs(const Community& community);
void forget_viewer(const Community& community);  // whose account ends

void add_members(Routes& routes);
void admit(Club& club, const Id& reader);  // refuses when it is full

void add_picks(Routes& routes);
model::ClubPick create_pick(Club& club, const model::CreateClubPick& wish);
void put_progress(Club& club, const Id& pick, const model::PutClubProgress& wish);
model::ClubPick pick_of(const Club& club, const Pick& pick);

void add_posts(Routes& routes);
model::ClubPost create_post(const Club& club, const Id& thread, const model::CreateClubPost& wish);
model::ClubThread thread_of(const Club& club, model::ClubThread thread);
struct Post {
  std::int64_t number = 0;
  Id by;
  model::ClubPost record;
};
Post stored_post(const Community& community, const Id& id);  // refuses as "not found"

void add_polls(Routes& routes);
Poll& open_poll(Club& club, const model::OpenClubPoll& wish);
Id nominate(Club& club, Poll& poll, const model::NominateWork& wish);
void put_votes(Club& club, Poll& poll, const model::PutClubVotes& wish);
model::ClubPoll poll_of(const Club& club, const Poll& poll);

void add_meetings(Routes& routes);
Meeting& create_meeting(Club& club, const model::CreateClubMeeting& wish);
model::ClubMeeting meeting_of(const Club& club, const Meeting& meeting);

void add_directory(Routes& routes);
std::vector<model::DiscoveredClub> clubs_to_join(const Community& community);  // those of friends first
std::vector<model::ClubSuggestion> suggestions(const Community& community);

std::vector<model::FeedItem> feed_items(const Community& community);  // of the viewer's clubs
Id posts_item(const Id& club, std::string_view at);                   // one item tells of the posts of a day

void add_sample_club(Community community);  // up to its time

}  // namespace local::clubs
