#pragma once
#include <chrono>
#include <condition_variable>
#include <exception>
#include <expected>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <type_traits>
#include <utility>

#include "core/base/guarded.h"
#include "core/base/stop.h"

namespace core {

// Logs what ended a job that has nobody to tell. Having been cancelled is no failure.
void log_failure(const std::exception_ptr&) noexcept;

// Work begun by Workers::start. It does not end with those who wait for it, and any number of them can.
template <class T>
class Work {
 public:
  Work() = default;  // nothing was started

  bool running() const { return state_ && !state_->outcome.lock()->has_value(); }

  // The body's value, or what it threw.
  T wait(const Stop& stop) const {
    auto outcome = state_->outcome.lock();
    outcome.wait(stop, [&] { return outcome->has_value(); });
    if (outcome->value()) return outcome->value().value();
    state_->is_told = true;
    std::rethrow_exception(outcome->value().error());
  }

 private:
  friend class Workers;
  struct State {
    ~State() {
      auto ended = outcome.lock();
      if (*ended && !ended->value() && !is_told) log_failure(ended->value().error());
    }
    Guarded<std::optional<std::expected<T, std::exception_ptr>>> outcome;
    bool is_told = false;  // under the lock of `outcome`
  };
  std::shared_ptr<State> state_;
};

// Threads made on demand and reused. There is always a free one, so a job may wait for another. Never limit their
// number: a full pool of operations that wait for each other would never end. Limit the cause in its feature.
class Workers {
 public:
  // as_asked: one after the other, on one thread, and each to its end, though its caller cancels or the program ends.
  // Such jobs must not wait for each other.
  enum class Order { any, as_asked };

  explicit Workers(Order order = Order::any) : order(order) {}
  ~Workers() { finish(); }
  Workers(const Workers&) = delete;
  Workers& operator=(const Workers&) = delete;

  // What `job` holds is released before it counts as ended.
  void run(std::stop_source, std::function<void(Stop)> job);

  // Begins work that outlives its caller. `body` takes a Stop, which only `finish` requests.
  template <class F>
  auto start(F body) {
    using T = std::invoke_result_t<F&, Stop>;
    Work<T> work;
    work.state_ = std::make_shared<typename Work<T>::State>();
    run({}, [state = work.state_, body = std::move(body)](const Stop& stop) mutable {
      std::optional<std::expected<T, std::exception_ptr>> outcome;
      try {
        if constexpr (std::is_void_v<T>)
          body(stop), outcome.emplace();
        else
          outcome.emplace(body(stop));
      } catch (...) { outcome.emplace(std::unexpect, std::current_exception()); }
      *state->outcome.lock() = std::move(outcome);
    });
    return work;
  }

  // Asks every job to stop and waits for its end. A job that is run later finds its stop already requested.
  void finish();

  const Order order;

 private:
  struct Job {
    std::stop_source stop;
    std::function<void(Stop)> body;
  };
  struct Worker {
    std::thread thread;
    std::stop_source stop{std::nostopstate};  // of the job that it runs
  };
  void work(std::list<Worker>::iterator self);

  // Not a Guarded: that would wake every idle thread at each job.
  std::mutex mutex_;
  std::condition_variable job_came_, worker_ended_;
  std::list<Job> jobs_;  // not taken yet
  std::list<Worker> workers_;
  std::list<std::thread> ended_;  // to be joined
  std::size_t idle_ = 0;          // workers without a job
  bool is_finished_ = false;
};

}  // namespace core
