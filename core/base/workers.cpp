/*
 * Runs jobs on threads that are made when needed and reused. `run` queues a job and wakes a
 * worker; a worker loops in `work` until no job comes within the idle time or the pool is
 * finished. The mutex guards the queue, the worker list and the idle count. A thread cannot join
 * itself, so it leaves its handle in `ended_` for a later `run` or `finish` to join.
 */
#include "core/base/workers.h"

#include <vector>

#include "core/base/log.h"

namespace core {

namespace {

constexpr std::chrono::seconds idle_time{10};  // then a thread ends

void join(std::list<std::thread> threads) {
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

void log_failure(const std::exception_ptr& thrown) noexcept {
  try {
    std::rethrow_exception(thrown);
  } catch (const Cancelled&) { return; } catch (const std::exception& failure) {
    log(Level::error, "qvl_core::workers", "work failed", {{"error", failure}});
  } catch (...) { log(Level::error, "qvl_core::workers", "work failed"); }
}

void Workers::run(std::stop_source stop, std::function<void(Stop)> body) {
  std::list<std::thread> ended;
  {
    std::unique_lock lock(mutex_);
    if (is_finished_) {
      // Released because stop callbacks run in the requesting thread and may take locks or call
      // `run`.
      lock.unlock();
      stop.request_stop();
      lock.lock();
    }
    // The thread first: if there can be no more of them, the caller learns it and nothing has changed.
    if (jobs_.size() >= idle_ && (order == Order::any || workers_.empty())) {
      // A queued job already claims an idle worker: with one of each, 1 >= 1, so the new job needs
      // its own thread.
      const auto self = workers_.emplace(workers_.end());
      try {
        self->thread = std::thread([this, self] { work(self); });
      } catch (...) {
        workers_.erase(self);
        throw;
      }
      // Counted here and not by the new thread, which may start after the next `run` has looked at
      // the count.
      ++idle_;
    }
    jobs_.push_back({std::move(stop), std::move(body)});
    ended.swap(ended_);
  }
  job_came_.notify_one();
  join(std::move(ended));
}

void Workers::work(std::list<Worker>::iterator self) {
  std::unique_lock lock(mutex_);
  // After `finish` the queue is still emptied: the loop goes on while jobs remain.
  while (job_came_.wait_for(lock, idle_time, [&] { return !jobs_.empty() || is_finished_; }) && !jobs_.empty()) {
    --idle_;
    {
      // Destroyed at the end of this block with the mutex free, so what the body holds may call
      // `run` as it goes.
      const Job job = std::move(jobs_.front());
      jobs_.pop_front();
      self->stop = job.stop;
      lock.unlock();
      try {
        job.body(job.stop.get_token());
      } catch (...) { log_failure(std::current_exception()); }
    }
    lock.lock();
    self->stop = std::stop_source(std::nostopstate);
    ++idle_;
  }
  --idle_;
  ended_.push_back(std::move(self->thread));
  workers_.erase(self);
  worker_ended_.notify_all();
}

void Workers::finish() {
  std::vector<std::stop_source> stops;
  {
    const std::lock_guard lock(mutex_);
    is_finished_ = true;
    if (order == Order::any) {
      for (const Job& job : jobs_) stops.push_back(job.stop);
      for (const Worker& worker : workers_) stops.push_back(worker.stop);
    }
  }
  job_came_.notify_all();
  // Without the lock: what a stop wakes takes locks of its own, and may run a job.
  for (std::stop_source& stop : stops) stop.request_stop();

  std::unique_lock lock(mutex_);
  worker_ended_.wait(lock, [&] { return workers_.empty(); });
  std::list<std::thread> ended = std::move(ended_);
  ended_.clear();
  lock.unlock();
  join(std::move(ended));
}

}  // namespace core
