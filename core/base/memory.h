#pragma once
#include <malloc.h>

namespace core {

// Keeps freed memory for what needs some next. glibc begins by giving it back to the system, and to fetch it anew, page
// by page, may take longer than the work that it is for. These are the bounds that glibc itself comes to once it has
// seen large blocks go; both are set, since setting one keeps the other as it began. Threads share a few heaps, or each
// would keep what only it has freed. To be called before there is a second one.
inline void keep_freed_memory() {
  mallopt(M_ARENA_MAX, 4);
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 64 << 20);
}

// What was freed in between others stays with the threads that had it until it is asked for.
inline void give_back_freed_memory() { malloc_trim(0); }

}  // namespace core
