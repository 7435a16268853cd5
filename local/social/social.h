#pragma once
#include "core/model/social/reviews.h"
#include "local/routes.h"
#include "local/social/community.h"

// What the files of this folder give each other and the rest of the service. The viewer is who acts.
namespace local::social {

void add_people(Routes& routes);
model::MyProfile put_profile(const Community& community, const model::PutProfile& wish);
model::FollowStatus follow(const Community& community, const Id& other);
model::RelationshipView relationship(const Community& community, const Id& other);

void add_search(Routes& routes);
std::vector<model::SuggestedPerson> suggested_people(const Community& community);  // the strongest reason first

void add_ratings(Routes& routes);
model::RatingView put_rating(const Community& community, const Id& work, const model::PutRating& wish);
model::ReadingStatus put_status(const Community& community, const Id& work, const model::PutReadingStatus& wish);
model::RatingSummary rating_summary(const Community& community, const std::vector<Id>& works);  // of all together
std::optional<std::uint8_t> half_stars_of(const Community& community, const Id& reader, const Id& work);
std::optional<model::ReadingStatus> status_of(const Community& community, const Id& reader, const Id& work);
std::uint32_t count_readers(const Community& community, const std::vector<Id>& works);
struct Announcement {
  model::ReadingStatus status;
  std::optional<std::string> note;
};
JSON_DECLARE(Announcement);

void add_reviews(Routes& routes);
inline constexpr std::uint32_t longest_quote = 600;
model::Review post_review(const Community& community, const Id& work, const model::CreateReview& wish);
model::Quote post_quote(const Community& community, const Id& work, const model::CreateQuote& wish);
model::Review review_of(const Community& community, const Post& post);
model::Quote quote_of(const Community& community, const Post& post);

void add_shelves(Routes& routes);
std::map<Id, Id> library_books(const Community& community);  // the viewer's, by their works
json::Value own_shelves(const Community& community);         // that the viewer has made, with their works

void add_account_data(Routes& routes);
void carry_out_deletions(const Community& community);  // of all readers whose grace period has ended

bool is_imported(const Community& community, const Post& post);  // such a post is in nobody's feed

void add_sample_readers(State& state);       // once for a state
void add_sample_weeks(Community community);  // up to its time

}  // namespace local::social
