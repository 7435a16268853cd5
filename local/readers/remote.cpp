/*
 * Lets another process plug and unplug readers by lines of text through two named pipes in the
 * data folder. A thread waits for the lock on the first pipe, plugs the readers asked for at the
 * start, then reads commands letter by letter and writes a line in reply to each. An eventfd wakes
 * it to stop.
 */
#include "local/readers/remote.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <iostream>

#include "core/base/files.h"

namespace local {
namespace {

constexpr std::chrono::milliseconds breath{100};  // between tries for the lock

// At both ends, so that it neither waits for the other side nor ends with it.
int open_pipe(const std::filesystem::path& path) {
  if (::mkfifo(path.c_str(), 0600) != 0 && errno != EEXIST) throw core::FileError(errno, path);
  const int pipe = ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  if (pipe < 0) throw core::FileError(errno, path);
  return pipe;
}

}  // namespace

Remote::Remote(Hub& hub, const std::filesystem::path& data_folder, std::vector<std::string> plugged_at_start)
    : hub_(hub) {
  for (const std::string& kind : plugged_at_start) reader_kind(kind);  // a wrong name ends the start
  core::make_private_folder(data_folder);
  in_ = open_pipe(data_folder / "readers-in");
  out_ = open_pipe(data_folder / "readers-out");
  end_ = ::eventfd(0, EFD_CLOEXEC);
  thread_ = std::jthread([this, kinds = std::move(plugged_at_start)](const core::Stop& stop) { listen(kinds, stop); });
}

Remote::~Remote() {
  // The thread sleeps in poll without a time limit, so the stop request needs the eventfd to be
  // noticed. Assigning an empty thread joins it, and only then may the descriptors be closed.
  thread_.request_stop();
  ::eventfd_write(end_, 1);
  thread_ = {};
  for (const int each : {in_, out_, end_}) ::close(each);
}

void Remote::listen(const std::vector<std::string>& kinds, const core::Stop& stop) {
  for (; ::flock(in_, LOCK_EX | LOCK_NB) != 0; ::poll(nullptr, 0, breath.count()))  // the other may be about to end
    if (stop.stop_requested()) return;
  // Both "ok " and "no " are three characters long, so substr(3) leaves just the message.
  for (const std::string& kind : kinds) std::cout << answer("plug " + kind).substr(3) << std::flush;

  std::string line;
  // The pipe is emptied before the first poll, and a line that has come in part stays in `line`
  // until its end arrives.
  for (pollfd sources[]{{in_, POLLIN, 0}, {end_, POLLIN, 0}}; !stop.stop_requested(); ::poll(sources, 2, -1)) {
    for (char letter; ::read(in_, &letter, 1) == 1;) {
      if (letter != '\n') {
        line += letter;
        continue;
      }
      const std::string reply = answer(std::exchange(line, {}));
      if (::write(out_, reply.data(), reply.size()) < 0) return;
    }
  }
}

std::string Remote::answer(const std::string& line) try {
  const std::string kind = line.substr(line.find(' ') + 1);
  if (line.starts_with("plug ")) {
    hub_.plug(kind);
    return "ok " + kind + " is plugged in; its files lie in " + (hub_.folder / kind / "main").string() + '\n';
  }
  if (!line.starts_with("unplug ")) return "no plug KIND, or unplug KIND\n";
  hub_.unplug(kind);
  return "ok " + kind + " is unplugged\n";
} catch (const std::exception& failure) { return std::string("no ") + failure.what() + '\n'; }

}  // namespace local
