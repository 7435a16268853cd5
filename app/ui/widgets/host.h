#pragma once
#include <cstdint>

#include "view/view.h"

namespace widgets {

inline constexpr double cornerRadius = 16;  // of a widget

// The desktop on which widgets stand.
class WidgetHost {
 public:
  virtual ~WidgetHost() = default;

  struct Window {
    std::string title;
    view::View content;
    view::Size size;
    std::optional<view::Point> at;  // nothing, or on no screen: where there is room
    std::function<void(view::Point)> moved;
  };
  virtual view::Point show(int number, Window) = 0;  // gives where it stands
  virtual void close(int number) = 0;
  virtual void showGallery(view::View) = 0;
  virtual void open(const std::string& address) = 0;

  virtual std::uint64_t now() const = 0;  // milliseconds since 1970
  // One timer, which each call sets anew.
  virtual void wakeAt(std::optional<std::uint64_t> moment) = 0;

  view::Action lookAgain;  // the folder has changed, the timer has run out, or the computer has slept
  view::Prop<bool> isLocked{false};
};

}  // namespace widgets
