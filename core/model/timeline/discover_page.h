#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/timeline/discover.h"

// What is suggested to a reader, as it is shown.
namespace model {

Discover discover_page(Discover answer);  // no section is empty, and every book has an explanation

// Several sections may have one id: only their place tells them apart.
std::string_view section_id(const DiscoverSection& section);  // "for_you"
const std::string& section_title(const DiscoverSection& section);

enum class DiscoverReasonKind { popular, genre, catalog, series, trending, liked, author, following, picked, other };
DiscoverReasonKind reason_kind(const DiscoverBook& book);
std::optional<Id> series_id(const DiscoverBook& book);  // of the next in a series
std::string byline(const DiscoverBook& book);           // "Ann, Bob and others"
std::string accessibility_label(const DiscoverBook& book);
std::string accessibility_label(const Recommendation& book);

enum class DiscoverPlacement { full, after, hidden };  // on the timeline: in place of its posts, below them, not at all
DiscoverPlacement discover_placement(std::size_t entries, bool has_more);
std::optional<std::string> discover_intro(DiscoverPlacement placement, bool follows_anyone);

struct RecommendationSettingLabels {
  std::string title, footnote;
};
RecommendationSettingLabels recommendation_setting_labels();

}  // namespace model
