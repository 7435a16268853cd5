#pragma once
#include <gtest/gtest.h>

#include <random>

#include "core/base/call.h"
#include "tests/support/seed.h"

namespace app {

// A loop in which answers come when the test says so and in any order, and dice.
struct Late : testing::Test, core::Loop {
  Late() { current() = this; }
  ~Late() override { current() = nullptr; }
  void post(std::function<void()> step) override { running.push_back(std::move(step)); }

  std::mt19937 random{support::seed()};
  std::vector<std::function<void()>> running;  // answers on their way

  std::size_t below(std::size_t n) { return random() % n; }

  // `work` is done at once, unless the service refuses.
  template <class F, class T = std::invoke_result_t<F>>
  core::Call<T> request(bool may_fail, F work) {
    if (may_fail && below(5) == 0)
      return core::Result<T>(std::unexpect, core::CoreError{core::ErrorCategory::unavailable, "Offline."});
    return core::Result<T>(work());
  }

  void answerOne() {
    if (running.empty()) return;
    std::swap(running[below(running.size())], running.back());
    const auto step = std::move(running.back());
    running.pop_back();
    step();
  }
  void answerAll() {
    while (!running.empty()) answerOne();
  }
};

}  // namespace app
