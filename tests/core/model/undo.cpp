/*
 * Checks the sentence and the retry flag that undo_failure gives for a failed change, with one
 * table row for each error and a tag removal as the change.
 */
#include "core/model/undo.h"

#include <gtest/gtest.h>

using core::CoreError;
using core::ErrorCategory;

// A known cause goes before the category: not_accepted turns a conflict into a general failure
// without a retry, and disk_full has its own text. A plain conflict keeps its message, a trailing
// colon becoming a full stop, and invalid input gives its messages joined by a space, without the
// field names. A cancelled change reads as offline but offers no retry.
TEST(Undo, SaysWhyAChangeWasNotMade) {
  const struct {
    CoreError error;
    std::string reason;
    bool retryable = false;
  } cases[] = {
      {{ErrorCategory::unauthenticated, "token"}, "Sign in again to continue."},
      {{ErrorCategory::forbidden, "no"}, "You can't do that here."},
      {{ErrorCategory::not_found, "404"}, "It's no longer there."},
      {{ErrorCategory::rate_limited, "429"}, "Too many changes at once. Try again in a moment.", true},
      {{ErrorCategory::internal, "500"}, "Something went wrong on our side. It's back as it was.", true},
      {{ErrorCategory::internal, "sqlite: database or disk is full", {}, core::Cause::disk_full},
       "This computer's disk is full. It's back as it was.",
       true},
      {{ErrorCategory::unavailable, "timeout"}, "You seem to be offline. It's back as it was.", true},
      {{ErrorCategory::conflict, "Somebody was faster."}, "Somebody was faster."},
      {{ErrorCategory::conflict, "Too Many Clubs: "}, "Too Many Clubs."},
      {{ErrorCategory::conflict, "unexpected HTTP 409", {}, core::Cause::not_accepted},
       "Something went wrong on our side. It's back as it was."},
      {CoreError::invalid({{"quote", "the quote is empty"}, {"body", "the text is empty"}}),
       "the quote is empty the text is empty"},
      {CoreError::cancelled(), "You seem to be offline. It's back as it was."},
      {CoreError::profile_required(), CoreError::profile_required().message},
  };
  for (const auto& [error, reason, retryable] : cases) {
    EXPECT_EQ(model::undo_failure(model::TagRemoved(), error),
              (model::OptimisticFailure{"Couldn't remove the tag. " + reason, retryable}));
  }
}
