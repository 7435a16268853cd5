#pragma once
#include <cstring>

namespace core {

// What an errno means, in English as the sentences that quote it. `strerror` and `std::error_code::message` speak the
// desktop's language.
inline const char* system_text(int code) {
  const char* const text = ::strerrordesc_np(code);
  return text ? text : "Unknown error";
}

}  // namespace core
