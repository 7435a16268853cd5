/*
 * Passes queue up by their own address; the front one goes ahead, and removing it lets the next
 * one in.
 */
#include "core/base/gate.h"

#include <algorithm>

namespace core {

Gate::Pass::Pass(Gate& gate, const Stop& stop) : gate_(gate) {
  auto queue = gate_.queue_.lock();
  queue->push_back(this);
  try {
    queue.wait(stop, [&] { return queue->front() == this; });
  } catch (...) {
    // A constructor that throws gets no destructor call, so a stopped waiter must leave the queue
    // here.
    std::erase(*queue, this);
    throw;
  }
}

Gate::Pass::~Pass() { gate_.queue_.lock()->pop_front(); }

}  // namespace core
