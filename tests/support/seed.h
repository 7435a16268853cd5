#pragma once
#include <cstdlib>
#include <iostream>
#include <random>

namespace support {

// For all dice of a test program. They fall differently each time, unless QVL_SEED says how.
inline unsigned seed() {
  static const unsigned chosen = [] {
    const char* const wanted = std::getenv("QVL_SEED");
    const unsigned seed = wanted ? unsigned(std::strtoul(wanted, nullptr, 10)) : std::random_device()();
    std::cout << "QVL_SEED=" << seed << std::endl;  // now: a crash must not lose it
    return seed;
  }();
  return chosen;
}

}  // namespace support
