/*
 * Hears through listener.py, which is run in two ways. open_ears keeps one copy running, and heard
 * collects the lines that came through its pipe since the last call; read_all starts another copy
 * for the present state and waits for its end. open_ears has to come before heard.
 */
#include "tests/tour/ears.h"

#include <fcntl.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QProcess>
#include <cstdio>
#include <stdexcept>

namespace tour {

static constexpr const char* listener = "tests/tour/listener.py";
static int told = -1;
static std::string unread;

static bool take_in() {
  char part[4096];
  const ssize_t n = ::read(told, part, sizeof part);
  if (n > 0) unread.append(part, size_t(n));
  return n > 0;
}

void open_ears() {
  std::FILE* const pipe = ::popen(listener, "r");  // it goes when this program does
  told = pipe ? ::fileno(pipe) : -1;
  // Read while the pipe still blocks, so this waits for the listener. Afterwards heard must not
  // wait, hence O_NONBLOCK below.
  while (!unread.ends_with("ready\n"))
    if (!take_in()) throw std::runtime_error("there is no accessibility bus to listen to");
  unread.clear();
  ::fcntl(told, F_SETFL, O_NONBLOCK);
}

std::vector<std::string> heard() {
  while (take_in()) {}
  std::vector<std::string> lines;
  // Gives whole lines and keeps the rest: of "focus A\nfoc", "focus A" goes out and "foc" waits
  // for its end.
  for (size_t end = unread.find('\n'); end != unread.npos; end = unread.find('\n')) {
    lines.push_back(unread.substr(0, end));
    unread.erase(0, end + 1);
  }
  return lines;
}

std::vector<std::string> read_all() {
  QProcess reader;
  reader.setProcessChannelMode(QProcess::ForwardedErrorChannel);
  reader.start(listener, {"--all"});
  // Blocking until the process ends would leave its questions to this program unanswered, and
  // neither would get on.
  while (reader.state() != QProcess::NotRunning)  // and answer what it asks
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  std::vector<std::string> lines;
  while (reader.canReadLine()) lines.push_back(reader.readLine().trimmed().toStdString());
  return lines;
}

}  // namespace tour
