/*
 * Words the short labels about follows and ratings, in part by picking a fixed phrase. The line on
 * mutual followers is built from names and a count, and the star label rounds means.
 */
#include "core/model/social/texts.h"

#include <cmath>
#include <vector>

#include "core/base/words.h"
#include "core/model/social/rating.h"

namespace model {

std::string_view follow_button_title(FollowStatus following, bool followed_by) {
  if (following == FollowStatus::none) return followed_by ? "Follow Back" : "Follow";
  return following == FollowStatus::pending ? "Requested" : "Following";
}

// Names come first, at most two and none empty, and the rest of the total is a count: Ann, Bo and
// a total of 5 leave 3 others.
std::optional<std::string> followed_by_text(const MutualFollowers& mutuals) {
  std::vector<std::string> names;
  for (const ProfileSummary& person : mutuals.sample)
    if (!person.display_name.empty() && names.size() < 2) names.push_back(person.display_name);
  if (names.empty() || mutuals.total == 0) return {};
  if (mutuals.total > names.size()) names.push_back(core::counted(mutuals.total - names.size(), "other"));
  return "Followed by " + core::listed(names);
}

std::string stars_label(std::optional<double> half_stars) {
  if (!half_stars) return "No rating";
  // Whole numbers go to rating_label. A mean is rounded to a tenth of a star, so 7.4 half stars
  // give 37 / 10 = 3.7.
  if (*half_stars == std::round(*half_stars)) return rating_label(static_cast<std::uint8_t>(*half_stars));
  const double stars = std::round(*half_stars * 5) / 10;
  return core::number_text(stars) + (stars == 1 ? " star" : " stars");
}

std::string_view rating_prompt_title(bool has_rating) { return has_rating ? "Your rating" : "Add your rating"; }

std::span<const Shelf> shelf_options() {
  // Static, so that the span stays valid after the return.
  static constexpr Shelf shelves[] = {Shelf::want_to_read, Shelf::reading, Shelf::read, Shelf::abandoned};
  return shelves;
}

}  // namespace model
