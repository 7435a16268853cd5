#pragma once
// Moments as the date field writes them, in the Gregorian calendar. Zones have names such as "Europe/Berlin".

#include <chrono>
#include <cstdint>
#include <string>

namespace view {

// `parts` as in "yMMMd": these, in the order that the reader is used to. An empty or unknown zone is this computer's.
std::string writtenMoment(std::int64_t ms, const char* parts, const std::string& zone);
std::chrono::sys_days dayAt(std::int64_t ms, const std::string& zone);
bool isZone(const std::string& name);
std::string computersZone();
void readComputersZone();  // anew, for the whole program: the reader may have travelled

}  // namespace view
