/*
 * Stands in for the system's widget host: it records windows, gallery and opened addresses in
 * public fields for a test to read, and its clock moves only when the test moves it.
 */
#pragma once
#include <map>

#include "app/ui/widgets/host.h"

namespace fakes {

struct WidgetHost : widgets::WidgetHost {
  std::map<int, Window> windows;
  view::View gallery;
  std::vector<std::string> opened;
  std::uint64_t time = 0;
  std::optional<std::uint64_t> timer;

  void goTo(std::uint64_t moment) {
    time = moment;
    // The timer stays set after it is due, so a later goTo looks again too, until wakeAt changes
    // or clears it.
    if (timer && *timer <= time) lookAgain();
  }

  view::Point show(int number, Window window) override {
    if (!window.at) window.at = {200.0 * number, 0};
    return *(windows[number] = std::move(window)).at;
  }
  void close(int number) override { windows.erase(number); }
  void showGallery(view::View content) override { gallery = std::move(content); }
  void open(const std::string& address) override { opened.push_back(address); }
  std::uint64_t now() const override { return time; }
  void wakeAt(std::optional<std::uint64_t> moment) override { timer = moment; }
};

}  // namespace fakes
