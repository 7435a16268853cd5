#pragma once
#include <string_view>

#include "core/model/widget.h"

namespace model {

inline constexpr std::uint32_t widget_snapshot_version = 1;

// Nothing for a damaged file, and for one of another version.
std::optional<WidgetSnapshot> decode_widget_snapshot(std::string_view bytes);

// The last day that has begun, or else the first. Moments are milliseconds since 1970.
std::optional<WidgetReviewDay> review_day_at(const WidgetSnapshot&, std::uint64_t moment);

// While the screen is locked.
inline bool hides_books(LockScreenPrivacy privacy) { return privacy == LockScreenPrivacy::hide_all; }
inline bool hides_highlights(LockScreenPrivacy privacy) { return privacy != LockScreenPrivacy::show_all; }

}  // namespace model
