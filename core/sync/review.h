#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "core/model/library/lists.h"
#include "core/model/sync/ops.h"

// The daily review brings highlights back, each time after a longer while. Times are seconds since 1970; a day is one
// of UTC, named by its first second.
namespace core::sync {

// The state after the user's choice.
model::ReviewState schedule(const std::optional<model::ReviewState>& current, model::ReviewChoice choice,
                            std::uint64_t now);
// Takes a highlight out of the review, or back into it. Nothing when it is so already.
std::optional<model::ReviewState> set_included(const std::optional<model::ReviewState>& current, bool is_included,
                                               std::uint64_t now);

std::optional<std::uint64_t> reviewed_day(const model::ReviewState& review);  // the last one, if there was any
// When the review happened that wrote this value with this stamp. Nothing when it was no review.
std::optional<std::uint64_t> review_time(std::string_view hlc, const json::Value& review);

struct ReviewCandidate {
  std::optional<model::ReviewState> review;
  bool is_favourite = false;
};
struct ReviewChoices {
  std::vector<std::size_t> chosen;    // places in the list of candidates, in the order to show them
  std::uint32_t done = 0, total = 0;  // of the day, total with those done
};
ReviewChoices choose_for_review(const std::vector<ReviewCandidate>& candidates, std::uint64_t now,
                                std::uint32_t daily_size);

}  // namespace core::sync
