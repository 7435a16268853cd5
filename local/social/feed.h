#pragma once
#include <optional>

#include "local/routes.h"
#include "local/social/community.h"

// The timeline: what others are told of a post, and what they are offered beside the posts.
namespace local::social {

// On the live stream of all who have the post in their feed.
void tell_change(const Community& community, const std::optional<Post>& before, const std::optional<Post>& after);
void tell_counts(const Community& community, const Post& post);  // after a like or a comment has come or gone

void add_feed(Routes& routes);
void add_discovery(Routes& routes);

}  // namespace local::social
