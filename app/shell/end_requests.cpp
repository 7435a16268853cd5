#include "app/shell/end_requests.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <QEventLoop>
#include <QGuiApplication>
#include <QSessionManager>
#include <QSocketNotifier>
#include <cerrno>
#include <csignal>
#include <cstdint>

namespace shell {

static constexpr int ends[] = {SIGTERM, SIGINT, SIGHUP};
static int signalled = -1;  // a signal's handler may do no more than write here

static void handle(int) {
  const int before = errno;
  const std::uint64_t one = 1;
  [[maybe_unused]] const auto written = ::write(signalled, &one, sizeof one);
  errno = before;
}

static void set_handler(void (*from)(int), void (*to)(int)) {
  for (const int end : ends) {
    struct sigaction action{};
    ::sigaction(end, nullptr, &action);
    if (action.sa_handler != from) continue;  // whoever started the program may want it to ignore some
    action = {};
    action.sa_handler = to;
    action.sa_flags = SA_RESTART;
    ::sigaction(end, &action, nullptr);
  }
}

EndRequests::EndRequests() {
  signalled = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  auto* const notifier = new QSocketNotifier(signalled, QSocketNotifier::Read, this);
  connect(notifier, &QSocketNotifier::activated, this, [this] {
    std::uint64_t count = 0;
    if (::read(signalled, &count, sizeof count) > 0 && quit) quit();
  });
  set_handler(SIG_DFL, handle);

  qApp->installEventFilter(this);
  connect(qApp, &QGuiApplication::commitDataRequest, this, [this](QSessionManager& session) {
    if (!save) return;
    session.allowsInteraction();  // there may be a question
    QEventLoop saving;            // the session goes on when this returns
    std::optional<bool> saved;
    save([&](bool done) {
      saved = done;
      saving.quit();
    });
    if (!saved) saving.exec();
    saved.value_or(true) ? session.release() : session.cancel();
  });
}

// The session's last word. Qt would close one window after the other.
bool EndRequests::eventFilter(QObject* object, QEvent* event) {
  if (object != qApp || event->type() != QEvent::Quit || !quit) return false;
  quit();
  return true;
}

EndRequests::~EndRequests() {
  set_handler(handle, SIG_DFL);
  ::close(signalled);
}

}  // namespace shell
