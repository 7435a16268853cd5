#pragma once
#include "core/model/social/reviews.h"
#include "local/routes.h"
#include "local/social/community.h"

// Likes, and what readers say beneath reviews. The viewer is who acts.
namespace local::social {

void like_post(const Community& community, const Post& post, bool is_liked);
model::Comment post_comment(const Community& community, const Post& review, const model::CreateComment& wish);
std::uint64_t count_comments(const Community& community, const Id& review);  // that the viewer is shown
std::optional<model::Comment> first_comment(const Community& community, const Id& review);
std::vector<model::Comment> own_comments(const Community& community);

void add_comments(Routes& routes);

}  // namespace local::social
