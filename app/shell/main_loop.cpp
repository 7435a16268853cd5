#include "app/shell/main_loop.h"

#include <QCoreApplication>
#include <QEvent>

namespace shell {

namespace {

// Nothing is thrown through Qt's frames: the program ends here, with the exception in its log.
void run(const std::function<void()>& step) noexcept { step(); }

}  // namespace

MainLoop::MainLoop() { current() = this; }
MainLoop::~MainLoop() { current() = nullptr; }

// One event for each step, so a step that opens a dialog with a loop of its own holds up none of the others.
void MainLoop::post(std::function<void()> step) {
  const std::lock_guard lock(mutex_);
  steps_.push_back(std::move(step));
  QCoreApplication::postEvent(this, new QEvent(QEvent::User));
}

bool MainLoop::event(QEvent* event) {
  std::function<void()> step;
  {
    // Before looking at the event: the thread sanitizer knows this lock, and not Qt's.
    const std::lock_guard lock(mutex_);
    if (event->type() != QEvent::User) return QObject::event(event);
    step = std::move(steps_.front());
    steps_.pop_front();
  }
  run(step);
  return true;
}

}  // namespace shell
