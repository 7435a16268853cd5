// A reader's rating of a work, and the shelf on which it stands.
#include <ranges>
#include <set>

#include "core/json/codec.h"
#include "core/model/social/content.h"
#include "core/model/social/forms.h"
#include "core/model/social/rating.h"
#include "local/social/asked.h"
#include "local/social/social.h"

namespace local::social {

// These fields make up the record of an announcement. put_status reads the note back from it to
// tell whether a new one differs.
JSON_RECORD(Announcement, F(status), F(note))

namespace {

using model::RatingView;
using model::ReadingStatus;

// Ratings are kept as whole half stars, so 7 means three and a half. Both ends are included, which
// gives nine possible values; rating_summary sizes its histogram from them.
constexpr std::uint8_t fewest_halves = 2, most_halves = 10;

// The viewer's one post of this kind about a work, or a new one.
Post own_post(const Community& community, Kind kind, const Id& work, std::optional<model::Audience> audience) {
  // A new post has number 0, and put_rating goes by that to tell it from a stored one. Its
  // audience is the default of the viewer's profile.
  Post post = community.post({kind, community.viewer, work})
                  .value_or(Post{0,
                                 Id::at(community.now_ms),
                                 kind,
                                 community.viewer,
                                 work,
                                 community.my_profile().default_audience,
                                 community.now(),
                                 {}});
  // An audience in the wish wins; without one a stored post keeps its own.
  post.audience = audience.value_or(post.audience);
  return post;
}

void bring_to_top(const Community& community, Post& post) {
  // Number 0 is what a post has before it is stored, so store is given this one as new while its
  // id stays.
  post.number = 0;
  post.at = community.now();
}

std::optional<std::string> checked_day(const Community& community, const std::optional<std::string>& day) {
  // If the local day here is 10 May, the bound is 11 May. An absent day stays absent and is not
  // checked.
  const core::Day latest = core::local_day(community.now_ms) + std::chrono::days(1);  // the reader may live to the east
  return day.transform([&](const std::string& text) { return passed(model::check_read_on(text, latest)); });
}

// Reads the viewer's own record back as it was stored. The two callers differ in the type of
// record and in the kind, which must belong together, as the text is decoded as that type.
template <class Record>
Record own_record(const Asked& asked, Kind kind) {
  const auto post = asked.post({kind, asked.viewer, asked.work(asked.request.id()).id()});
  if (!post)
    throw not_found(kind == Kind::rating ? "you have not rated this work" : "the work is on no shelf of yours");
  return record_of<Record>(post->record);
}

void remove_rating(Asked& asked) {
  // No rating is no error, so a repeated delete succeeds.
  if (const auto post = asked.post({Kind::rating, asked.viewer, asked.work(asked.request.id()).id()}))
    asked.remove(*post);
}

model::Page<RatingView> ratings_of_reader(Asked& asked) {
  return asked.page(asked.posts({Kind::rating, asked.reader(asked.handle(), Sight::all)}),
                    [](const Post& post) { return record_of<RatingView>(post.record); });
}

model::Page<ReadingStatus> shelf_of_reader(Asked& asked) {
  model::Shelf shelf{};
  // The name in the path is decoded as if it were a JSON value, so the names allowed are those of
  // the enum's codec.
  if (json::Error error; !json::from_value(asked.request.variable("shelf"), shelf, error))
    throw not_found("there is no such shelf");
  const auto status = [](const Post& post) { return record_of<ReadingStatus>(post.record); };
  std::vector<Post> posts = asked.posts({Kind::status, asked.reader(asked.handle(), Sight::all)});
  // The shelf is inside the record, not a field of the post, so each status is decoded to compare
  // it. Filtering comes before paging, to keep the pages full.
  std::erase_if(posts, [&](const Post& post) { return status(post).shelf != shelf; });
  return asked.page(posts, status);
}

}  // namespace

RatingView put_rating(const Community& community, const Id& work, const model::PutRating& wish) {
  Post post = own_post(community, Kind::rating, work, wish.audience);
  // A stored rating is the starting point, so id, created_at and an edition not sent again are
  // kept.
  RatingView rating =
      post.number ? record_of<RatingView>(post.record)
                  : RatingView{.id = post.id, .work = {work, community.work(work).title}, .created_at = post.at};
  // Checked before anything is removed: an invalid value throws and leaves the old rating as it
  // was.
  const std::uint8_t half_stars = passed(model::check_rating(wish.half_stars));
  if (post.number && half_stars != rating.half_stars) {  // a new post: the likes were for the old one
    // From 7 to 8 the old post goes, and the rating gets a new id and time; created_at inside the
    // record remains that of the first rating. From 7 to 7 the post keeps id and place, and just
    // the other fields are updated. The removal must come first, while post still has its old id.
    community.remove(post);
    rating.id = post.id = Id::at(community.now_ms);
    bring_to_top(community, post);
  }
  rating.half_stars = half_stars;
  rating.audience = post.audience;
  if (wish.edition_id) rating.edition_id = wish.edition_id;
  rating.updated_at = community.now();
  post.record = json::encode(rating);
  community.store(post);
  return rating;
}

ReadingStatus put_status(const Community& community, const Id& work, const model::PutReadingStatus& wish) {
  const sample::Work& row = community.work(work);
  // Has to be read before the new status is stored, or there would be nothing to compare with when
  // looking for news.
  const auto before = status_of(community, community.viewer, work);
  const auto note = passed(model::validate_progress_note(wish.note, wish.announce));
  const auto percent = wish.progress_percent;
  // Checked on the wide integer, before it is narrowed to eight bits below, where 300 would turn
  // into 44.
  if (percent && (*percent < 0 || *percent > 100)) throw invalid("progress must be 0 to 100 percent");
  if (wish.edition_id && *wish.edition_id != row.edition()) throw invalid("that is no edition of this work");
  Post post = own_post(community, Kind::status, work, wish.audience);
  // The status is built from the wish alone, not from the stored one. A percentage, a finishing
  // day or an edition that is not sent again is therefore gone.
  ReadingStatus status{{work, row.title},
                       wish.shelf,
                       percent.transform([](std::int64_t whole) { return static_cast<std::uint8_t>(whole); }),
                       checked_day(community, wish.finished_on),
                       checked_day(community, wish.started_on),
                       post.audience,
                       community.now()};
  // The starting day is the exception: one who began on 3 May and now sends just the finished
  // shelf keeps 3 May.
  if (before && !status.started_on) status.started_on = before->started_on;
  if (wish.edition_id) status.edition = {row.edition(), row.title};
  // Unlike a rating, a status moves up with every put, even if nothing in it has changed. It also
  // sets post.at, which the announcement below takes as its time.
  bring_to_top(community, post);
  post.record = json::encode(status);
  community.store(post);

  // What was told before is for those whom the status is for now.
  std::optional<std::string> last_note;
  // This runs even if nothing is announced now, so a narrower audience also reaches the earlier
  // announcements. The list is walked from its back, which leaves last_note with the note of its
  // first post, or empty if that has none.
  for (Post told : community.posts({Kind::announcement, community.viewer, work}) | std::views::reverse) {
    last_note = record_of<Announcement>(told.record).note;
    told.audience = post.audience;
    community.store(told);
  }
  // News is a first status, another shelf, another percentage or a note unlike the last one. Going
  // from 40 to 55 percent counts; sending 40 again without a note does not, nor does a changed
  // date by itself.
  const bool is_news =
      !before || before->shelf != status.shelf || before->progress_percent != percent || (note && note != last_note);
  if (wish.announce && is_news)
    community.store({0, Id::at(community.now_ms), Kind::announcement, community.viewer, work, post.audience, post.at,
                     json::encode(Announcement{status, note})});
  return status;
}

model::RatingSummary rating_summary(const Community& community, const std::vector<Id>& works) {
  // One bin for each value from 2 to 10, so nine, and they are there even when nobody has rated.
  model::RatingSummary summary{.histogram = std::vector<std::uint64_t>(most_halves - fewest_halves + 1),
                               .computed_at = community.now()};
  double sum = 0;
  for (const Id& work : works) {
    // With several works the ratings are added up together, and the id in the summary is that of
    // the last one.
    summary.work_id = work;
    for (const Post& post : community.counted_posts(Kind::rating, work)) {
      const std::uint8_t half_stars = record_of<RatingView>(post.record).half_stars;
      // A rating of 7 goes to index 5. A value outside the range makes at() throw instead of
      // writing beyond the bins.
      ++summary.histogram.at(half_stars - fewest_halves);
      ++summary.count;
      sum += half_stars;
    }
  }
  // Without ratings the mean is left as it was, which avoids a division by zero. Ratings of 7 and
  // 8 give 7.5, in half stars.
  if (summary.count > 0) summary.mean_half_stars = sum / static_cast<double>(summary.count);
  return summary;
}

std::uint32_t count_readers(const Community& community, const std::vector<Id>& works) {
  // The set counts a reader once who has both rated and shelved, or who appears under several of
  // the works.
  std::set<Id> readers;
  for (const Id& work : works)
    for (const Kind kind : {Kind::rating, Kind::status})
      for (const Post& post : community.counted_posts(kind, work)) readers.insert(post.reader);
  return static_cast<std::uint32_t>(readers.size());
}

std::optional<std::uint8_t> half_stars_of(const Community& community, const Id& reader, const Id& work) {
  // transform decodes just when there is a post, so a missing rating comes back as an empty
  // optional and is never mistaken for a low one.
  return community.post({Kind::rating, reader, work}).transform([](const Post& post) {
    return record_of<RatingView>(post.record).half_stars;
  });
}

std::optional<ReadingStatus> status_of(const Community& community, const Id& reader, const Id& work) {
  return community.post({Kind::status, reader, work}).transform([](const Post& post) {
    return record_of<ReadingStatus>(post.record);
  });
}

void add_ratings(Routes& routes) {
  add(routes, "GET /works/{id}/rating-summary",
      [](Asked& asked) { return rating_summary(asked, {asked.work(asked.request.id()).id()}); });
  add(routes, "GET /works/{id}/my-rating", [](Asked& asked) { return own_record<RatingView>(asked, Kind::rating); });
  add(routes, "PUT /works/{id}/my-rating",
      [](Asked& asked) { return put_rating(asked, asked.request.id(), asked.body<model::PutRating>()); });
  add(routes, "DELETE /works/{id}/my-rating", remove_rating);
  add(routes, "GET /works/{id}/my-status", [](Asked& asked) { return own_record<ReadingStatus>(asked, Kind::status); });
  add(routes, "PUT /works/{id}/my-status",
      [](Asked& asked) { return put_status(asked, asked.request.id(), asked.body<model::PutReadingStatus>()); });
  add(routes, "GET /users/{handle}/ratings", ratings_of_reader);
  add(routes, "GET /users/{handle}/shelves/{shelf}", shelf_of_reader);
}

}  // namespace local::social
