/*
 * Puts one question at a time to a helper program over a socket, and shares memory with it for
 * pictures. `ask` keeps the question and sends it, starting the program if there is no socket.
 * `receive` gathers the answer, which begins with its length. If the program ends first, the
 * question is sent once more to a new one, then answered with nothing.
 */
#include "app/shell/pdf_process.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QFile>
#include <csignal>
#include <cstring>
#include <thread>
#include <utility>

namespace shell {
namespace {

constexpr std::size_t most_bytes = 1 << 28;  // of an answer
constexpr std::size_t at_once = 1 << 18;     // the window goes on between

constexpr std::chrono::milliseconds long_time{500};

}  // namespace

PdfProcess::PdfProcess(std::filesystem::path file, std::function<void()> late) : file_(std::move(file)) {
  patience_.setSingleShot(true);
  patience_.setInterval(long_time);
  QObject::connect(&patience_, &QTimer::timeout, std::move(late));
}

// Its size is sealed: the other process can't take it away under the eyes of this one.
PdfProcess::Shared::Shared() : file(::memfd_create("page", MFD_CLOEXEC | MFD_ALLOW_SEALING)) {
  // The size must be set before it is sealed. Reading a mapped page beyond a shortened file would
  // end this program with SIGBUS. Writing stays allowed, as the pictures arrive this way.
  if (::ftruncate(file, pdf::shared_bytes) != 0 || ::fcntl(file, F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_SEAL) != 0) return;
  void* const mapped = ::mmap(nullptr, pdf::shared_bytes, PROT_READ, MAP_SHARED, file, 0);
  if (mapped != MAP_FAILED) memory = static_cast<unsigned char*>(mapped);
}

PdfProcess::Shared::~Shared() {
  if (memory) ::munmap(memory, pdf::shared_bytes);
  if (file >= 0) ::close(file);
}

void PdfProcess::ask(const pdf::Question& question, Answer answer) {
  question_ = question;
  answer_ = std::move(answer);
  is_second_try_ = false;
  // Not started again for a second try, so the time counts from the question.
  patience_.start();
  send();
}

void PdfProcess::give_up() {
  answer_ = {};
  end();
}

void PdfProcess::start() {
  int ends[2];
  // `receive` then fails on socket -1 as if the process had ended. It runs from the event loop, so
  // no answer comes while `ask` is still running.
  if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)  // too many files are open
    return QTimer::singleShot(0, &patience_, [this] { receive(); });
  socket_ = ends[0];
  std::string program = QFile::encodeName(QCoreApplication::applicationDirPath() + "/quarrendel-pdf").toStdString();
  std::string file = file_.string();
  char* const arguments[] = {program.data(), file.data(), nullptr};
  // The program gets the socket as 0 and the shared memory as 3, keeps 1 and 2, and loses all from
  // 4 up.
  posix_spawn_file_actions_t files;
  ::posix_spawn_file_actions_init(&files);
  ::posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
  ::posix_spawn_file_actions_adddup2(&files, shared_.file, STDERR_FILENO + 1);
  ::posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 2);
  if (::posix_spawn(&process_, program.c_str(), &files, nullptr, arguments, environ) != 0) process_ = 0;
  ::posix_spawn_file_actions_destroy(&files);
  ::close(ends[1]);
  arrival_.reset(new QSocketNotifier(socket_, QSocketNotifier::Read));
  QObject::connect(arrival_.get(), &QSocketNotifier::activated, arrival_.get(), [this] { receive(); });
}

void PdfProcess::end() {
  // `deleteLater` leaves the notifier alive for a while, and it must not watch a number that is
  // closed or used anew.
  if (arrival_) arrival_->setEnabled(false);
  arrival_.reset();
  received_.clear();
  if (socket_ >= 0) ::close(std::exchange(socket_, -1));
  // Signalling process 0 would kill this program's own group.
  if (process_ == 0) return;
  ::kill(process_, SIGKILL);
  // It may wait for a disk that has stalled, which is not for the window to do.
  std::thread([process = std::exchange(process_, 0)] { ::waitpid(process, nullptr, 0); }).detach();
}

void PdfProcess::send() {
  if (socket_ < 0) start();
  ::send(socket_, &question_, sizeof question_, MSG_NOSIGNAL);  // if nobody is there, `receive` learns of it
}

void PdfProcess::receive() {
  const std::size_t before = received_.size();
  received_.resize(before + at_once);
  const ssize_t got = ::recv(socket_, received_.data() + before, at_once, MSG_DONTWAIT);
  if (got < 0 && (errno == EAGAIN || errno == EINTR)) return received_.resize(before);
  received_.resize(before + std::size_t(std::max<ssize_t>(got, 0)));

  std::uint32_t size = 0;
  const bool is_told = received_.size() >= sizeof size;
  if (is_told) std::memcpy(&size, received_.data(), sizeof size);
  const bool is_too_costly = is_told && size > most_bytes;
  if (got > 0 && !is_too_costly) {
    // A told size of 1000 needs 1004 bytes with the length itself; until then the parts are kept.
    if (!is_told || received_.size() < sizeof size + size) return;
    std::string bytes = std::exchange(received_, {}).substr(sizeof size, size);
    patience_.stop();
    // Taken out before the call, as the callback may ask the next question or destroy this object.
    if (Answer asked = std::exchange(answer_, {})) asked(std::move(bytes));
    return;
  }
  // Whoever ended it without a word may have been somebody outside, once.
  const bool tries_again = answer_ && !is_too_costly && !std::exchange(is_second_try_, true);
  if (tries_again) return end(), send();
  Answer asked = std::exchange(answer_, {});
  end();
  if (asked) asked({});
}

}  // namespace shell
