#pragma once
#include <functional>

#include "core/base/feed.h"
#include "core/model/live_event.h"

namespace interface {

// What happens at the service while the program runs. Used on the main thread only.
class LiveClient {
 public:
  virtual ~LiveClient() = default;
  virtual core::Feed<model::LiveEvent>::Listening onEvent(std::function<void(model::LiveEvent)>) = 0;
  virtual core::Feed<model::LiveState>::Listening onState(
      std::function<void(model::LiveState)>) = 0;  // the state first
  virtual model::LiveState state() const = 0;

  virtual void start() = 0;
  virtual void pause() = 0;
  virtual void resume() = 0;  // a line that waits for its next try makes it now
  virtual void stop() = 0;
};

}  // namespace interface
