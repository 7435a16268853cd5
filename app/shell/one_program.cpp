/*
 * Sees to it that one program at a time works with a data folder, and lets a later start pass its
 * arguments to the first. A file lock decides who is first; a local socket in the same folder
 * carries the message. After the constructor, `is_first` tells which one this is: the first gets
 * arguments through `received`, another calls `hand_over`.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <QDataStream>
#include <QLocalServer>
#include <QLocalSocket>

#include "app/shell/start.h"
#include "core/base/files.h"

namespace shell {

using namespace std::chrono_literals;

// The desktop gives it to what the reader starts. On Wayland no window comes to the front without it; Qt looks for it
// there.
static constexpr char token_of_start[] = "XDG_ACTIVATION_TOKEN";

struct OneProgram::Inside {
  ~Inside() {
    // The server goes first, as its path leads through the `folder` descriptor. Closing `lock`
    // lets the next program become the first.
    server.close();
    if (lock >= 0) ::close(lock);
    if (folder >= 0) ::close(folder);
  }
  // Names of sockets are short, those of folders need not be.
  QString door() const { return QString("/proc/self/fd/%1/door").arg(folder); }

  int folder = -1, lock = -1;
  bool is_first = false;
  QLocalServer server;
  QLocalSocket socket;
};

OneProgram::OneProgram(const std::filesystem::path& data_folder) : inside_(std::make_unique<Inside>()) {
  core::make_private_folder(data_folder);
  inside_->folder = ::open(data_folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
  // Close-on-exec matters here: a program started from this one would otherwise inherit the
  // descriptor and keep the lock after this one has ended.
  inside_->lock = ::open((data_folder / "door-lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (inside_->folder < 0 || inside_->lock < 0) throw core::FileError(errno, data_folder);

  const core::SystemClock clock;
  // Each round tries the lock, then the door. If neither works, the other program is just starting
  // or ending, so it tries again for about ten seconds.
  for (const auto end = clock.now() + 10s; clock.now() < end; clock.sleep(50ms, {})) {  // it may be about to go
    inside_->is_first = ::flock(inside_->lock, LOCK_EX | LOCK_NB) == 0;
    if (inside_->is_first) break;
    inside_->socket.connectToServer(inside_->door());
    if (inside_->socket.waitForConnected(1000)) return;
  }
  // Time is up with neither lock nor connection: `hand_over` will return false.
  if (!inside_->is_first) return;

  // A program that crashed leaves its socket's file behind, and `listen` would fail on it. Whoever
  // holds the lock may remove it, as no other first program is there.
  QLocalServer::removeServer(inside_->door());
  inside_->server.listen(inside_->door());
  QObject::connect(&inside_->server, &QLocalServer::newConnection, &inside_->server, [this] {
    QLocalSocket* const other = inside_->server.nextPendingConnection();
    QObject::connect(other, &QLocalSocket::disconnected, other, &QObject::deleteLater);
    QObject::connect(other, &QLocalSocket::readyRead, other, [this, other] {
      QByteArrayList words;
      QByteArray start;
      QDataStream message(other);
      // A message may arrive in pieces. An incomplete one is rolled back, and the next `readyRead`
      // reads it from its beginning.
      message.startTransaction();
      message >> words >> start;
      if (!message.commitTransaction()) return;  // more is to come
      other->write("ok");
      if (!start.isEmpty()) qputenv(token_of_start, start);
      std::vector<std::string> arguments;
      for (const QByteArray& word : words) arguments.push_back(word.toStdString());
      if (received) received(std::move(arguments));
    });
  });
}

OneProgram::~OneProgram() = default;

// Stops listening but keeps the lock, so a program started now waits in its constructor until this
// one is gone.
void OneProgram::close() { inside_->server.close(); }

bool OneProgram::is_first() const { return inside_->is_first; }

bool OneProgram::hand_over(const std::vector<std::string>& arguments) {
  QByteArrayList words;
  for (const std::string& argument : arguments) words.push_back(QByteArray::fromStdString(argument));
  QDataStream message(&inside_->socket);
  message << words << qgetenv(token_of_start);
  // Waits up to 30 seconds for the "ok". That is written before `received` is called, so true
  // means that the arguments have arrived, not that they were acted on.
  return inside_->socket.state() == QLocalSocket::ConnectedState && inside_->socket.waitForReadyRead(30'000);
}

}  // namespace shell
