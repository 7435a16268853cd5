#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/time.h"
#include "core/model/timeline/cards.h"

// The short texts of the timeline. Days are read from the first ten characters of their text.
namespace model {

std::string_view timeline_greeting(int hour);  // "Good morning"

std::string actor_label(const ProfileSummary& person);  // the display name, or else "@ann"
std::string first_name(const ProfileSummary& person);   // its first word
std::string initials(std::string_view name);            // "JD", "JA", "?"
// "Ann, Bob and 3 others". A list that is one name over the limit is given whole.
std::string names_line(std::vector<std::string> names, std::size_t total, std::size_t limit);

std::string_view shelf_verb(std::optional<Shelf> shelf, bool plural);  // "wants to read"
std::string stars_text(std::uint8_t half_stars);                       // "3½"
std::string rating_line(const FeedWorkRating& all, std::uint8_t half_stars);
std::vector<TimelineStarBar> star_bars(const std::vector<std::uint64_t>& histogram, std::uint8_t half_stars);

std::string ordinal(std::uint64_t number);                                                     // "22nd"
std::optional<std::string> page_of(std::uint8_t percent, std::optional<std::uint32_t> pages);  // "p. 57 of 320"
std::optional<std::string> started_ago(const std::optional<std::string>& started_on, core::Day today);
std::optional<std::uint32_t> days_to_finish(const std::optional<std::string>& started_on,
                                            const std::optional<std::string>& finished_on);  // both ends count
std::optional<std::string> together_line(const FeedViewerState& mine);

std::string club_members_line(std::uint32_t members, std::string_view about);  // "12 members · Leeds"
std::optional<std::string> club_friends_line(const std::vector<std::string>& names, std::size_t total);
std::string club_parts_line(std::uint32_t parts, std::optional<std::uint32_t> due);

}  // namespace model
