/*
 * Holds a single session text in memory, so whatever is started anew with the same object finds it
 * again. The methods lock the mutex, but a test that touches the public fields directly does not.
 */
#pragma once
#include <mutex>
#include <optional>
#include <string>

#include "core/service/token_store.h"

namespace support {

// Keeps a sign-in over the restarts of a test.
class MemoryStore : public service::TokenStore {
 public:
  std::optional<std::string> load() override {
    const std::lock_guard lock(mutex_);
    ++loads;
    return session;
  }
  void save(const std::string& text) override {
    const std::lock_guard lock(mutex_);
    session = text;
  }
  void clear() override {
    const std::lock_guard lock(mutex_);
    session.reset();
  }

  std::optional<std::string> session;
  // Counts calls of load, also those that find no session.
  int loads = 0;

 private:
  std::mutex mutex_;
};

}  // namespace support
