#pragma once
#include "core/features/asking.h"
#include "core/model/social/reviews.h"

// What is said beneath a review. What each does is told at CommunityClient.
namespace features {

model::Page<model::Comment> review_comments(const Asking& service, const core::Id& review,
                                            const std::optional<std::string>& cursor);
model::Comment post_comment(const Asking& service, const core::Id& review, const std::string& body,
                            const std::optional<core::Id>& parent, const std::optional<std::string>& key);
void delete_comment(const Asking& service, const core::Id& comment);
void set_liked(const Asking& service, const core::Id& review, bool liked);
model::Review set_comments_enabled(const Asking& service, const core::Id& review, bool enabled);

}  // namespace features
