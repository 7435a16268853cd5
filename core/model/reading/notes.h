#pragma once
#include <string>

namespace model {

// A note that was written in two places at once: the newer text, and below it what only the older one says.
std::string joined_notes(const std::string& newer, const std::string& older);

}  // namespace model
