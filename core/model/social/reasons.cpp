/*
 * Words the reason why a book is suggested, and tells whether a text has the form of a
 * suggestion's id. The wording is chosen by the type of the reason, through one visitor.
 */
#include "core/model/social/reasons.h"

#include "core/base/text.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

constexpr std::size_t longest_id = 200;

// std::visit needs an overload for each alternative, so a new kind of reason has to be given its
// sentence here.
struct Explanation {
  using Text = std::string;
  Text operator()(const PopularInGenre& why) const { return "Popular with " + why.genre + " readers"; }
  Text operator()(const Popular&) const { return "Popular with Quarrendel readers"; }
  Text operator()(const InGenre& why) const { return "Because you like " + why.genre; }
  Text operator()(const FromCatalog& why) const {
    return why.genre ? "A " + *why.genre + " pick to start with" : "A good place to start";
  }
  Text operator()(const NextInSeries& why) const {
    // A blank label counts as a missing one, so no separator is left without text before it.
    const Text label(core::trim(why.label.value_or("")));
    return label.empty() ? "Next in " + why.series : label + " · " + why.series;
  }
  Text operator()(const Trending& why) const {
    return why.readers ? std::to_string(*why.readers) + " readers this week" : "Trending on Quarrendel";
  }
  Text operator()(const BecauseYouLiked& why) const { return "Because you liked " + why.title; }
  Text operator()(const MoreByAuthor& why) const { return "More by " + why.author; }
  Text operator()(const FollowedReaders&) const { return "Readers you follow loved it"; }
  Text operator()(const PickedForYou&) const { return "Picked for you from your reading"; }
  Text operator()(const UnknownReason&) const { return "Trending on Quarrendel"; }
};

}  // namespace

std::string explain(const BookReason& reason) { return std::visit(Explanation(), reason); }

bool is_suggestion_id(std::string_view id) {
  if (core::length(id) > longest_id || has_control(id, "")) return false;
  // next_character moves the position on itself, so the loop has no step of its own.
  for (std::size_t at = 0; at < id.size();)
    if (core::is_white_space(core::next_character(id, at))) return false;
  // Keeps the colon. Without one, npos + 1 wraps to zero, the kind is empty and the id is refused.
  // "club:7" passes, while "club:" has nothing after its kind and fails.
  const std::string_view kind = id.substr(0, id.find(':') + 1);
  return id.size() > kind.size() && (kind == "club:" || kind == "books:" || kind == "circle:");
}

}  // namespace model
