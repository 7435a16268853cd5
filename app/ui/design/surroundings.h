#pragma once
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "app/ui/design/tokens.h"
#include "core/base/clock.h"
#include "view/decoder.h"
#include "view/desktop.h"

namespace app {

// Runs a step after some time, on this thread.
using After = std::function<void(std::chrono::milliseconds, Action)>;

// One step that comes after some time, unless it is cancelled, another takes its place, or this goes.
class Timer {
 public:
  explicit Timer(After after) : after_(std::move(after)) {}
  void start(std::chrono::milliseconds time, Action step) {
    running_ = std::make_shared<char>();
    after_(time, [this, running = std::weak_ptr(running_), step = std::move(step)] {
      if (running.expired()) return;
      running_.reset();
      step();
    });
  }
  void cancel() { running_.reset(); }
  bool isRunning() const { return bool(running_); }

 private:
  After after_;
  std::shared_ptr<char> running_;
};

// Choices that stay on this computer: sizes of windows, columns, the reader's letters. Values are single lines.
class Preferences {
 public:
  // `keep` gets the whole text after each change.
  explicit Preferences(const std::string& text = {}, std::function<void(std::string)> keep = {});
  std::string get(const std::string& key, const std::string& otherwise = {}) const;
  void set(const std::string& key, const std::string& value);

 private:
  std::map<std::string, std::string> values_;
  std::function<void(std::string)> keep_;
};

// What models need of this computer. Outlives them.
struct Surroundings {
  After after;
  const core::Clock& clock;
  Desktop& desktop;
  Decoder& decoder;
  Preferences& preferences;
};

}  // namespace app
