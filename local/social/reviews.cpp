// What readers write about a work, and what they quote from it.
#include "core/model/social/quote.h"
#include "local/catalog.h"
#include "local/social/asked.h"
#include "local/social/comments.h"
#include "local/social/social.h"

namespace local::social {
namespace {

using core::ErrorCategory;
using model::Quote;
using model::Review;

constexpr std::size_t reviews_on_page = 10;
// Told to clients by quote_policy. The check of a location in post_quote is not given this number,
// whereas the check of the text is given longest_quote.
constexpr std::uint32_t longest_location = 120;

template <class Record>
Record as_seen(const Community& community, const Post& post) {
  // Author and likes are filled in on reading and not taken from the record: the author's name may
  // have changed since, and liked_by_me differs from one viewer to the next.
  auto record = record_of<Record>(post.record);
  record.author = community.summary(post.reader);
  std::tie(record.like_count, record.liked_by_me) = community.likes(post.id);
  return record;
}

template <class Record>
Post publish(const Community& community, Kind kind, const Record& record) {
  // Id, work, audience and time are copied out of the record, so that posts can be selected
  // without decoding it. Whoever changes one of them later must change it in both places, as
  // edit_review does with the audience.
  const Post post{
      0, record.id, kind, community.viewer, record.work.id, record.audience, record.created_at, json::encode(record)};
  community.store(post);
  return post;
}

Post seen_post(const Asked& asked, Kind kind) {
  // The kind is part of the search, so the id of a quote does not open as a review.
  if (auto post = asked.post({.kind = kind, .id = asked.request.id()})) return std::move(*post);
  throw not_found(kind == Kind::review ? "there is no such review" : "there is no such quote");
}

Post own_post(const Asked& asked, Kind kind) {
  Post post = seen_post(asked, kind);
  // A post that is not found has already ended in seen_post with 404; this answer is for one that
  // the viewer can find but has not written.
  if (post.reader != asked.viewer)
    throw refused(403, "not-yours", ErrorCategory::forbidden, "only its author may do that");
  return post;
}

void write(Review& review, std::string_view body) {
  // Body and spoiler spans come from the same check and belong together: spans of an earlier text
  // would mark the wrong places in a new one. Invalid text throws before either is touched.
  const model::ValidReviewBody valid = passed(model::validate_review_body(body));
  review.body = valid.body;
  review.spoiler_spans = valid.document.spoiler_spans;
}

Review edit_review(Asked& asked) {
  Post post = own_post(asked, Kind::review);
  auto review = record_of<Review>(post.record);
  const std::string tag = asked.request.visit.header("If-Match");
  // An edit must name the version it is based on. Without the header it is refused with 428, and
  // with a tag that does not fit the stored review with 412, so of two people's worth of open
  // windows the later one cannot silently overwrite the earlier.
  if (tag.empty()) throw refused(428, "precondition-required", ErrorCategory::conflict, "If-Match is missing");
  // The tag is computed from the review as stored, before author, likes and counts are added, so a
  // new like does not stand in the way of an edit.
  if (tag != model::etag(review))
    throw refused(412, "precondition-failed", ErrorCategory::conflict, "the review has a newer version");
  const auto wish = asked.body<model::UpdateReview>();
  if (wish.body) write(review, *wish.body);
  review.spoiler = wish.spoiler.value_or(review.spoiler);
  // The post and its record each hold the audience, and both must get the same value.
  review.audience = post.audience = wish.audience.value_or(review.audience);
  review.comments_enabled = wish.comments_enabled.value_or(review.comments_enabled);
  // Switching comments on or off does not mark the review as edited, but the version below goes up
  // for that as well.
  if (wish.body || wish.spoiler || wish.audience) review.edited_at = asked.now();
  ++review.version;
  post.record = json::encode(review);
  // Number and time of the post are untouched, so an edited review is stored with the place it
  // had.
  asked.store(post);
  return review_of(asked, post);
}

model::Page<Review> page_of(const Asked& asked, const std::vector<Post>& posts) {
  return asked.page(posts, [&](const Post& post) { return review_of(asked, post); }, reviews_on_page);
}

model::Page<Review> reviews_of_work(Asked& asked) {
  std::vector<Post> posts = asked.posts({.kind = Kind::review, .work = asked.work(asked.request.id()).id()});
  // Muted readers are left out of the reviews of a work. The list of one reader's reviews has no
  // such filter, so opening a muted reader's page still shows them.
  std::erase_if(posts, [&](const Post& post) { return asked.is(asked.viewer, Tie::mutes, post.reader); });
  return page_of(asked, posts);
}

model::Page<Quote> quotes_of_reader(Asked& asked) {
  return asked.page(asked.posts({Kind::quote, asked.reader(asked.handle(), Sight::all)}),
                    [&](const Post& post) { return quote_of(asked, post); });
}

json::Value quote_policy(Asked&) {
  // longest_quote is the same constant with which post_quote checks the text, so what clients are
  // told and what is accepted agree.
  return json::Value::Object{{"max_chars", longest_quote},
                             {"comment_max_chars", model::longest_post},
                             {"location_label_max_chars", longest_location}};
}

}  // namespace

Review review_of(const Community& community, const Post& post) {
  auto review = as_seen<Review>(community, post);
  // The stars come from the author's separate rating post, so a later change of the rating shows
  // in the review without editing it, and they are empty once the rating is removed.
  review.half_stars = half_stars_of(community, post.reader, post.work);
  review.comment_count = count_comments(community, post.id);
  return review;
}

Quote quote_of(const Community& community, const Post& post) { return as_seen<Quote>(community, post); }

Review post_review(const Community& community, const Id& work, const model::CreateReview& wish) {
  Review review{.id = Id::at(community.now_ms),
                .work = {work, community.work(work).title},
                .edition_id = wish.edition_id,
                .spoiler = wish.spoiler,
                .audience = wish.audience.value_or(community.my_profile().default_audience),
                .comments_enabled = wish.comments_enabled.value_or(true),
                .version = 1,
                .created_at = community.now()};
  // Throws on an invalid body, before anything has been stored.
  write(review, wish.body);
  // One review for each reader and work. This has to precede the rating below, or a refused review
  // would still have changed the stars.
  if (community.post({Kind::review, community.viewer, work}))
    throw refused(409, "already-reviewed", ErrorCategory::conflict, "you have already reviewed this work");
  if (wish.half_stars) {  // a rating that is there keeps its audience
    // Asked before put_rating, after which the answer would always be yes. A first rating takes
    // the audience of the review; for an existing one an empty audience is passed, and put_rating
    // then leaves it alone.
    const bool is_rated = half_stars_of(community, community.viewer, work).has_value();
    put_rating(community, work,
               {*wish.half_stars, is_rated ? std::nullopt : std::optional(review.audience), wish.edition_id});
  }
  // The rating is stored by now, so review_of finds it and the answer carries the new stars.
  return review_of(community, publish(community, Kind::review, review));
}

Quote post_quote(const Community& community, const Id& work, const model::CreateQuote& wish) {
  const sample::Work& row = community.work(work);
  // The checks of text and location run while the quote is being built, so a failure leaves
  // nothing stored. Unlike reviews, there is no test for an earlier one: a reader may quote a work
  // many times.
  Quote quote{.id = Id::at(community.now_ms),
              .work = {work, row.title},
              .authors = author_names(community.catalog, row),
              .edition_id = wish.edition_id,
              .text = passed(model::validate_quote_text(wish.text, longest_quote)),
              .location_label = passed(model::validate_quote_location(wish.location_label.value_or(""))),
              .spoiler = wish.spoiler,
              .audience = wish.audience.value_or(community.my_profile().default_audience),
              .comments_enabled = wish.comments_enabled.value_or(true),
              .created_at = community.now()};
  // Made from the checked location, so it has to wait until the quote is filled. The result is
  // stored with the quote and not worked out again on reading.
  quote.attribution = model::quote_attribution(row.title, quote.authors, quote.location_label);
  // When the check yields no comment, both fields stay unset. Otherwise text and spans are set
  // together, as in write.
  if (const auto comment = passed(model::validate_quote_comment(wish.comment.value_or("")))) {
    quote.comment = comment->body;
    quote.comment_spoiler_spans = comment->document.spoiler_spans;
  }
  return quote_of(community, publish(community, Kind::quote, quote));
}

void add_reviews(Routes& routes) {
  add(routes, "POST /works/{id}/reviews", [](Asked& asked) {
    asked.status = 201;
    return post_review(asked, asked.request.id(), asked.body<model::CreateReview>());
  });
  add(routes, "GET /reviews/{id}", [](Asked& asked) { return review_of(asked, seen_post(asked, Kind::review)); });
  add(routes, "PATCH /reviews/{id}", edit_review);
  // own_post finds the review and checks its author before anything is removed; the same holds for
  // quotes below.
  add(routes, "DELETE /reviews/{id}", [](Asked& asked) { asked.remove(own_post(asked, Kind::review)); });
  add(routes, "GET /works/{id}/reviews", reviews_of_work);
  add(routes, "GET /users/{handle}/reviews", [](Asked& asked) {
    return page_of(asked, asked.posts({Kind::review, asked.reader(asked.handle(), Sight::all)}));
  });

  add(routes, "GET /quote-policy", quote_policy);
  add(routes, "POST /works/{id}/quotes", [](Asked& asked) {
    asked.status = 201;
    return post_quote(asked, asked.request.id(), asked.body<model::CreateQuote>());
  });
  add(routes, "GET /quotes/{id}", [](Asked& asked) { return quote_of(asked, seen_post(asked, Kind::quote)); });
  add(routes, "DELETE /quotes/{id}", [](Asked& asked) { asked.remove(own_post(asked, Kind::quote)); });
  // A like needs seen_post and not own_post, since it is meant for quotes by others. PUT and
  // DELETE differ in the last argument alone.
  add(routes, "PUT /quotes/{id}/like", [](Asked& asked) { like_post(asked, seen_post(asked, Kind::quote), true); });
  add(routes, "DELETE /quotes/{id}/like", [](Asked& asked) { like_post(asked, seen_post(asked, Kind::quote), false); });
  add(routes, "GET /users/{handle}/quotes", quotes_of_reader);
}

}  // namespace local::social
