/*
 * Keeps the size of the daily review among the cache's meta values, and the review state of a
 * highlight as one of its fields. A choice, or a change of inclusion, reads the highlight, lets
 * core::sync work out the next state from the old one and the time in seconds, records it and
 * reads the highlight back.
 */
#include "core/features/highlights/daily_review.h"

#include <algorithm>
#include <string>

#include "core/base/ascii.h"
#include "core/features/highlights/highlights.h"
#include "core/sync/op.h"
#include "core/sync/review.h"

namespace features {
namespace {

constexpr std::string_view size_name = "review.daily_size";
constexpr std::uint32_t most = 50;

std::uint64_t seconds(const core::Clock& clock) { return clock.unix_ms() / 1000; }

model::Highlight set_review(service::Account& account, const core::Id& id, const model::ReviewState& review) {
  account.cache->record({core::sync::set_field("highlight", id.text(), "review", json::to_value(review))});
  return highlight(account, id);
}

}  // namespace

std::uint32_t daily_review_size(const service::Account& account) {
  const std::string stored = account.cache->get_meta(size_name).value_or("");
  const auto size = core::read_number<std::uint32_t>(core::without_plus(stored));
  // Stored text that can't be read as a number gives the usual size. A stored 0 counts as 1 and a
  // stored 80 as 50.
  return size ? std::clamp(*size, 1u, most) : usual_review_size;
}

std::uint32_t set_daily_review_size(service::Account& account, std::uint32_t size) {
  size = std::clamp(size, 1u, most);
  account.cache->set_meta(size_name, std::to_string(size));
  return size;
}

model::ReviewSession review_session(const service::Account& account, const core::Clock& clock) {
  return account.cache->review_session(seconds(clock), daily_review_size(account));
}

model::Highlight choose_review(service::Account& account, const core::Clock& clock, const core::Id& id,
                               model::ReviewChoice choice) {
  return set_review(account, id, core::sync::schedule(highlight(account, id).review, choice, seconds(clock)));
}

model::Highlight set_highlight_in_review(service::Account& account, const core::Clock& clock, const core::Id& id,
                                         bool include) {
  model::Highlight before = highlight(account, id);
  const auto review = core::sync::set_included(before.review, include, seconds(clock));
  // No state from set_included means that there is nothing to change: no edit is recorded, and the
  // highlight goes back as it was read.
  return review ? set_review(account, id, *review) : before;
}

}  // namespace features
