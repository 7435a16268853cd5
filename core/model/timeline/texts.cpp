/*
 * Words the small texts of the timeline: people, shelves, ratings, progress, dates and clubs. The
 * functions depend on their arguments alone; those that need the current day or hour are given it.
 * Names pass through actor_label and names_line, and counts through core::counted, which picks
 * singular or plural. An empty optional tells the caller to leave the line out.
 */
#include "core/model/timeline/texts.h"

#include <algorithm>
#include <cmath>

#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace model {
namespace {

// The cut leaves the day of a text that goes on with a time. Absent and unreadable days both come
// back empty, so callers test once.
std::optional<core::Day> day_of(const std::optional<std::string>& text) {
  return text ? core::parse_day(text->substr(0, 10)) : std::nullopt;
}

}  // namespace

std::string_view timeline_greeting(int hour) {
  // The hours from midnight to 4 still count as evening.
  if (hour < 5 || hour >= 18) return "Good evening";
  return hour < 12 ? "Good morning" : "Good afternoon";
}

std::string actor_label(const ProfileSummary& person) {
  return core::trim(person.display_name).empty() ? "@" + person.handle : person.display_name;
}

std::string first_name(const ProfileSummary& person) {
  // Collapsed first, so that a leading blank can't give an empty first name. A name without a
  // blank is returned whole, as find then gives npos.
  const std::string name = core::collapse(actor_label(person));
  return name.substr(0, name.find(' '));
}

std::string initials(std::string_view name) {
  while (name.starts_with('@')) name.remove_prefix(1);
  const std::string words = core::collapse(name);
  if (words.empty()) return "?";
  const std::size_t last = words.rfind(' ');
  // A single word gives its first two characters, counted as graphemes so that an accented letter
  // isn't split.
  if (last == std::string::npos) return core::upper(core::cut_graphemes(words, 2));
  return core::upper(core::first_letter(words)) + core::upper(core::first_letter(words.substr(last + 1)));
}

std::string names_line(std::vector<std::string> names, std::size_t total, std::size_t limit) {
  if (names.empty()) return "";
  // With a limit of 2, three names of three stay whole, since "1 other" would save nothing. Four
  // of four become two names and "2 others". If total is more than the names given, the list is
  // cut to the limit in any case.
  if (total > names.size() || names.size() > limit + 1) names.resize(std::min(limit, names.size()));
  if (total > names.size()) names.push_back(core::counted(total - names.size(), "other"));
  return core::listed(names);
}

std::string_view shelf_verb(std::optional<Shelf> shelf, bool plural) {
  if (shelf == Shelf::want_to_read) return plural ? "want to read" : "wants to read";
  if (shelf == Shelf::reading) return plural ? "are reading" : "is reading";
  if (shelf == Shelf::read) return "finished";
  // The shelves named above are handled by now, so a value here is one of the rest, and no value
  // means an unknown shelf.
  return shelf ? "put down" : "shelved";
}

std::string stars_text(std::uint8_t half_stars) { return std::to_string(half_stars / 2) + (half_stars % 2 ? "½" : ""); }

std::string rating_line(const FeedWorkRating& all, std::uint8_t half_stars) {
  // Half stars times five are tenths of a star: a mean of 8.4 gives 42, shown as 4.2. Whole tenths
  // keep the rounding in one place.
  const long tenths = std::lround(std::clamp(all.mean_half_stars, 0.0, 10.0) * 5);
  const std::string average = "avg " + std::to_string(tenths / 10) + "." + std::to_string(tenths % 10);
  if (all.followed_same == 0) return average;
  return average + " · " + core::counted(all.followed_same, "person", "people") + " you follow gave " +
         stars_text(half_stars) + "★";
}

std::vector<TimelineStarBar> star_bars(const std::vector<std::uint64_t>& histogram, std::uint8_t half_stars) {
  // The histogram begins at one star and goes in halves, which count for the next whole one.
  double counts[5] = {};
  // Entry 0 is one star and entry 1 one and a half, which (1 + 1) / 2 puts in the second bar
  // together with entry 2. Entries past the ninth are ignored.
  for (std::size_t at = 0; at < std::min<std::size_t>(histogram.size(), 9); ++at) counts[(at + 1) / 2] += histogram[at];
  // At least 1, so an empty histogram gives bars of length 0 and no division by zero.
  const double longest = std::max(std::ranges::max(counts), 1.0);
  std::vector<TimelineStarBar> bars;
  // The reader's own rating is rounded up like the histogram: 7 half stars mark the fourth bar,
  // and 0 marks none.
  for (std::uint8_t stars = 1; stars <= 5; ++stars)
    bars.push_back({stars, counts[stars - 1] / longest, stars == (half_stars + 1) / 2});
  return bars;
}

std::string ordinal(std::uint64_t number) {
  constexpr const char* endings[] = {"th", "st", "nd", "rd"};
  // The tens digit is tested first, so 11, 12 and 13 take "th" while 21 takes "st".
  return std::to_string(number) + endings[number % 100 / 10 == 1 || number % 10 > 3 ? 0 : number % 10];
}

std::optional<std::string> page_of(std::uint8_t percent, std::optional<std::uint32_t> pages) {
  if (pages.value_or(0) == 0) return {};
  // Adding 50 rounds to the nearest page: 50 percent of 301 is 15050, which becomes page 151. The
  // 64-bit product can't overflow, and the next line lifts page 0 to 1.
  const std::uint64_t page = (*pages * std::min<std::uint64_t>(percent, 100) + 50) / 100;
  return "p. " + std::to_string(std::max<std::uint64_t>(page, 1)) + " of " + std::to_string(*pages);
}

std::optional<std::string> started_ago(const std::optional<std::string>& started_on, core::Day today) {
  const auto started = day_of(started_on);
  if (!started) return {};
  // A start in the future gives a negative number and reads as today. 13 days stay days, 14 become
  // 2 weeks, 59 are 8 weeks and 60 are 2 months.
  const auto days = (today - *started).count();
  if (days < 2) return days < 1 ? "Started today" : "Started yesterday";
  const std::string span = days < 14   ? core::counted(days, "day")
                           : days < 60 ? core::counted(days / 7, "week")
                                       : core::counted(days / 30, "month");
  return "Started " + span + " ago";
}

std::optional<std::uint32_t> days_to_finish(const std::optional<std::string>& started_on,
                                            const std::optional<std::string>& finished_on) {
  const auto started = day_of(started_on), finished = day_of(finished_on);
  if (!started || !finished || *finished < *started) return {};
  // Both ends count, so a book begun and finished on one day took 1.
  return (*finished - *started).count() + 1;
}

std::optional<std::string> together_line(const FeedViewerState& mine) {
  if (mine.shelf == Shelf::want_to_read) return "It’s on your Want to read.";
  if (mine.shelf != Shelf::reading) return {};
  if (!mine.progress_percent) return "You’re reading this too.";
  return "You’re reading this too, at " + std::to_string(*mine.progress_percent) + "%.";
}

std::string club_members_line(std::uint32_t members, std::string_view about) {
  const std::string words = core::collapse(about);
  return core::counted(members, "member") + (words.empty() ? "" : " · " + words);
}

std::optional<std::string> club_friends_line(const std::vector<std::string>& names, std::size_t total) {
  if (names.empty()) return {};
  return names_line(names, total, 2) + (total < 2 ? " is a member" : " are members");
}

std::string club_parts_line(std::uint32_t parts, std::optional<std::uint32_t> due) {
  if (due.value_or(0) == 0) return core::counted(parts, "part") + ", just starting";
  return std::to_string(*due) + " of " + core::counted(parts, "part") + " due so far";
}

}  // namespace model
