#pragma once
#include "core/base/error.h"

namespace core {

// For steps whose failure changes nothing. Whether it went well.
template <class Step>
bool attempt(const Step& step) {
  try {
    step();
    return true;
  } catch (const Failure&) { return false; }
}

}  // namespace core
