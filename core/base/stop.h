#pragma once
#include <stop_token>

#include "core/base/error.h"

namespace core {

// The last parameter of everything that can wait.
using Stop = std::stop_token;

// Called several times a second in loops that compute.
inline void check(const Stop& stop) {
  if (stop.stop_requested()) throw Cancelled();
}

}  // namespace core
