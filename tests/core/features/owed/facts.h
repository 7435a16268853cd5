#pragma once
#include <filesystem>
#include <set>
#include <string>

#include "tests/core/features/owed/player.h"

namespace player {

// What there is, a line for each fact, without what differs each time. What follows ": " is of the thing before it.
using Facts = std::multiset<std::string>;

Facts facts_of(Computer& computer);                         // its library, and what it still has to do
void add_service(Computer& computer, Facts& facts);         // what others may see of the reader
void add_files(const fs::path& readers, Facts& facts);      // of e-readers
std::string difference(const Facts& wanted, const Facts&);  // a line each; of a whole thing only that

}  // namespace player
