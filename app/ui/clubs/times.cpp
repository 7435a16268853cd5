#include "app/ui/clubs/times.h"

#include "core/base/time.h"
#include "view/dates.h"

namespace app {

std::string clubDayText(const std::string& text) {
  const auto day = core::parse_day(text);
  if (!day) return text;
  return view::writtenMoment(std::chrono::milliseconds(day->time_since_epoch()).count(), "MMMd", "UTC");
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
