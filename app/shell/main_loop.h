#pragma once
#include <QObject>
#include <deque>
#include <mutex>

#include "core/base/loop.h"

namespace shell {

// The event loop of the main thread. Made before the core and destroyed after it.
class MainLoop final : public core::Loop, private QObject {
 public:
  MainLoop();
  ~MainLoop() override;
  void post(std::function<void()> step) override;

 private:
  bool event(QEvent*) override;

  std::mutex mutex_;
  std::deque<std::function<void()>> steps_;
};

}  // namespace shell
