/*
 * Ends the program when a thread about to wait holds more locks than allowed.
 */
#include "core/base/guarded.h"

#include <cstdio>
#include <cstdlib>

namespace core {

void HeldLocks::expect_at_most(int allowed) {
  if (count_ <= allowed) return;
  std::fputs("Guarded: this thread waits while it holds a lock that others need\n", stderr);
  std::abort();
}

}  // namespace core
