/*
 * Words ratings, which are counted in half stars from 2 to 10 when tapped, and checks the day on
 * which a book was read.
 */
#include "core/model/social/rating.h"

#include <algorithm>
#include <cmath>

#include "core/base/text.h"
#include "core/model/library/texts.h"

namespace model {

std::string rating_label(std::optional<std::uint8_t> half_stars) {
  const int halves = half_stars.value_or(0);
  if (halves < 1 || halves > 10) return "Not rated";
  // A lone half has no whole part: 1 gives "½ star", 2 "1 star" and 3 "1½ stars".
  const std::string whole = halves > 1 ? std::to_string(halves / 2) : "";
  return whole + (halves % 2 ? "½" : "") + (halves > 2 ? " stars" : " star");
}

std::uint8_t half_stars_at(double fraction) {
  if (!std::isfinite(fraction)) return 2;
  // Rounds up to the next half: 0.41 gives 4.1 and so 5.
  return static_cast<std::uint8_t>(std::ceil(std::clamp(fraction * 10, 2.0, 10.0)));
}

std::string finished_label(std::string_view day) { return "Finished " + friendly_date(day); }

std::expected<std::string, std::string_view> check_read_on(std::string_view typed, core::Day today) {
  const auto day = core::parse_day(core::trim(typed));
  if (!day) return std::unexpected("That isn't a date.");
  if (*day > today) return std::unexpected("The date read can't be in the future.");
  std::string text = core::day_text(*day);
  // The finished text is tested, since a day can parse and still not have the stored form.
  if (!core::is_day(text)) return std::unexpected("The date read can't be before the year 1000.");
  return text;
}

}  // namespace model
