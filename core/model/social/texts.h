#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/model/social/people.h"
#include "core/model/social/rating.h"

// What screens say about people and ratings. See also rating.h, and audience_label in refs.h.
namespace model {

std::string_view follow_button_title(FollowStatus following, bool followed_by);  // "Follow Back"
std::optional<std::string> followed_by_text(const MutualFollowers& mutuals);     // "Followed by Ann and 2 others"

std::string stars_label(std::optional<double> half_stars);  // "3½ stars", "No rating"; of a mean "3.7 stars"
std::string_view rating_prompt_title(bool has_rating);
std::span<const Shelf> shelf_options();  // in the order of menus

}  // namespace model
