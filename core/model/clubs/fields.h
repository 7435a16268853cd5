#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/social/markdown.h"

// The rule of each text of a club. Those that may be empty give the empty text.
namespace model {

Checked<> check_line(std::string_view typed, const std::string& field, std::size_t graphemes, bool may_be_empty);
Checked<> check_club_description(std::string_view typed);
Checked<> check_emoji(std::string_view typed);
Checked<> check_time_zone(std::string_view typed);  // by its form only
Checked<> check_video_url(std::string_view typed);
Checked<> check_meeting_note(std::string_view typed);

std::optional<std::string> unless_empty(const std::string& text);  // what a new record leaves out

}  // namespace model
