#pragma once
#include <string_view>

// Characters that no text for other readers may hold.
namespace model {

inline constexpr char control_refusal[] = "control characters are not allowed";

bool has_control(std::string_view text, std::string_view allowed = "\t\n");
bool shows_nothing(std::string_view text);    // as of blanks, or of letters that nobody sees
bool turns_direction(std::string_view text);  // of what stands around it

}  // namespace model
