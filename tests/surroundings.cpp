// In every test program, so that it finds the same on every computer.
#include <unistd.h>

#include <cstdlib>

// Programs end in tests, but never the computer, and most of the time would go by waiting for its disk.
extern "C" {
[[gnu::weak]] int fsync(int) { return 0; }
int fdatasync(int) { return 0; }
}

static const int in_greenwich = ::setenv("TZ", "UTC", 1);
