/*
 * Listens on a free port of this computer and passes bytes both ways between each client and the
 * real server, late and at a limited rate. One thread accepts connections. Each connection has two
 * more, one for each way, and each of those has a writer of its own, so that reading goes on while
 * earlier pieces are still due. Each direction keeps the time from which the line is free, shared
 * by all connections under one mutex. The destructor shuts down the sockets to wake the threads,
 * joins them, and only then closes the sockets.
 */
#pragma once
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>

namespace bench {

// A line to a server on this computer, as long as one to a real service: whatever goes along it takes its time, and no
// more than so much at once. A new connection costs a way there and back.
class SlowLine {
 public:
  static constexpr std::chrono::milliseconds one_way{20};
  // 12.5 million: a full buffer of 65,536 bytes takes about 5.2 ms.
  static constexpr double bytes_per_second = 100e6 / 8;

  explicit SlowLine(int port) : server_(port), listener_(::socket(AF_INET, SOCK_STREAM, 0)) {
    // Port 0 lets the system choose one, which getsockname() then tells.
    sockaddr_in address = here(0);
    socklen_t size = sizeof address;
    if (::bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || ::listen(listener_, 64) ||
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size))
      throw std::runtime_error("no slow line");
    port_ = ntohs(address.sin_port);
    threads_.emplace_back([this] { accept(); });
  }
  ~SlowLine() {
    {
      // accept() adds a connection under the same lock. Either it is in the list already and is
      // shut down here, or accept() sees `has_ended_` and starts no more threads. The joins come
      // after the lock is released, as the threads take it, too.
      const std::lock_guard lock(mutex_);
      has_ended_ = true;
      for (const int socket : sockets_) ::shutdown(socket, SHUT_RDWR);
      ::shutdown(listener_, SHUT_RDWR);
    }
    for (std::thread& thread : threads_) thread.join();
    for (const int socket : sockets_) ::close(socket);
    ::close(listener_);
  }
  SlowLine(const SlowLine&) = delete;

  double received() {  // bytes, by who asks
    const std::lock_guard lock(mutex_);
    return down_.bytes;
  }
  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_) + "/"; }

 private:
  using Time = std::chrono::steady_clock;
  struct Piece {
    std::string bytes;  // none: the end
    Time::time_point due;
  };
  struct Direction {
    Time::time_point is_free;
    double bytes = 0;
  };

  static sockaddr_in here(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
  }

  void accept() {
    for (int client; (client = ::accept(listener_, nullptr, nullptr)) >= 0;) {
      const int server = ::socket(AF_INET, SOCK_STREAM, 0);
      const sockaddr_in address = here(server_);
      const bool is_open = ::connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
      const std::lock_guard lock(mutex_);
      sockets_.insert(sockets_.end(), {client, server});
      if (has_ended_ || !is_open) return;
      // Two ways for the connection and one for the bytes: the first piece of a request takes 60
      // ms, later ones 20 ms.
      threads_.emplace_back([=, this] { carry(client, server, 3 * one_way, up_); });
      threads_.emplace_back([=, this] { carry(server, client, one_way, down_); });
    }
  }

  // `first` is how long the first bytes take. All connections share the line.
  void carry(int from, int to, std::chrono::milliseconds first, Direction& way) {
    std::mutex mutex;
    std::condition_variable came;
    std::deque<Piece> on_the_way;
    std::thread writer([&] {
      for (;;) {
        std::unique_lock lock(mutex);
        came.wait(lock, [&] { return !on_the_way.empty(); });
        const Piece piece = std::move(on_the_way.front());
        on_the_way.pop_front();
        lock.unlock();
        std::this_thread::sleep_until(piece.due);
        // An empty piece stands for the end or an error. As it waits in the same queue, the other
        // side hears of the end only after all bytes before it.
        if (piece.bytes.empty()) break;
        for (std::size_t sent = 0; sent < piece.bytes.size();) {
          const ssize_t count = ::send(to, piece.bytes.data() + sent, piece.bytes.size() - sent, MSG_NOSIGNAL);
          if (count <= 0) return void(::shutdown(from, SHUT_RDWR));  // nobody wants the rest
          sent += static_cast<std::size_t>(count);
        }
      }
      ::shutdown(to, SHUT_WR);
    });
    std::string buffer(64 << 10, '\0');
    for (ssize_t count = 1; count > 0;) {
      count = ::recv(from, buffer.data(), buffer.size(), 0);
      Time::time_point sent;
      {
        const std::lock_guard lock(mutex_);
        const double bytes = double(std::max<ssize_t>(count, 0));
        const std::chrono::duration<double> time(bytes / bytes_per_second);
        // Two full buffers that come at once to an idle line leave it after 5.2 and 10.5 ms, even
        // from different connections. Taking the later of the two times keeps an idle line from
        // saving up speed.
        sent = way.is_free = std::max(way.is_free, Time::now()) + std::chrono::duration_cast<Time::duration>(time);
        way.bytes += bytes;
      }
      std::this_thread::sleep_until(sent);  // so that who sends waits, too
      {
        const std::lock_guard lock(mutex);
        on_the_way.push_back({buffer.substr(0, static_cast<std::size_t>(std::max<ssize_t>(count, 0))), sent + first});
      }
      // A second piece may be due before the first, but the queue keeps their order.
      first = one_way;
      came.notify_one();
    }
    // The writer uses local variables of this function, so it has to end first.
    writer.join();
  }

  const int server_, listener_;
  int port_ = 0;
  std::mutex mutex_;
  bool has_ended_ = false;
  std::list<int> sockets_;
  std::list<std::thread> threads_;
  Direction up_, down_;
};

}  // namespace bench
