#pragma once
#include <string>

#include "core/formats/error.h"

// The text of the FormatError that an operation ends in, or "no error".
template <class F>
std::string error_of(F operation) {
  try {
    operation();
  } catch (const formats::FormatError& error) { return error.what(); }
  return "no error";
}
