#pragma once
// Days and times of clubs, as texts. What is no day or time is shown as it came.

#include <optional>
#include <string>

#include "core/model/clubs/club.h"

namespace app {

std::string clubDayText(const std::string& day);  // "2025-03-07" as "Mar 7"

// "Fri, Mar 7, 6:00 PM". An empty or unknown zone is this computer's.
std::string meetingTimeLabel(const std::string& startsAt, const std::string& zone = {});

struct MeetingTimeLabels {
  std::string start;                 // in the meeting's zone
  std::optional<std::string> local;  // "… your time", where the reader's is another
  bool operator==(const MeetingTimeLabels&) const = default;
};
MeetingTimeLabels meetingTimeLabels(const model::ClubMeeting&, const std::string& readersZone);

}  // namespace app
