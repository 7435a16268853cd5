#pragma once
#include <ostream>
#include <span>

#include "tests/core/features/owed/facts.h"

namespace player {

// Something with two halves. Throws what the reader is told.
struct Deed {
  const char* name;
  void (*before)(World&, Computer&);          // never breaks off; the reader has a profile
  void (*deed)(World&, Computer&);            // once more where it was broken off, so it may begin with a look
  const char* reader = nullptr;               // that is plugged in for it, and ejected
  bool is_whole = false;                      // all or nothing is there, also before it is done once more
  void (*look)(Computer&, Facts&) = nullptr;  // at what nothing else shows
};
inline void PrintTo(const Deed& deed, std::ostream* out) { *out << deed.name; }

std::span<const Deed> deeds();

}  // namespace player
