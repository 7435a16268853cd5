#pragma once
#include <string>
#include <string_view>

#include "core/json/record.h"

namespace model {

// What a text of this type is written as once it has been read, or why it does not read.
template <class T>
std::string rewritten(std::string_view text) {
  T value;
  json::Error error;
  return json::decode(text, value, error) ? json::encode(value) : error.message;
}

}  // namespace model
