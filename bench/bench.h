#pragma once
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <concepts>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <limits>

#include "core/base/memory.h"

namespace bench {

inline const bool begun = (core::keep_freed_memory(), true);  // as the program does

// What a clock says, in milliseconds.
using Clock = double (*)();
// The work of all threads of this program, or of one: the same, however busy the computer is.
template <clockid_t Of = CLOCK_PROCESS_CPUTIME_ID>
double work() {
  timespec now{};
  ::clock_gettime(Of, &now);
  return double(now.tv_sec) * 1e3 + double(now.tv_nsec) / 1e6;
}
inline double work_here() { return work<CLOCK_THREAD_CPUTIME_ID>(); }
// For what waits: for a disk, a service, another program, a thread.
inline double passed() {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
// For a stretch of this thread's own work: without the time for which other programs kept it from running. While it
// waits for others they go on in that time, so there it counts.
inline double passed_here() {
  double ran = 0, kept = 0;  // nanoseconds
  std::ifstream("/proc/thread-self/schedstat") >> ran >> kept;
  return passed() - kept / 1e6;
}

// The least that some ways to one end take. They run by turns, as others use the computer more or less, and for as long
// as one of them still gets better.
template <class... Ways>
std::array<double, sizeof...(Ways)> by_turns(Clock clock, int most, const Ways&... ways) {
  std::array<double, sizeof...(Ways)> least;
  least.fill(std::numeric_limits<double>::max());
  const double end = passed() + 3'000;
  constexpr int in_a_row = sizeof...(Ways) > 1 ? 3 : 1;  // the first finds what another one has left
  for (int run = 0, last = 0; run < most && run < 2 * last + 5 && (run * in_a_row < 5 || passed() < end); ++run) {
    std::size_t way = 0;
    const auto time = [&](const auto& body) {
      for (int again = 0; again < in_a_row; ++again) {
        const double start = clock();
        body();
        const double taken = clock() - start;
        if (taken < least[way] * 0.99) last = run;
        least[way] = std::min(least[way], taken);
      }
      ++way;
    };
    (time(ways), ...);
  }
  return least;
}
template <class Body>
double best(const Body& body, int most = 100, Clock clock = work<>) {
  return by_turns(clock, most, body)[0];
}

// One line: our time beside the plain baseline's, their ratio, and the ratio that we want to keep.
inline void report(const char* what, double ours, double baseline, double wanted) {
  std::printf("%-40s %10.2f ms  baseline %10.2f ms  %6.2f x  (wanted: at most %.1f x)%s\n", what, ours, baseline,
              ours / baseline, wanted, ours / baseline > wanted ? "  SLOWER" : "");
}

// The same for two pieces of work, measured by turns.
template <class Ours, class Baseline>
  requires std::invocable<Ours> && std::invocable<Baseline>
void report(const char* what, const Ours& ours, const Baseline& baseline, double wanted, Clock clock = work<>) {
  const auto [time, plain] = by_turns(clock, 100, ours, baseline);
  report(what, time, plain, wanted);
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
