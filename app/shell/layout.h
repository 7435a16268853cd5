#pragma once
#include <algorithm>
#include <cstdint>

#include "view/geometry.h"

namespace shell {

enum class Layout : std::uint8_t {
  desktop,
  phone,          // its windows fill the screen
  phone_preview,  // in windows as large as a phone
};

inline constexpr view::Size phone_size{390, 844};

// Once, at the start, by the screen itself and never by a window. One of unknown size is no phone's. With large letters
// a laptop has no more points than a phone, but it is broader than a hand.
constexpr Layout choose_layout(view::Size points, view::Size millimetres, bool phone_is_asked_for) {
  const double shorter = std::min(points.w, points.h), breadth = std::min(millimetres.w, millimetres.h);
  if (shorter > 0 && shorter < 500 && breadth < 100) return Layout::phone;
  return phone_is_asked_for ? Layout::phone_preview : Layout::desktop;
}

}  // namespace shell
