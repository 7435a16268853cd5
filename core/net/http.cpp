#include "core/net/http.h"

#include <curl/curl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/base/guarded.h"
#include "core/base/version.h"
#include "core/net/url.h"

namespace net {
namespace {

using core::Clock;
using core::Stop;

constexpr std::size_t most_unread = 256 << 10;  // beyond it, receiving pauses
constexpr int most_unsent = 128 << 10;          // in the system's buffer of a connection
constexpr std::size_t least_moved = 10'000;     // bytes of a body; fewer in the time of the longest silence are a drip

// Milliseconds without a sign that what was sent has arrived, as when the computer has just left its network. Then it
// goes out once more on a new connection.
constexpr unsigned longest_unheard = 15'000;

const std::string user_agent = "quarrendel-core/" + std::string(core::program_version);

std::string in_seconds(Clock::Time time) { return std::to_string(time.count() / 1000) + " s"; }

}  // namespace

// One request and its answer. The network thread works on it and shows what has changed in `state`, for which the
// caller waits. It does so once for all that came together: each change wakes the caller.
struct Transfer {
  struct State {
    bool is_connected = false, is_answered = false, is_ended = false;
    std::string failure;    // why it ended too early
    bool is_spent = false;  // it ended where libcurl would have sent it once more
    int status = 0;
    Headers headers;
    std::string unread;
    bool is_full = false;  // receiving pauses until `unread` is taken
  };

  explicit Transfer(const Clock& clock) : clock(clock) {}
  ~Transfer() { release(); }

  void release() {
    curl_easy_cleanup(curl);
    curl_slist_free_all(lines);
    curl = nullptr;
    lines = nullptr;
  }

  bool has_kept_connection() const {
    long made = 0;
    curl_easy_getinfo(curl, CURLINFO_NUM_CONNECTS, &made);
    return !made;
  }

  void touch() {
    moved = clock.now();
    is_changed = true;
  }

  void show(State& to) {
    to.is_connected = is_connected;
    to.is_spent = is_spent;
    if (status && !to.is_answered) {
      to.is_answered = true;
      to.status = status;
      to.headers = std::move(headers);
    }
    if (to.unread.empty())
      to.unread.swap(received);
    else
      to.unread += received;
    received.clear();
    if (is_full || to.unread.size() >= most_unread) to.is_full = is_full = true;
    is_changed = false;
  }

  const Clock& clock;
  core::Guarded<State> state;
  std::atomic<Clock::Time> moved{};  // when a byte last went either way

  // The network thread's, once the request has been handed to it.
  CURL* curl = nullptr;
  curl_slist* lines = nullptr;
  char error[CURL_ERROR_SIZE] = "";
  bool is_changed = false, is_connected = false, is_full = false;
  bool is_single_use = false, is_spent = false;
  int status = 0;  // of the answer, once its head is complete
  Headers headers;
  std::string received;
  std::string outgoing;
  std::size_t sent = 0;  // bytes of `outgoing` that libcurl has taken
};

struct NetworkThread {
  struct Command {
    enum { start, resume, end } what;
    std::shared_ptr<Transfer> transfer;
  };
  struct Inbox {
    std::vector<Command> commands;
    bool is_closing = false;
  };

  explicit NetworkThread(const Clock& clock) : clock(clock), multi(curl_multi_init()) {
    // Otherwise a burst of requests closes most of its connections again.
    curl_multi_setopt(multi, CURLMOPT_MAXCONNECTS, 256L);
    thread = std::thread([this] { run(); });
  }

  ~NetworkThread() {
    inbox.lock()->is_closing = true;
    curl_multi_wakeup(multi);
    thread.join();
    curl_multi_cleanup(multi);
  }

  void post(Command command) {
    auto box = inbox.lock();  // also while waking: whoever gets it next may end the thread
    box->commands.push_back(std::move(command));
    curl_multi_wakeup(multi);
  }

  void run() {
    for (;;) {
      Inbox arrived;
      {
        auto lock = inbox.lock();
        arrived.is_closing = lock->is_closing;
        arrived.commands.swap(lock->commands);
      }
      for (Command& command : arrived.commands) carry_out(command);
      if (arrived.is_closing) break;

      int running = 0, left = 0;
      curl_multi_perform(multi, &running);
      while (CURLMsg* message = curl_multi_info_read(multi, &left)) {
        if (message->msg != CURLMSG_DONE) continue;
        const CURLcode code = message->data.result;
        const Transfer& transfer = *active.at(message->easy_handle);
        const bool is_unsent = code == CURLE_SEND_ERROR || (code == CURLE_ABORTED_BY_CALLBACK && !transfer.is_spent);
        if (is_unsent && begin_again(message->easy_handle)) continue;
        end(message->easy_handle, code == CURLE_OK ? "" : *transfer.error ? transfer.error : curl_easy_strerror(code));
      }
      for (auto& [curl, transfer] : active)
        if (transfer->is_changed) transfer->show(*transfer->state.lock());
      curl_multi_poll(multi, nullptr, 0, 60'000, nullptr);
    }
    while (!active.empty()) end(active.begin()->first, "the program is ending");
  }

  void carry_out(Command& command) {
    CURL* curl = command.transfer->curl;
    if (command.what == Command::start) {
      active.emplace(curl, std::move(command.transfer));
      curl_multi_add_handle(multi, curl);
    } else if (!active.contains(curl)) {
      return;  // it has ended meanwhile
    } else if (command.what == Command::resume) {
      command.transfer->is_full = false;
      curl_easy_pause(curl, CURLPAUSE_CONT);
    } else {
      end(curl, "the request was given up");
    }
  }

  // For a kept connection of a network that the computer has left, or one that the other side closed while the body
  // went out; libcurl sees to the other cases.
  bool begin_again(CURL* curl) {
    Transfer& transfer = *active.at(curl);
    if (!transfer.has_kept_connection() || transfer.status) return false;
    curl_multi_remove_handle(multi, curl);
    transfer.sent = 0;
    curl_easy_setopt(curl, CURLOPT_FRESH_CONNECT, 1L);
    curl_multi_add_handle(multi, curl);
    return true;
  }

  void end(CURL* curl, std::string failure) {
    curl_multi_remove_handle(multi, curl);
    auto transfer = std::move(active.extract(curl).mapped());
    transfer->release();
    auto state = transfer->state.lock();
    transfer->show(*state);
    state->failure = std::move(failure);
    state->is_ended = true;
  }

  const Clock& clock;
  CURLM* multi;
  core::Guarded<Inbox> inbox;
  std::unordered_map<CURL*, std::shared_ptr<Transfer>> active;  // the thread's own
  std::thread thread;
};

// The caller's side of a transfer. When it goes, the network thread takes the transfer apart.
struct Exchange {
  Exchange(NetworkThread& thread, std::shared_ptr<Transfer> started) : thread(thread), transfer(std::move(started)) {
    thread.post({NetworkThread::Command::start, transfer});
  }
  ~Exchange() {
    if (!transfer->state.lock()->is_ended) thread.post({NetworkThread::Command::end, transfer});
  }
  void resume() { thread.post({NetworkThread::Command::resume, transfer}); }

  NetworkThread& thread;
  const std::shared_ptr<Transfer> transfer;
};

namespace {

// What libcurl calls on the network thread. These functions only note.

// Comes before each time that the request goes out.
int on_connected(void* of, char* peer, char* own, int, int) {
  auto& transfer = *static_cast<Transfer*>(of);
  transfer.touch();
  transfer.is_spent = transfer.is_single_use && transfer.is_connected;
  if (!transfer.is_spent && transfer.has_kept_connection() && has_moved(own, peer)) return CURL_PREREQFUNC_ABORT;
  transfer.is_connected = true;
  return transfer.is_spent ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
}

std::size_t on_upload(char* to, std::size_t, std::size_t room, void* of) {
  auto& transfer = *static_cast<Transfer*>(of);
  transfer.moved = transfer.clock.now();
  const std::size_t size = transfer.outgoing.copy(to, room, transfer.sent);
  transfer.sent += size;
  return size;
}

// A kept connection that the other side had closed: the same bytes go out once more on a new one.
int on_rewind(void* of, curl_off_t offset, int origin) {
  if (origin != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
  auto& transfer = *static_cast<Transfer*>(of);
  transfer.sent = static_cast<std::size_t>(offset);
  return CURL_SEEKFUNC_OK;
}

std::size_t on_header(char* text, std::size_t, std::size_t size, void* of) {
  auto& transfer = *static_cast<Transfer*>(of);
  transfer.is_changed = true;        // and nothing counts as moved: a head could go on line by line for minutes
  if (transfer.status) return size;  // what follows the body
  std::string_view line(text, size);
  while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);

  if (line.starts_with("HTTP/")) {
    transfer.headers.clear();
  } else if (auto colon = line.find(':'); colon != line.npos) {
    std::string_view value = line.substr(colon + 1);
    value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
    value = value.substr(0, value.find_last_not_of(" \t") + 1);
    transfer.headers.push_back({std::string(line.substr(0, colon)), std::string(value)});
  } else if (line.empty()) {
    long status = 0;
    curl_easy_getinfo(transfer.curl, CURLINFO_RESPONSE_CODE, &status);
    if (status < 200) return size;  // "100 Continue"
    transfer.status = static_cast<int>(status);
  }
  return size;
}

std::size_t on_body(char* bytes, std::size_t, std::size_t size, void* of) {
  auto& transfer = *static_cast<Transfer*>(of);
  if (transfer.received.size() >= most_unread) transfer.is_full = true;
  if (transfer.is_full) return CURL_WRITEFUNC_PAUSE;
  transfer.touch();
  transfer.received.append(bytes, size);
  return size;
}

// The system's buffer would take several megabytes at once, and a slow line be silent for minutes while they leave.
int on_socket(void*, curl_socket_t socket, curlsocktype) {
  setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most_unsent, sizeof most_unsent);
  setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &longest_unheard, sizeof longest_unheard);
  return CURL_SOCKOPT_OK;
}

void add_headers(Transfer& transfer, const Request& request, bool has_body) {
  auto add = [&](const std::string& line) { transfer.lines = curl_slist_append(transfer.lines, line.c_str()); };
  Headers headers = request.headers;
  if (request.single_use) headers.push_back(request.single_use());
  for (const auto& [name, value] : headers) {
    constexpr std::string_view separators = "()<>@,;:\\\"/[]?={} \t";
    if (name.empty() ||
        std::ranges::any_of(name, [&](char c) { return c <= ' ' || c > '~' || separators.contains(c); }))
      throw Error("invalid header name");
    if (value.find_first_of(std::string_view("\r\n\0", 3)) != value.npos) throw Error("invalid header value");
    add(value.empty() ? name + ";" : name + ": " + value);
  }
  if (!has_body) return;
  add("Expect:");
  if (!request.headers.find("Content-Type")) add("Content-Type:");
}

// Whether it does no harm when the other side gets the request twice.
bool is_repeatable(const Request& request) {
  return (request.method != "POST" && request.method != "PATCH") || request.headers.find("Idempotency-Key") ||
         request.may_arrive_twice;
}

void prepare(Transfer& transfer, const Url& url, Request& request, const Options& options) {
  const bool has_body =
      !request.body.empty() || request.method == "POST" || request.method == "PUT" || request.method == "PATCH";
  add_headers(transfer, request, has_body);

  CURL* curl = transfer.curl = curl_easy_init();
  auto set = [curl](CURLoption option, auto value) { curl_easy_setopt(curl, option, value); };
  set(CURLOPT_URL, url.text().c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  if (url.is_loopback()) set(CURLOPT_PROXY, "");
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);  // a proxy's own answer is not the one asked for
  set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
  set(CURLOPT_SSLVERSION, long{CURL_SSLVERSION_TLSv1_2});
  if (!options.ca_file.empty()) set(CURLOPT_CAINFO, options.ca_file.c_str());
  set(CURLOPT_USERAGENT, user_agent.c_str());
  set(CURLOPT_HTTPHEADER, transfer.lines);
  if (request.takes_gzip) set(CURLOPT_ACCEPT_ENCODING, "gzip");
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // else the program's end waits for name look-ups
  set(CURLOPT_ERRORBUFFER, transfer.error);
  set(CURLOPT_SOCKOPTFUNCTION, on_socket);
  set(CURLOPT_PREREQFUNCTION, on_connected);
  set(CURLOPT_PREREQDATA, &transfer);
  set(CURLOPT_HEADERFUNCTION, on_header);
  set(CURLOPT_HEADERDATA, &transfer);
  set(CURLOPT_WRITEFUNCTION, on_body);
  set(CURLOPT_WRITEDATA, &transfer);
  if (has_body) {
    set(CURLOPT_POST, 1L);
    set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
    set(CURLOPT_READFUNCTION, on_upload);
    set(CURLOPT_READDATA, &transfer);
    set(CURLOPT_SEEKFUNCTION, on_rewind);
    set(CURLOPT_SEEKDATA, &transfer);
  }
  if (!is_repeatable(request)) {
    // A kept connection that was dead looks like one that lost the answer, and in both cases the request is repeated.
    // On a connection of its own it goes out once.
    set(CURLOPT_FRESH_CONNECT, 1L);
    set(CURLOPT_FORBID_REUSE, 1L);
  }
  if (request.method != (has_body ? "POST" : "GET")) set(CURLOPT_CUSTOMREQUEST, request.method.c_str());

  transfer.is_single_use = static_cast<bool>(request.single_use);
  transfer.outgoing = request.single_use ? request.body : std::move(request.body);
}

}  // namespace

bool has_moved(std::string_view own, const char* peer) {
  const addrinfo numeric{.ai_flags = AI_NUMERICHOST, .ai_socktype = SOCK_DGRAM};
  addrinfo* to = nullptr;
  if (getaddrinfo(peer, "9", &numeric, &to)) return false;
  const int way = socket(to->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);  // which sends nothing
  sockaddr_storage from{};
  auto* const address = reinterpret_cast<sockaddr*>(&from);
  socklen_t size = sizeof from;
  char now[NI_MAXHOST] = "";
  const bool is_known = !connect(way, to->ai_addr, to->ai_addrlen) && !getsockname(way, address, &size) &&
                        !getnameinfo(address, size, now, sizeof now, nullptr, 0, NI_NUMERICHOST);
  close(way);
  freeaddrinfo(to);
  return is_known && own != now;
}

bool Header::is(std::string_view other) const { return core::is_same_ascii(name, other); }

bool Header::is_readable() const {
  return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

const std::string* Headers::find(std::string_view name) const {
  auto at = std::ranges::find_if(*this, [&](const Header& header) { return header.is(name); });
  return at == end() || !at->is_readable() ? nullptr : &at->value;
}

Network::Network(const Clock& clock) {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (ready != CURLE_OK) throw Error(curl_easy_strerror(ready));
  thread_ = std::make_unique<NetworkThread>(clock);
}

Network::~Network() = default;

Response Client::send(Request request, const Stop& stop) const {
  for (int left = options_.max_redirects;; --left) {
    auto url = Url::parse(request.url);
    if (!url) throw Error("invalid URL: " + url.error());
    if (url->scheme != "https" && (options_.https_only || url->scheme != "http"))
      throw Error("URL scheme is not allowed");
    url->fragment.reset();

    core::check(stop);  // else the request would be on its way before the first wait ends it
    Response response = send_to(*url, request, stop);
    const std::string* target = response.headers.find("Location");
    const bool is_redirect = response.status / 100 == 3 && response.status != 304 && target && request.method == "GET";
    if (!is_redirect || !options_.max_redirects) return response;
    if (!left) throw Error("too many redirects");

    auto next = url->join(*target);
    if (!next) throw Error("invalid redirect: " + next.error());
    if (next->origin() != url->origin()) request.headers.clear(), request.single_use = {};
    request.url = next->text();
  }
}

Client Client::waiting(core::Clock::Time longest) const {
  Client client = *this;
  client.options_.connect = client.options_.silence = longest;
  return client;
}

Client Client::following(int max_redirects, bool https_only) const {
  Client client = *this;
  client.options_.max_redirects = max_redirects;
  client.options_.https_only = https_only;
  return client;
}

Response Client::send_to(const Url& url, Request& request, const Stop& stop, bool is_anew) const {
  NetworkThread& thread = *network_->thread_;
  auto fresh = std::make_shared<Transfer>(thread.clock);
  prepare(*fresh, url, request, options_);
  if (is_anew) curl_easy_setopt(fresh->curl, CURLOPT_FRESH_CONNECT, 1L);
  const auto started = thread.clock.now();
  const auto exchange = std::make_shared<Exchange>(thread, std::move(fresh));
  Transfer& transfer = *exchange->transfer;

  Response response;
  bool is_spent = false;
  {
    auto state = transfer.state.lock();
    while (!state->is_answered) {
      const bool was_connected = state->is_connected;
      auto deadline = [&] {
        return state->is_connected ? transfer.moved.load() + options_.silence : started + options_.connect;
      };
      const bool in_time = state.wait_until(thread.clock, deadline(), stop, [&] {
        return state->is_answered || state->is_ended || state->is_connected != was_connected;
      });
      if (state->is_answered) break;
      is_spent = state->is_ended && state->is_spent && !is_anew;
      if (is_spent) break;
      if (state->is_ended) throw Error(state->failure);
      if (!in_time && deadline() <= thread.clock.now())
        throw Error(was_connected ? "nothing moved for " + in_seconds(options_.silence)
                                  : "no connection within " + in_seconds(options_.connect));
    }
    response.status = state->status;
    response.headers = std::move(state->headers);
  }
  if (is_spent) return send_to(url, request, stop, true);
  response.silence_ = options_.silence;
  response.exchange_ = exchange;
  return response;
}

std::optional<std::string> Response::next(const Stop& stop, Clock::Time silence) {
  const Clock& clock = exchange_->transfer->clock;
  const bool may_drip = silence != Clock::Time{};
  if (!may_drip) silence = silence_;
  const auto started = clock.now();
  std::string piece;
  bool resumes = false;
  {
    auto state = exchange_->transfer->state.lock();
    if (!state.wait_until(clock, started + silence, stop, [&] { return !state->unread.empty() || state->is_ended; }))
      throw Error("nothing moved for " + in_seconds(silence));
    if (state->unread.empty()) {
      if (!state->failure.empty()) throw Error(state->failure);
      return std::nullopt;
    }
    piece.swap(state->unread);
    resumes = std::exchange(state->is_full, false);
  }
  if (resumes) exchange_->resume();
  waited_ += clock.now() - started;
  came_ += piece.size();
  if (waited_ >= silence) {
    if (came_ < least_moved && !may_drip) throw Error("next to nothing moved for " + in_seconds(silence));
    waited_ = {}, came_ = 0;
  }
  return piece;
}

std::string Response::all(const Stop& stop, std::size_t limit) {
  const auto expect = [&](std::uint64_t size, std::size_t most) {
    if (size > most) throw TooLarge("the answer is larger than " + std::to_string(limit) + " bytes");
  };
  if (const std::string* length = headers.find("Content-Length"))
    expect(core::read_number<std::uint64_t>(*length).value_or(0), limit);
  std::string body;
  while (auto piece = next(stop)) {
    expect(piece->size(), limit - body.size());
    if (body.empty())
      body = std::move(*piece);
    else
      body += *piece;
  }
  return body;
}

}  // namespace net
