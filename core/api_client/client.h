#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/api_client/credential.h"
#include "core/base/clock.h"
#include "core/base/error.h"
#include "core/base/stop.h"
#include "core/json/record.h"
#include "core/json/value.h"
#include "core/model/problem.h"
#include "core/net/http.h"
#include "core/net/url.h"

namespace api_client {

// Why the service did not do what it was asked.
struct ApiError : core::Failure {
  int status = 0;  // 0: there was no answer, or it could not be read
  std::optional<model::Problem> problem;
  json::Value extra;                         // the problem's other members
  std::optional<std::uint64_t> retry_after;  // seconds
  bool is_page = false;                      // the answer is HTML, which the service never sends
  bool is_too_large = false;                 // the answer is, so it would be the next time

  static ApiError network(std::string_view text);
  static ApiError undecodable(std::string_view text);
  static ApiError refusal(int status, const net::Headers& headers = {}, std::string_view body = {});

  bool is_problem(std::string_view name) const;  // its type ends in "/problems/" and this name
  std::optional<std::string> extension_str(std::string_view member) const;
  bool is_client_error() const { return status >= 400 && status < 500; }

 private:
  using Failure::Failure;
};

struct Body {
  std::string content_type, bytes;
};
template <class T>
Body json_body(const T& record) {
  return {"application/json", json::encode(record)};
}

struct Request {
  std::string method = "GET";
  std::string address;  // path and query, see addresses.h
  std::optional<Body> body = {};
  std::optional<std::string> idempotency_key = {}, if_match = {};
  net::Headers headers = {};
  bool may_arrive_twice = false;  // see net::Request
  std::size_t largest_answer = net::largest_body;
};

// Whose answer reads as a T. One function makes each: account.h, books.h, reviews.h, ...
template <class T>
struct RequestFor : Request {};

struct Answer {
  net::Headers headers;
  std::string body;
};

template <class T>
struct Tagged {
  T value;
  std::optional<std::string> etag;  // for Request::if_match
};

// As the service has made it, for Request::if_match: what packs an answer on its way marks its tag.
std::optional<std::string> etag(const net::Headers& headers);

// Requests to the service. All of them throw ApiError and core::Cancelled, and what a credential's renewal throws. One
// that is refused for its token is repeated once with another.
class ApiClient {
 public:
  // `http` follows no redirects, since it carries credentials.
  ApiClient(net::Client http, const core::Clock& clock, net::Url base);

  // The answer to a request that succeeded. A service that asks for a wait of up to five seconds is asked once more.
  Answer send(const Request& request, const Credential& credential, const core::Stop& stop) const;

  template <class T>
  T get(std::string address, const Credential& credential, const core::Stop& stop) const {
    return ask<T>({.address = std::move(address)}, credential, stop).value;
  }
  template <class T>
  Tagged<T> ask(const Request& request, const Credential& credential, const core::Stop& stop) const {
    const Answer answer = send(request, credential, stop);
    Tagged<T> tagged;
    json::Error error;
    if (!json::decode(answer.body.empty() ? "null" : answer.body, tagged.value, error))
      throw ApiError::undecodable(error.message);
    tagged.etag = etag(answer.headers);
    return tagged;
  }
  template <class T>
  Tagged<T> ask(const RequestFor<T>& request, const Credential& credential, const core::Stop& stop) const {
    return ask<T>(static_cast<const Request&>(request), credential, stop);
  }

  // For answers that go on: returns with the head, whatever its status.
  net::Response open(const Request& request, const Credential& credential, const core::Stop& stop) const;

  net::Url url(std::string_view address) const;
  const net::Url& base() const { return base_; }
  const net::Client& http() const { return http_; }  // for addresses that the service names, without credentials

 private:
  net::Response open(const Request& request, Credential& credential, const core::Stop& stop, bool& may_repeat,
                     bool is_stream) const;

  net::Client http_;
  const core::Clock& clock_;
  net::Url base_;
};

// Seconds; 60 for a date and whatever else is no number.
std::optional<std::uint64_t> retry_after(const net::Headers& headers);

}  // namespace api_client
