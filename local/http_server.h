#pragma once
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "core/net/http.h"

struct ssl_ctx_st;

namespace local {

// One request that came in, and the line to its client. Everything here throws once the client has gone or the server
// ends, which a script may simply let pass.
class Visit {
 public:
  std::string method, path, query;  // as they were sent, still encoded; `query` without the "?"
  net::Headers headers;

  std::string header(std::string_view name) const;  // empty when there is none
  std::string body();                               // the whole body
  std::string read(std::size_t at_most);            // what has come of the body; empty at its end

  // A sound answer, packed for who takes it so. The connection serves the next request, unless `write` was used too.
  void answer(int status, std::string_view body = {}, const net::Headers& headers = {});
  // Any bytes: broken answers, half ones, slow ones. The connection closes when the script ends.
  void write(std::string_view bytes);
  // Says nothing until the client closes.
  void wait_until_closed();
  bool loses_answers = false;  // from now on the line breaks in place of an answer, though the script has its way
  bool is_answered() const { return is_answered_ || is_closing_; }

 private:
  friend class HttpServer;
  struct Line;
  explicit Visit(Line& line) : line_(line) {}
  bool read_head();
  void read_chunk_size();

  Line& line_;
  std::size_t left_ = 0;  // bytes of the body, or of its chunk
  bool is_chunked_ = false, is_closing_ = false, is_answered_ = false;
};

// A real HTTP server on 127.0.0.1 that hands each request to a function, which says what happens. Requests of several
// connections run at the same time.
class HttpServer {
 public:
  using Script = std::function<void(Visit&)>;

  explicit HttpServer(Script script, ssl_ctx_st* tls = nullptr, int port = 0);
  ~HttpServer();  // closes all connections and waits for the scripts
  HttpServer(const HttpServer&) = delete;

  std::string url(std::string_view path = "/") const;

 private:
  void accept();
  void serve(Visit::Line& line);

  const Script script_;
  ssl_ctx_st* const tls_;
  int port_, listener_;
  std::mutex mutex_;  // of the lines' sockets
  std::list<Visit::Line> lines_;
  std::thread thread_;
};

}  // namespace local
