#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/clock.h"
#include "core/base/error.h"
#include "core/base/stop.h"

namespace net {

// There is no answer, or it broke off: no connection, TLS, a time-out, a request that cannot be sent.
struct Error : core::Failure {
  explicit Error(std::string text)
      : Failure({core::ErrorCategory::unavailable, std::move(text), {}, core::Cause::unreachable}) {}
};
struct TooLarge : Error {  // an answer, for whoever has asked
  using Error::Error;
};

struct Header {
  std::string name, value;
  bool is(std::string_view other) const;  // names have no case
  bool is_readable() const;               // the value is printable ASCII
  bool operator==(const Header&) const = default;
};

// In the order of the message; a name may stand more than once.
struct Headers : std::vector<Header> {
  using vector::vector;
  const std::string* find(std::string_view name) const;  // the first value; null without one that is readable
};

struct Request {
  std::string method = "GET", url;
  Headers headers;
  std::string body;
  // Makes a header that must never go out twice, such as a proof. Asked again, on the thread that sends, when a kept
  // connection turns out dead and the request is made anew.
  std::function<Header()> single_use;
  bool takes_gzip = false;        // for the answer, whose body comes unpacked
  bool may_arrive_twice = false;  // though it is a change without an idempotency key
};

struct Options {
  int max_redirects = 0;  // only GET follows; another host gets none of the request's headers
  bool https_only = false;
  core::Clock::Time connect{10'000}, silence{60'000};  // `silence`: the longest time without a byte moved
  std::string ca_file;                                 // trusted instead of the system's authorities
};

// Whether this computer speaks with `peer` from another address than `own` now. Then it has changed its network, and
// what goes into connections of the old one is lost.
bool has_moved(std::string_view own, const char* peer);

struct Exchange;
struct NetworkThread;
struct Url;

inline constexpr std::size_t largest_body = 256u << 20;  // of an answer that nobody expects to be small

// An answer whose head has arrived. Its request is closed when it goes.
class Response {
 public:
  int status = 0;
  Headers headers;

  bool ok() const { return status >= 200 && status < 300; }
  // The bytes that have arrived since the last call; waits for some. None at the end of the body. Without a `silence`
  // of its own, as a stream of events has, a body that only drips is given up too.
  std::optional<std::string> next(const core::Stop& stop, core::Clock::Time silence = {});
  // The whole body. Throws TooLarge when it is larger than `limit`, at once where the head tells. Of one that was
  // packed counts what it unpacks to.
  std::string all(const core::Stop& stop, std::size_t limit = largest_body);

 private:
  friend class Client;
  std::shared_ptr<Exchange> exchange_;
  core::Clock::Time silence_{}, waited_{};
  std::size_t came_ = 0;  // bytes while it `waited_`
};

// The one thread that speaks with the network, and the connections that all clients share. What is under way when it
// goes ends with an Error.
class Network {
 public:
  explicit Network(const core::Clock& clock);
  ~Network();
  Network(const Network&) = delete;
  Network& operator=(const Network&) = delete;

 private:
  friend class Client;
  std::unique_ptr<NetworkThread> thread_;
};

class Client {
 public:
  Client(Network& network, Options options = {}) : network_(&network), options_(std::move(options)) {}

  // Returns when the head of the answer is there, whatever its status. Throws Error and core::Cancelled.
  Response send(Request request, const core::Stop& stop) const;

  Client following(int max_redirects, bool https_only) const;  // these two: the same otherwise
  Client waiting(core::Clock::Time longest) const;             // for a connection, and for each next byte

 private:
  Response send_to(const Url& url, Request& request, const core::Stop& stop, bool is_anew = false) const;

  Network* network_;
  Options options_;
};

}  // namespace net
