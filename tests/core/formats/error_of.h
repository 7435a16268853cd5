#pragma once
#include <string>

#include "core/formats/error.h"

// The text of the error that an operation ends in, or "no error".
template <class Error = formats::FormatError, class F>
std::string error_of(F operation) {
  try {
    operation();
  } catch (const Error& error) { return error.what(); }
  return "no error";
}
