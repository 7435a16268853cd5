/*
 * Serves HTTP/1.1, also over TLS, with one thread that accepts and one for each connection.
 * `serve` makes a `Visit` for each request, reads its head and calls the script, which reads the
 * body and answers through it. Bytes that came early wait in `unread`, so the next request starts
 * where the last one ended; for that, the body must have been read to its end. A lost connection
 * is thrown as `Closed` from within the script and ends up in `serve`.
 */
#include "local/http_server.h"

#include <arpa/inet.h>
#include <libdeflate.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <memory>
#include <stdexcept>

namespace local {

constexpr std::size_t packed_from = 1000;  // bytes

// The output starts as large as the bound for this input, so that one call is enough, and is then
// cut to what was written. Level 1 favours speed over size.
static std::string gzip(std::string_view bytes) {
  const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> packer(
      libdeflate_alloc_compressor(1), libdeflate_free_compressor);
  std::string packed(libdeflate_gzip_compress_bound(packer.get(), bytes.size()), '\0');
  packed.resize(libdeflate_gzip_compress(packer.get(), bytes.data(), bytes.size(), packed.data(), packed.size()));
  return packed;
}

struct Closed {};  // the connection; no fault, so no std::exception

struct Visit::Line {
  int socket;
  SSL* tls = nullptr;
  std::string unread = {};
  std::atomic<bool> is_ended = false;
  std::thread thread = {};

  void receive() {
    char bytes[64 << 10];
    const auto size = tls ? SSL_read(tls, bytes, sizeof bytes) : recv(socket, bytes, sizeof bytes, 0);
    if (size <= 0) throw Closed();
    unread.append(bytes, size);
  }

  void send(std::string_view bytes) {
    while (!bytes.empty()) {
      // `SSL_write` takes its size as an int, so TLS gets pieces of at most 1 MiB; the loop also
      // covers a send that took only a part.
      const auto size =
          tls ? SSL_write(tls, bytes.data(), static_cast<int>(std::min<std::size_t>(bytes.size(), 1 << 20)))
              : ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (size <= 0) throw Closed();
      bytes.remove_prefix(size);
    }
  }

  std::string take(std::size_t size) {
    std::string taken = unread.substr(0, size);
    unread.erase(0, size);
    return taken;
  }

  std::string take_line() {
    std::size_t end;
    while ((end = unread.find("\r\n")) == unread.npos) receive();
    std::string line = take(end);
    take(2);
    return line;
  }
};

std::string Visit::header(std::string_view name) const {
  const std::string* value = headers.find(name);
  return value ? *value : "";
}

// Splits `GET /a?b=1 HTTP/1.1` at the first and last blank into GET, /a and b=1. False means a
// line it cannot read, and `serve` then closes without an answer. At the end `left_` holds the
// size of the body or of its first chunk.
bool Visit::read_head() {
  std::string line = line_.take_line();
  const auto first = line.find(' '), last = line.rfind(' ');
  if (first == last) return false;
  method = line.substr(0, first);
  path = line.substr(first + 1, last - first - 1);
  if (auto mark = path.find('?'); mark != path.npos) {
    query = path.substr(mark + 1);
    path.resize(mark);
  }
  while (!(line = line_.take_line()).empty()) {
    const auto colon = line.find(':');
    if (colon == line.npos) return false;
    const auto value = line.find_first_not_of(' ', colon + 1);
    headers.push_back({line.substr(0, colon), value == line.npos ? "" : line.substr(value)});
  }
  is_chunked_ = header("Transfer-Encoding") == "chunked";
  if (is_chunked_)
    read_chunk_size();
  else
    left_ = std::strtoull(header("Content-Length").c_str(), nullptr, 10);
  return true;
}

// The size is hexadecimal: 1a means 26 bytes. A size of 0 ends the body, and the line after it is
// taken as well, or the next request would begin with it.
void Visit::read_chunk_size() {
  left_ = std::strtoull(line_.take_line().c_str(), nullptr, 16);
  if (left_) return;
  is_chunked_ = false;
  line_.take_line();
}

std::string Visit::read(std::size_t at_most) {
  if (!left_) return {};
  if (line_.unread.empty()) line_.receive();
  std::string bytes = line_.take(std::min(at_most, left_));
  left_ -= bytes.size();
  // The next size is read as soon as a chunk is used up, so that between calls `left_` is 0 only
  // at the end of the whole body. `body` and `serve` rely on this.
  if (!left_ && is_chunked_) {
    line_.take_line();
    read_chunk_size();
  }
  return bytes;
}

std::string Visit::body() {
  std::string whole;
  for (std::string bytes; !(bytes = read(1 << 20)).empty();) whole += bytes;
  return whole;
}

void Visit::answer(int status, std::string_view body, const net::Headers& headers) {
  // What the script left of the body is read first, so that the connection can serve the next
  // request.
  this->body();
  is_answered_ = true;
  if (loses_answers) return void(is_closing_ = true);
  std::string text = "HTTP/1.1 " + std::to_string(status) + " Scripted\r\n";
  for (const auto& [name, value] : headers) text += name + ": " + value + "\r\n";
  std::string packed;
  if (body.size() >= packed_from && header("Accept-Encoding").contains("gzip")) {
    body = packed = gzip(body);
    text += "Content-Encoding: gzip\r\n";
  }
  if (status != 204 && status != 304) text += "Content-Length: " + std::to_string(body.size()) + "\r\n";
  text += "\r\n";
  if (method != "HEAD") text += body;
  line_.send(text);
}

void Visit::write(std::string_view bytes) {
  is_closing_ = true;
  if (!loses_answers) line_.send(bytes);
}

void Visit::wait_until_closed() {
  is_closing_ = true;
  for (;;) line_.receive();
}

HttpServer::HttpServer(Script script, ssl_ctx_st* tls, int port)
    : script_(std::move(script)), tls_(tls), listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  std::signal(SIGPIPE, SIG_IGN);  // TLS writes without MSG_NOSIGNAL
  sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  const int yes = 1, window = 64 << 10;  // small, so that a client feels when a script reads slowly
  setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
  setsockopt(listener_, SOL_SOCKET, SO_RCVBUF, &window, sizeof window);
  auto* where = reinterpret_cast<sockaddr*>(&address);
  // With port 0 the system picks one, and `getsockname` puts it into the address. The destructor
  // does not run when a constructor throws, so the socket is closed here.
  if (bind(listener_, where, size) || listen(listener_, 1024) || getsockname(listener_, where, &size)) {
    close(listener_);
    throw std::runtime_error("cannot listen on port " + std::to_string(port));
  }
  port_ = ntohs(address.sin_port);
  thread_ = std::thread([this] { accept(); });
}

// The order matters. Ending the listener wakes `accept`, and once its thread is joined, `lines_`
// no longer changes. Then the sockets are shut down, so that scripts waiting for bytes throw, and
// the threads are joined without the mutex, which `serve` needs to close its socket.
HttpServer::~HttpServer() {
  shutdown(listener_, SHUT_RDWR);
  thread_.join();
  close(listener_);
  {
    const std::lock_guard lock(mutex_);
    for (Visit::Line& line : lines_)
      if (line.socket >= 0) shutdown(line.socket, SHUT_RDWR);
  }
  for (Visit::Line& line : lines_) line.thread.join();
}

std::string HttpServer::url(std::string_view path) const {
  return (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(port_) + std::string(path);
}

void HttpServer::accept() {
  for (int socket; (socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    const std::lock_guard lock(mutex_);
    // Connections that are over are cleared away when a new one comes. A list leaves the others in
    // place, to which their threads hold references.
    lines_.remove_if([](Visit::Line& line) {
      const bool is_ended = line.is_ended;
      if (is_ended) line.thread.join();
      return is_ended;
    });
    Visit::Line& line = lines_.emplace_back(socket);
    line.thread = std::thread([this, &line] { serve(line); });
  }
}

void HttpServer::serve(Visit::Line& line) {
  try {
    if (tls_) {
      line.tls = SSL_new(tls_);
      SSL_set_fd(line.tls, line.socket);
      if (SSL_accept(line.tls) != 1) throw Closed();
    }
    bool is_open = true, is_read = true;
    while (is_open) {
      Visit visit(line);
      if (!visit.read_head()) break;
      script_(visit);
      is_read = !visit.left_;
      is_open = is_read && !visit.is_closing_;
    }
    if (line.tls) SSL_shutdown(line.tls);
    if (!is_read) {
      // As sound servers do: closing at once would reset the connection, and that can overtake the answer.
      shutdown(line.socket, SHUT_WR);
      for (char bytes[64 << 10]; recv(line.socket, bytes, sizeof bytes, 0) > 0;) continue;
    }
  } catch (const Closed&) {}
  SSL_free(line.tls);
  ERR_clear_error();
  {
    // Under the mutex and marked with -1, so that the destructor does not shut down a number that
    // the system has given to something else by then.
    const std::lock_guard lock(mutex_);
    close(line.socket);
    line.socket = -1;
  }
  line.is_ended = true;
}

}  // namespace local
