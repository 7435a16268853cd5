/*
 * Declares requests for reviews and for the reader's own rating of a work. A review has an id of
 * its own, while the rating is found through the work. Whoever edits a review needs the etag of
 * the version they started from.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/client.h"
#include "core/model/social/reviews.h"

namespace api_client {

// `suffix` starts with a slash and is appended unchanged.
std::string work_address(const core::Id& work, std::string_view suffix);

RequestFor<model::Review> review(const core::Id& review);
RequestFor<model::Review> post_review(const core::Id& work, const model::CreateReview& review, std::string key);
Request delete_review(const core::Id& review);
// Changes only the version that `etag` names.
RequestFor<model::Review> edit_review(const core::Id& review, std::string etag, const model::UpdateReview& update);
RequestFor<model::Page<model::Review>> work_reviews(const core::Id& work, const std::optional<std::string>& cursor,
                                                    std::optional<std::uint32_t> limit);

RequestFor<model::RatingView> my_rating(const core::Id& work);  // refused as not found when there is none
RequestFor<model::RatingView> set_my_rating(const core::Id& work, const model::PutRating& rating);
Request delete_my_rating(const core::Id& work);

}  // namespace api_client
