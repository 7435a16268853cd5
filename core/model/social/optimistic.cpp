/*
 * Decides what to show for a change before the service has answered, and how to name the change if
 * it fails. The guesses depend only on the arguments, so they can be made at once, without a
 * request.
 */
#include "core/model/social/optimistic.h"

#include "core/base/enumeration.h"

namespace model {

// Each phrase stands at the place of its enumerator: rate is the fourth, and so is "save your
// rating". A new action needs its phrase at the same place. The views point to static text and
// stay valid.
std::string_view phrase(OptimisticAction action) {
  static constexpr std::string_view phrases[] = {"like that",
                                                 "unlike that",
                                                 "follow",
                                                 "save your rating",
                                                 "change your shelf",
                                                 "post your review",
                                                 "post your comment",
                                                 "add it to the list",
                                                 "reorder the list",
                                                 "save the note",
                                                 "mute",
                                                 "unmute",
                                                 "block",
                                                 "unblock",
                                                 "change comments",
                                                 "save the setting",
                                                 "hide the suggestion",
                                                 "save your votes",
                                                 "save your answer"};
  return core::row_of(phrases, action);
}

OptimisticFailure optimistic_failure(OptimisticAction action, const core::CoreError& error) {
  // phrase gives a string_view, so this calls the overload that takes the wording, not itself.
  return optimistic_failure(phrase(action), error);
}

FollowStatus optimistic_follow(AccountVisibility visibility) {
  // Any visibility other than public gives pending, so nobody seems to be let in too early.
  return visibility == AccountVisibility::public_ ? FollowStatus::accepted : FollowStatus::pending;
}

bool profile_is_locked(const Profile& profile) {
  // A pending request leaves the profile locked; only an accepted one opens it.
  return profile.account_visibility == AccountVisibility::private_ && !profile.relationship.is_self &&
         profile.relationship.following != FollowStatus::accepted;
}

}  // namespace model
