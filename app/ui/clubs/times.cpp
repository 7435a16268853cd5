/*
 * Turns the days and times of clubs into texts for the reader. Each text is parsed, then written
 * out from its milliseconds in a given zone, and one that can't be parsed is returned as it came.
 * The pair of labels for a meeting is built from the single label, once for each zone.
 */
#include "app/ui/clubs/times.h"

#include <ranges>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/time.h"
#include "view/dates.h"

namespace app {

std::string clubDayText(const std::string& text) {
  std::vector<std::uint16_t> numbers;  // leading zeros may be missing
  for (const auto piece : std::views::split(text, '-'))
    if (const auto number = core::read_number<std::uint16_t>(std::string_view(piece.begin(), piece.end())))
      numbers.push_back(*number);
  // The bounds are checked before the date is made, as chrono need not keep a month or day above
  // 255 intact. A date like 2025-02-30 passes here and is stopped by ok().
  if (numbers.size() != 3 || numbers[1] > 12 || numbers[2] > 31) return text;
  const auto day = std::chrono::year(numbers[0]) / numbers[1] / numbers[2];
  if (!day.ok()) return text;
  // The day begins at midnight UTC, so a zone to the west would show the day before.
  return view::writtenMoment(std::chrono::milliseconds(core::Day(day).time_since_epoch()).count(), "MMMd", "UTC");
}

std::string meetingTimeLabel(const std::string& startsAt, const std::string& zone) {
  const auto moment = core::parse_time(startsAt);
  return moment ? view::writtenMoment(std::int64_t(*moment), "EEEMMMdjmm", zone) : startsAt;
}

MeetingTimeLabels meetingTimeLabels(const model::ClubMeeting& meeting, const std::string& readersZone) {
  const std::string here = readersZone.empty() ? view::computersZone() : readersZone;
  const std::string local = meetingTimeLabel(meeting.starts_at, here);
  const auto moment = core::parse_time(meeting.starts_at);
  if (!moment || meeting.time_zone == here || !view::isZone(meeting.time_zone)) return {local, {}};
  return {meetingTimeLabel(meeting.starts_at, meeting.time_zone) + " · " +
              view::writtenMoment(std::int64_t(*moment), "v", meeting.time_zone),
          local + " your time"};
}

}  // namespace app
