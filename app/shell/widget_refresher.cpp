/*
 * Keeps the widgets' snapshot file up to date without writing it for every change. A change or a
 * finished cover calls set_needs_write, whose timer leads to flush, and flush starts the write as
 * a job. A change of visibility or a stored privacy choice goes to flush at once. write_last ends
 * the sequence by writing once more and blocking until that is done.
 */
#include "app/shell/widget_refresher.h"

#include <algorithm>
#include <atomic>
#include <future>

namespace shell {

using namespace std::chrono_literals;
static constexpr auto pause = 2s, longest_wait = 30s;

WidgetRefresher::WidgetRefresher(interface::WidgetSnapshotClient& client, std::filesystem::path folder,
                                 const app::Surroundings& computer)
    : privacy(client.widgetLockScreenPrivacy()),
      client_(client),
      folder_(std::move(folder)),
      clock_(computer.clock),
      timer_(computer.after) {}

void WidgetRefresher::set_needs_write() {
  privacy = client_.widgetLockScreenPrivacy();  // another reader may have signed in
  const core::Clock::Time now = clock_.now();
  if (!first_change_) first_change_ = now;
  // A change normally waits 2 s, but one that comes 29 s after the first gets 0 + 30 - 29 = 1 s.
  // Past 30 s the difference is negative and clamped to 0.
  timer_.start(std::clamp<core::Clock::Time>(*first_change_ + longest_wait - now, 0s, pause), [this] { flush(); });
}

// Also called directly, so a timer still running is stopped lest it write again; clearing
// first_change_ lets the next change begin a new 30 s.
void WidgetRefresher::flush() {
  timer_.cancel();
  first_change_ = std::nullopt;
  job_.run(client_.writeWidgetSnapshot(folder_, is_shown_),
           [](const core::Result<bool>&) {});  // the next change tries again
}

void WidgetRefresher::show(bool now) {
  if (std::exchange(is_shown_, now) != now) flush();
}

void WidgetRefresher::follow(interface::CoverClient& covers) {
  covers_ = covers.onCoverReady([this](const auto&) { set_needs_write(); });
}

void WidgetRefresher::write_last() {
  // The main loop has ended. This one lives as long as the call, which posts again when its workers are finished.
  struct Waiting final : core::Loop {
    core::Caller caller{*this};
    std::promise<void> ended;
    std::atomic_flag has_ended;
    // What is posted is dropped, not run; the post itself is the signal. The flag lets just the
    // first one through, since a second set_value would throw.
    void post(std::function<void()>) override {
      if (!has_ended.test_and_set()) ended.set_value();
    }
  };
  const auto waiting = std::make_shared<Waiting>();
  const std::future<void> ended = waiting->ended.get_future();
  timer_.cancel();
  job_.cancel();
  client_.writeWidgetSnapshot(folder_, is_shown_).start({waiting, &waiting->caller}, {});
  ended.wait();
}

void WidgetRefresher::set_privacy(model::LockScreenPrivacy chosen) {
  if (chosen == privacy.peek()) return;
  job_.run(client_.setWidgetLockScreenPrivacy(chosen), [this, chosen](const core::Result<void>& done) {
    if (!done) return;
    // Set only once the client has stored it, so after a failure the old choice stands.
    privacy = chosen;
    flush();
  });
}

app::View WidgetSettings::body() const {
  using namespace app;
  using model::LockScreenPrivacy;
  const Binding<LockScreenPrivacy> privacy{[&widgets = widgets] { return widgets.privacy.get(); },
                                           [&widgets = widgets](LockScreenPrivacy now) { widgets.set_privacy(now); }};
  return Section("Widgets", {Picker(Label("Widgets When Locked", "lock.rectangle.stack"), privacy,
                                    {{LockScreenPrivacy::show_all, Text("Show Everything")},
                                     {LockScreenPrivacy::hide_highlights, Text("Hide Highlights")},
                                     {LockScreenPrivacy::hide_all, Text("Hide Everything")}})
                                 .tag("settings-widget-privacy")});
}

}  // namespace shell
