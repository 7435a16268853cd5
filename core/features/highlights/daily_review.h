/*
 * Declares how a caller sizes the daily review, gets its session and records what was chosen for a
 * highlight.
 */
#pragma once
#include <cstdint>

#include "core/base/clock.h"
#include "core/model/library/lists.h"
#include "core/service/account.h"

// The daily review, which brings highlights back.
namespace features {

// Counts when no size can be read from the account.
inline constexpr std::uint32_t usual_review_size = 5;
std::uint32_t daily_review_size(const service::Account& account);
// Brings the size into 1 to 50 before storing it, so the result can differ from what was asked.
std::uint32_t set_daily_review_size(service::Account& account, std::uint32_t size);  // the size that counts now

model::ReviewSession review_session(const service::Account& account, const core::Clock& clock);  // of today
model::Highlight choose_review(service::Account& account, const core::Clock& clock, const core::Id& highlight,
                               model::ReviewChoice choice);
model::Highlight set_highlight_in_review(service::Account& account, const core::Clock& clock, const core::Id& highlight,
                                         bool include);

}  // namespace features
