#pragma once
#include <unicode/timezone.h>

#include <memory>
#include <string>

namespace view {

// With the rules that this computer has. ICU's are as old as its package, and each year some country changes its own.
// An empty or unknown name is the computer's zone.
std::unique_ptr<icu::TimeZone> zoneOf(const std::string& name);

}  // namespace view
