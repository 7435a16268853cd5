/*
 * Builds the requests for reviews and ratings; nothing here sends them. A review that exists is
 * reached by its own id. New reviews, a work's list of reviews and the reader's rating lie below
 * the work instead, through work_address, which the shelves use too.
 */
#include "core/api_client/reviews.h"

#include "core/api_client/addresses.h"

namespace api_client {
namespace {

std::string review_address(const core::Id& review) { return "/v1/social/reviews/" + review.text(); }
std::string rating_address(const core::Id& work) { return work_address(work, "/my-rating"); }

}  // namespace

std::string work_address(const core::Id& work, std::string_view suffix) {
  return "/v1/social/works/" + work.text() + std::string(suffix);
}

RequestFor<model::Review> review(const core::Id& review) { return {{.address = review_address(review)}}; }

// The caller chooses `key` and should pass the same one when it repeats a post, so that the
// service can tell a repeat from a second review.
RequestFor<model::Review> post_review(const core::Id& work, const model::CreateReview& review, std::string key) {
  return {{.method = "POST",
           .address = work_address(work, "/reviews"),
           .body = json_body(review),
           .idempotency_key = std::move(key)}};
}

Request delete_review(const core::Id& review) { return {.method = "DELETE", .address = review_address(review)}; }

// The etag goes out as a condition (If-Match), so an edit made from an outdated copy can't
// overwrite a newer one.
RequestFor<model::Review> edit_review(const core::Id& review, std::string etag, const model::UpdateReview& update) {
  return {
      {.method = "PATCH", .address = review_address(review), .body = json_body(update), .if_match = std::move(etag)}};
}

RequestFor<model::Page<model::Review>> work_reviews(const core::Id& work, const std::optional<std::string>& cursor,
                                                    std::optional<std::uint32_t> limit) {
  return {{.address = page_address(work_address(work, "/reviews"), cursor, limit)}};
}

RequestFor<model::RatingView> my_rating(const core::Id& work) { return {{.address = rating_address(work)}}; }

RequestFor<model::RatingView> set_my_rating(const core::Id& work, const model::PutRating& rating) {
  return {{.method = "PUT", .address = rating_address(work), .body = json_body(rating)}};
}

Request delete_my_rating(const core::Id& work) { return {.method = "DELETE", .address = rating_address(work)}; }

}  // namespace api_client
