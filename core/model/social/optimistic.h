#pragma once
#include <cstdint>
#include <string_view>

#include "core/model/social/people.h"
#include "core/model/undo.h"

// Changes that are shown before the service has agreed.
namespace model {

enum class OptimisticAction : std::uint8_t {
  like,
  unlike,
  follow,
  rate,
  shelve,
  post_review,
  post_comment,
  add_to_list,
  reorder_list,
  edit_list_note,
  mute,
  unmute,
  block,
  unblock,
  comments_setting,
  notification_settings,
  dismiss_suggestion,
  vote,
  rsvp
};
std::string_view phrase(OptimisticAction action);  // "save your rating"; what a wish is called
OptimisticFailure optimistic_failure(OptimisticAction action, const core::CoreError& error);

FollowStatus optimistic_follow(AccountVisibility visibility);  // right after the click
bool profile_is_locked(const Profile& profile);                // private, and not followed

}  // namespace model
