/*
 * Plans when a highlight comes up again and picks those for today. schedule writes a due day and
 * an interval that belong together: due minus interval is the day of the review, and reviewed_day,
 * review_time and the count of those done today all rest on that. A change to one of the two must
 * therefore change the other.
 */
#include "core/sync/review.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "core/base/time.h"

namespace core::sync {
namespace {

using model::ReviewState;

constexpr std::uint64_t day = 86'400;
constexpr double first_ease = 2.5, least_ease = 1.3, most_ease = 3.0;
constexpr double longest = 365;  // days between two reviews

std::uint64_t day_of(std::uint64_t seconds) { return seconds / day * day; }

std::optional<std::uint64_t> due_of(const ReviewState& review) {
  const auto ms = parse_time(review.due);
  return ms ? std::optional(*ms / 1000) : std::nullopt;
}

// Where a candidate stands: those that are due before the new ones. Nothing for one that does not come up today.
using Rank = std::pair<bool, std::uint64_t>;
// Pairs sort by their first part, so new candidates (true) follow the due ones, favourites first
// among them. A due time that can't be read counts as 0 and comes up at once.
std::optional<Rank> rank(const ReviewCandidate& candidate, std::uint64_t today) {
  constexpr std::uint64_t head_start = 7 * day;  // of favourites
  if (!candidate.review) return Rank(true, !candidate.is_favourite);
  if (candidate.review->retired) return {};
  const std::uint64_t due = due_of(*candidate.review).value_or(0);
  if (due >= today + day) return {};
  // The head start changes the order, not the day: a favourite due on day 100 sorts like day 93.
  // The min keeps the unsigned difference from wrapping.
  return Rank(false, candidate.is_favourite ? due - std::min(due, head_start) : due);
}

}  // namespace

ReviewState schedule(const std::optional<ReviewState>& current, model::ReviewChoice choice, std::uint64_t now) {
  using enum model::ReviewChoice;
  ReviewState next = current.value_or(ReviewState{.ease = first_ease});
  const double last = std::isfinite(next.interval_days) ? std::round(std::clamp(next.interval_days, 0.0, longest)) : 0;
  double ease = std::isfinite(next.ease) ? std::clamp(next.ease, least_ease, most_ease) : first_ease;

  double interval = 1;
  if (next.reps == 1) interval = std::max(last + 1, 3.0);
  if (next.reps > 1) interval = std::max(std::round(last * ease), last + 1);
  if (choice == more_often) {
    interval = std::min(interval, std::max(std::round(last * 0.5), 1.0));
    ease -= 0.15;
  } else if (next.reps < std::numeric_limits<std::uint32_t>::max()) {
    // Stops at the maximum, as a wrap to 0 would start the highlight from the beginning.
    ++next.reps;
  }
  if (choice == less_often) {
    // The + 1 counts for short intervals: 1 * 1.3 rounds back to 1, so 2 is taken.
    interval = std::max(std::round(interval * 1.3), interval + 1);
    ease += 0.15;
  }
  next.retired = choice == never_again;
  next.interval_days = std::clamp(interval, 1.0, longest);
  next.ease = std::round(std::clamp(ease, least_ease, most_ease) * 100) / 100;
  // Whole days from the start of today, so that reviewed_day can reckon back exactly.
  next.due = utc_text(day_of(now) + static_cast<std::uint64_t>(next.interval_days) * day);
  return next;
}

// Interval, ease and due stay as they were, so a highlight taken back goes on where it stopped.
std::optional<ReviewState> set_included(const std::optional<ReviewState>& current, bool is_included,
                                        std::uint64_t now) {
  if ((current && current->retired) != is_included) return {};
  ReviewState next = current.value_or(ReviewState{.due = utc_text(now), .ease = first_ease});
  next.retired = !is_included;
  return next;
}

std::optional<std::uint64_t> reviewed_day(const ReviewState& review) {
  if (!std::isfinite(review.interval_days) || review.interval_days < 1) return {};
  const auto due = due_of(review);
  const double interval = std::round(review.interval_days) * day;
  // A longer interval than the time since 1970 would wrap below zero.
  if (!due || interval > static_cast<double>(*due)) return {};
  return day_of(*due - static_cast<std::uint64_t>(interval));
}

std::optional<std::uint64_t> review_time(std::string_view hlc, const json::Value& review) {
  const auto stamp = model::Hlc::parse(hlc);
  ReviewState state;
  json::Error unread;
  if (!stamp || !json::from_value(review, state, unread)) return {};
  const std::uint64_t seconds = stamp->ms / 1000;
  // A value that set_included wrote on a later day still points to the old review, so the days
  // differ and it is no review.
  return reviewed_day(state) == day_of(seconds) ? std::optional(seconds) : std::nullopt;
}

ReviewChoices choose_for_review(const std::vector<ReviewCandidate>& candidates, std::uint64_t now,
                                std::uint32_t daily_size) {
  const std::uint64_t today = day_of(now);
  ReviewChoices result;
  std::vector<std::pair<Rank, std::size_t>> ranked;
  for (std::size_t place = 0; place < candidates.size(); ++place) {
    const ReviewCandidate& candidate = candidates[place];
    // Stops at daily_size, which keeps the subtraction below from wrapping. One reviewed today is
    // due tomorrow at the earliest, so rank doesn't choose it as well.
    if (result.done < daily_size && candidate.review && reviewed_day(*candidate.review) == today) ++result.done;
    if (const auto found = rank(candidate, today)) ranked.emplace_back(*found, place);
  }
  const std::size_t count = std::min<std::size_t>(ranked.size(), daily_size - result.done);
  // Equal ranks are ordered by their place in the list. With a daily size of 5 and 2 done, 3 are
  // chosen and the total is 5.
  std::ranges::partial_sort(ranked, ranked.begin() + static_cast<std::ptrdiff_t>(count));
  for (std::size_t i = 0; i < count; ++i) result.chosen.push_back(ranked[i].second);
  result.total = result.done + static_cast<std::uint32_t>(count);
  return result;
}

}  // namespace core::sync
