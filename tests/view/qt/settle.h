#pragma once
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QTimer>
#include <chrono>
#include <functional>
#include <stdexcept>

inline void settle() {
  for (int i = 0; i < 20; ++i) QCoreApplication::processEvents();
}

// Throws when that takes a minute.
inline void settle_until(const std::function<bool()>& condition) {
  const QDeadlineTimer patience(std::chrono::minutes(1));
  QTimer wake;  // for what posts no event, and for the end of patience
  wake.start(20);
  while (!condition()) {
    if (patience.hasExpired()) throw std::runtime_error("what the program waits for did not come");
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  }
}
