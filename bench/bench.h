#pragma once
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <limits>

#include "core/base/memory.h"

namespace bench {

inline const bool begun = (core::keep_freed_memory(), true);  // as the program does

// Milliseconds of the best run. Where threads wait for each other, a busy computer spoils most, so it takes many.
template <class Body>
double best(const Body& body, int runs = 5) {
  double least = std::numeric_limits<double>::max();
  while (runs-- > 0) {
    const auto start = std::chrono::steady_clock::now();
    body();
    least =
        std::min(least, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  return least;
}

// One line: our time beside the plain baseline's, their ratio, and the ratio that we want to keep.
inline void report(const char* what, double ours, double baseline, double wanted) {
  std::printf("%-40s %10.2f ms  baseline %10.2f ms  %6.2f x  (wanted: at most %.1f x)%s\n", what, ours, baseline,
              ours / baseline, wanted, ours / baseline > wanted ? "  SLOWER" : "");
}

// As above, where no plain way is worth a comparison.
inline void report(const char* what, double ours, double wanted_ms) {
  std::printf("%-40s %10.2f ms  (wanted: less than %.0f ms)%s\n", what, ours, wanted_ms,
              ours < wanted_ms ? "" : "  SLOWER");
}

// Keeps the compiler from leaving out work whose result nobody reads.
template <class T>
void keep(const T& value) {
  asm volatile("" : : "r"(&value) : "memory");
}

inline long peak_kib() {  // of this program's memory
  rusage usage{};
  ::getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

}  // namespace bench
