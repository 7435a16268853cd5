#pragma once
#include <cstddef>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "core/base/guarded.h"
#include "core/base/loop.h"

namespace core {

// Events for many listeners, each on its own loop. One that falls behind misses the oldest events.
template <class T>
class Feed {
  struct Listener {
    Loop& loop;
    std::function<void(T)> hear;
    bool gone = false;  // the loop's thread only
    Guarded<std::deque<T>> events;
  };

 public:
  // Events arrive until it goes. Destroyed on the listener's thread.
  class [[nodiscard]] Listening {
   public:
    Listening() = default;
    ~Listening() {
      if (listener_) listener_->gone = true;
    }
    Listening(Listening&& other) = default;
    Listening& operator=(Listening&& other) noexcept {
      std::swap(listener_, other.listener_);
      return *this;
    }

   private:
    friend Feed;
    std::shared_ptr<Listener> listener_;
  };

  explicit Feed(std::size_t limit = 256) : limit_(limit) {}

  // `hear` gets each event in a later step of this thread's loop, `first` before all others. A worker may destroy it,
  // so it captures values and `this`, never the last owner of an object of this thread.
  Listening listen(std::function<void(T)> hear, std::optional<T> first = {}) {
    Listening listening;
    listening.listener_ = std::make_shared<Listener>(*Loop::current(), std::move(hear));
    if (first) add(listening.listener_, *first);
    listeners_.lock()->push_back(listening.listener_);
    return listening;
  }

  // From any thread.
  void send(const T& event) {
    std::vector<std::shared_ptr<Listener>> listeners;
    {
      auto lock = listeners_.lock();
      std::erase_if(*lock, [](const auto& listener) { return listener.expired(); });
      for (const auto& listener : *lock)
        if (auto here = listener.lock()) listeners.push_back(std::move(here));
    }
    for (const auto& listener : listeners) add(listener, event);
  }

 private:
  void add(const std::shared_ptr<Listener>& listener, const T& event) {
    bool is_first;
    {
      auto events = listener->events.lock();
      is_first = events->empty();
      if (events->size() == limit_) events->pop_front();
      events->push_back(event);
    }
    if (is_first) deliver_later(listener);
  }

  // As long as events wait, one step is on its way: a listener whose loop stands still costs no memory.
  static void deliver_later(const std::shared_ptr<Listener>& listener) {
    listener->loop.post([listener] {
      if (listener->gone) return;
      std::optional<T> event;
      bool are_more;
      {
        auto events = listener->events.lock();
        event = std::move(events->front());
        events->pop_front();
        are_more = !events->empty();
      }
      if (are_more) deliver_later(listener);  // before `hear`, which may open a dialog with a loop of its own
      listener->hear(std::move(*event));
    });
  }

  const std::size_t limit_;
  Guarded<std::vector<std::weak_ptr<Listener>>> listeners_;
};

}  // namespace core
