#pragma once
#include "app/ui/design/toasts.h"

namespace app {

// One line with an icon, an optional button and a way to close it.
struct QvlToastView {
  std::string message, symbol;
  Color tint = QvlColor::accent;
  std::string actionTitle{};         // empty: no button
  Action action{}, dismiss{};        // without the second it cannot be closed
  std::function<void(bool)> hold{};  // ToastTime's
  View progress{};                   // in place of the icon
  State<double> pulled{0};
  State<std::optional<double>> from{};  // while a finger holds it
  State<int> lifts{0};
  State<bool> pointed{false}, keyed{false};
  bool swiped(const PointerEvent&) const;
  View body() const;
};

// The centre's toast, at an edge of what it is laid over: page.overlay(ToastHost{center, Bottom}, Bottom)
struct ToastHost {
  ToastCenter& center;
  Side edge = Top;
  View others{};            // toasts of other models; they stand above, so that none covers another
  bool showsCentres{true};  // else only the others
  View body() const;
};

}  // namespace app
