#pragma once
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>

#include "core/base/call.h"
#include "core/base/loop.h"

namespace support {

// The main thread without a window. Declare it before the models and the workers of a test.
class TestLoop final : public core::Loop {
 public:
  TestLoop();
  ~TestLoop() override;
  void post(std::function<void()> step) override;

  // Runs steps until the condition holds. Throws when that takes a minute.
  void until(const std::function<bool()>& condition);
  // Runs the steps that wait now, and those that they post.
  void run_steps();

  template <class T>
  core::Result<T> result(core::Call<T> call) {
    std::optional<core::Result<T>> result;
    std::move(call).start(std::make_shared<core::Caller>(*this),
                          [&](core::Result<T> answer) { result = std::move(answer); });
    until([&] { return result.has_value(); });
    return *std::move(result);
  }

 private:
  bool run_step();  // false: none waits

  std::mutex mutex_;
  std::condition_variable posted_;
  std::deque<std::function<void()>> steps_;
};

}  // namespace support
