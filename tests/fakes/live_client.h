/*
 * Carries events and states from a test to its listeners through two feeds, and lists the
 * lifecycle calls in the order they came. Those calls don't touch the state: after `stop` it stays
 * as it was until the test calls `set`.
 */
#pragma once
#include <utility>
#include <vector>

#include "core/interface/live.h"

namespace fakes {

enum class LiveLifecycle { start, pause, resume, stop };

// Says what a test sends. What it is asked for it notes, and nothing else.
class FakeLiveClient final : public interface::LiveClient {
 public:
  explicit FakeLiveClient(model::LiveState state = model::LiveState::live) : state_(state) {}

  core::Feed<model::LiveEvent>::Listening onEvent(std::function<void(model::LiveEvent)> hear) override {
    return events_.listen(std::move(hear));
  }
  core::Feed<model::LiveState>::Listening onState(std::function<void(model::LiveState)> hear) override {
    // Hands over the current state along with the listener.
    return states_.listen(std::move(hear), state_);
  }
  model::LiveState state() const override { return state_; }

  void start() override { lifecycle.push_back(LiveLifecycle::start); }
  void pause() override { lifecycle.push_back(LiveLifecycle::pause); }
  void resume() override { lifecycle.push_back(LiveLifecycle::resume); }
  void stop() override { lifecycle.push_back(LiveLifecycle::stop); }

  void send(const model::LiveEvent& event) { events_.send(event); }
  // The state is stored before it is sent, so a listener that asks `state` meanwhile gets the new
  // one.
  void set(model::LiveState state) {
    state_ = state;
    states_.send(state);
  }

  std::vector<LiveLifecycle> lifecycle;

 private:
  core::Feed<model::LiveEvent> events_;
  core::Feed<model::LiveState> states_;
  model::LiveState state_;
};

}  // namespace fakes
