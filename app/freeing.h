#pragma once
#include <system_error>
#include <utility>
#include <vector>

#include "core/base/workers.h"

namespace app {

// Frees long lists beside the main thread, which would stand still meanwhile.
class Freeing {
 public:
  template <class T>
  void take(std::vector<T> old) {
    if (old.size() <= 2'000) return;
    try {
      workers_.run({}, [old = std::move(old)](const core::Stop&) mutable { old = {}; });
    } catch (const std::system_error&) {}  // there can be no more threads: it was freed here
  }

 private:
  core::Workers workers_;
};

}  // namespace app
