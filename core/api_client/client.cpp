/*
 * Sends requests to the service and turns what comes back into an Answer or an ApiError. send()
 * calls the private open(), which adds the credential's headers, repeats the request for a nonce
 * or a new token, and returns the head; send() then reads the body and waits out one short busy
 * spell. The credential copy and may_repeat live in send() and are passed by reference, so after
 * the wait neither repeat is granted a second time. The public open() leaves the body and any
 * waiting to its caller.
 */
#include "core/api_client/client.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"

namespace api_client {
namespace {

using core::ErrorCategory;

constexpr std::uint64_t longest_wait = 5;  // seconds; a longer one is the caller's to plan

// Decides only for answers whose body is no readable problem; a decoded problem brings its own
// category.
ErrorCategory category_of(int status) {
  switch (status) {
    case 400:
    case 422: return ErrorCategory::invalid_input;
    case 401: return ErrorCategory::unauthenticated;
    case 403: return ErrorCategory::forbidden;
    case 404: return ErrorCategory::not_found;
    case 409:
    case 412:
    case 428: return ErrorCategory::conflict;
    case 429: return ErrorCategory::rate_limited;
    // Redirects get this far because the client follows none.
    case 302:
    case 303:
    case 307:
    case 511:  // the network asks its guests to sign in
    case 503: return ErrorCategory::unavailable;
    default: return ErrorCategory::internal;
  }
}

// Of an answer without the service's own words.
core::Cause cause_of(int status) {
  using enum core::Cause;
  if (status < 400) return unreadable_answer;  // leads to where one signs in to a network
  if (status == 429) return too_many_requests;
  // So 503 is service_away, 500 is service_fault and 404 is not_accepted.
  if (status >= 502 && status <= 504) return service_away;
  return status >= 500 ? service_fault : not_accepted;
}

// Lower-casing and the search within the value let "Text/HTML; charset=utf-8" match. Without the
// header the answer is not taken for a page.
bool is_page(const net::Headers& headers) {
  const std::string* type = headers.find("Content-Type");
  return type && core::lower(*type).contains("html");
}

// Compares all that follows the last marker: a type ending in "/problems/clock-skew" matches
// "clock-skew", one ending in "/problems/clock-skew/2" does not.
bool is_type(const model::Problem& problem, std::string_view name) {
  constexpr std::string_view marker = "/problems/";
  const auto at = problem.type.rfind(marker);
  return at != std::string::npos && std::string_view(problem.type).substr(at + marker.size()) == name;
}

// Works once: a service that refuses each token is not asked for ever.
Renewal take_renewal(Credential& credential) {
  // The exchange leaves an empty function in the caller's credential, so a second call finds
  // nothing to renew with.
  if (auto* bearer = std::get_if<Bearer>(&credential)) return std::exchange(bearer->renew, {});
  if (auto* bound = std::get_if<ProofBound>(&credential)) return std::exchange(bound->renew, {});
  return {};
}

}  // namespace

ApiError ApiError::network(std::string_view text) {
  return ApiError({ErrorCategory::unavailable, "network: " + std::string(text), {}, core::Cause::unreachable});
}

ApiError ApiError::undecodable(std::string_view text) {
  return ApiError(
      {ErrorCategory::internal, "could not decode response: " + std::string(text), {}, core::Cause::unreadable_answer});
}

ApiError ApiError::refusal(int status, const net::Headers& headers, std::string_view body) {
  const auto wait = api_client::retry_after(headers);
  json::Error unread;
  model::Problem problem;
  // Without a readable problem, only the status and the look of the answer are left to judge by.
  if (!json::decode(body, problem, unread)) {
    ApiError error({category_of(status), "unexpected HTTP " + std::to_string(status), {}, cause_of(status)});
    error.status = status;
    error.retry_after = wait;
    // HTML sent without its type is still noticed if the first character past the blanks is '<'.
    error.is_page = api_client::is_page(headers) || core::trim(body.substr(0, 256)).starts_with('<');
    return error;
  }
  const std::string text = problem.title + ": " + problem.detail.value_or("");
  // Either sign is enough, the problem's type or the wording of its title or detail.
  const bool is_skew = is_type(problem, "clock-skew") || text.contains("ahead of the server clock");
  ApiError error({problem.category, text, {}, is_skew ? core::Cause::wrong_clock : core::Cause::in_message});
  error.status = problem.status;
  error.retry_after = wait;
  // Reads the body a second time as a plain value, takes out the members that Problem covers and
  // keeps the rest for extension_str().
  if (json::Value members; json::decode(body, members, unread) && members.object()) {
    for (const char* known : {"type", "title", "status", "detail", "instance", "category", "request_id"})
      members.object()->erase(known);
    error.extra = std::move(members);
  }
  // Moved last, since the lines above still read from it.
  error.problem = std::move(problem);
  return error;
}

bool ApiError::is_problem(std::string_view name) const { return problem && is_type(*problem, name); }

// A member that holds something other than text gives nothing; it is not converted.
std::optional<std::string> ApiError::extension_str(std::string_view member) const {
  const std::string* text = extra[member].text();
  return text ? std::optional(*text) : std::nullopt;
}

std::optional<std::uint64_t> retry_after(const net::Headers& headers) {
  const std::string* value = headers.find("Retry-After");
  if (!value) return std::nullopt;
  // "+5" reads as 5. The fallback of 60 lies above longest_wait, so send() fails at once on a date
  // and does not sleep.
  return core::read_number<std::uint64_t>(core::without_plus(core::trim(*value))).value_or(60);
}

std::optional<std::string> etag(const net::Headers& headers) {
  const std::string* found = headers.find("ETag");
  if (!found) return std::nullopt;
  std::string tag = *found;
  if (!headers.find("Content-Encoding")) return tag;
  // If-Match compares strongly, so a weak tag would not match. W/"abc-gzip" becomes "abc" in its
  // quotes: the last six characters are -gzip and the closing quote, of which five go.
  if (tag.starts_with("W/")) tag.erase(0, 2);
  if (tag.ends_with("-gzip\"")) tag.erase(tag.size() - 6, 5);
  return tag;
}

ApiClient::ApiClient(net::Client http, const core::Clock& clock, net::Url base)
    : http_(std::move(http)), clock_(clock), base_(std::move(base)) {}

net::Url ApiClient::url(std::string_view address) const {
  // The address is appended as text, so the base's query and fragment must come off first or it
  // would land behind them.
  net::Url root = base_;
  root.query.reset();
  root.fragment.reset();
  std::string text = root.text();
  while (text.ends_with('/')) text.pop_back();
  auto url = net::Url::parse(text + std::string(address));
  if (!url) throw ApiError::network(url.error());
  // The base's query comes first: k=1 there and limit=5 in the address give k=1&limit=5.
  if (base_.query) url->query = *base_.query + (url->query ? "&" + *url->query : "");
  return *std::move(url);
}

net::Response ApiClient::open(const Request& request, const Credential& credential, const core::Stop& stop) const {
  // Works on a copy, so the caller's credential keeps its renewal and its old token.
  Credential used = credential;
  bool may_repeat = true;
  return open(request, used, stop, may_repeat, true);
}

// `credential` becomes the one that the request last went out with.
net::Response ApiClient::open(const Request& request, Credential& credential, const core::Stop& stop, bool& may_repeat,
                              bool is_stream) const {
  const net::Url url = this->url(request.address);
  // Each pass builds the request anew, because sending moves it away. There are at most three: the
  // first, one for a nonce and one for a new token.
  for (;;) {
    net::Request sent{.method = request.method, .url = url.text(), .headers = request.headers};
    sent.takes_gzip = !is_stream;  // of which it would hold parts back
    sent.may_arrive_twice = request.may_arrive_twice;
    auto add = [&](const char* name, std::string value) { sent.headers.push_back({name, std::move(value)}); };
    if (request.body) {
      add("Content-Type", request.body->content_type);
      sent.body = request.body->bytes;
    }
    if (request.idempotency_key) add("Idempotency-Key", *request.idempotency_key);
    if (request.if_match) add("If-Match", *request.if_match);
    if (auto* bearer = std::get_if<Bearer>(&credential)) add("Authorization", "Bearer " + bearer->access_token);
    auto* bound = std::get_if<ProofBound>(&credential);
    auth::Proof proof;
    if (bound) {
      add("Authorization", "DPoP " + bound->access_token);
      // Signs when the client asks for the header and keeps the proof, whose nonce is compared
      // with the answer's below. It captures locals by reference, so it must not outlive this
      // pass.
      sent.single_use = [&] {
        proof = bound->signer->proof(request.method, url, bound->access_token);
        return net::Header{"DPoP", proof.text};
      };
    }

    Renewal renew;
    try {
      net::Response response = http_.send(std::move(sent), stop);
      // A network that asks its guests to sign in first answers in the service's place.
      if (response.ok() && is_page(response.headers)) throw net::Error("a web page answered");
      // Comes before the status is looked at, so that a refused answer's headers also reach the
      // signer before the next proof.
      if (bound) bound->signer->remember(url, response.headers);
      if (response.status != 401) return response;
      if (const auto nonce = bound ? auth::demanded_nonce(401, response.headers) : std::nullopt) {
        // Of several requests sent together the first one's answer brings the nonce for all, so what counts is what
        // this request's own proof carried.
        if (nonce == proof.nonce || !std::exchange(may_repeat, false)) return response;
        // The credential is untouched here, so its renewal is still there if the repeat is refused
        // for the token.
        continue;
      }
      renew = take_renewal(credential);
      if (!renew) {
        if (bound) auth::check_clock(response.headers, clock_);
        return response;
      }
    } catch (const net::Error& error) { throw ApiError::network(error.what()); }
    // Stands outside the try, so whatever the renewal throws reaches the caller unchanged.
    credential = renew(stop);
    // The new credential may bring a renewal of its own; dropping it makes the next refusal final
    // and ends the loop.
    take_renewal(credential);
  }
}

Answer ApiClient::send(const Request& request, const Credential& credential, const core::Stop& stop) const {
  Credential used = credential;
  bool may_repeat = true;
  for (bool has_waited = false;; has_waited = true) {
    net::Response response = open(request, used, stop, may_repeat, false);
    std::string body;
    try {
      body = response.all(stop, request.largest_answer);
    } catch (const net::Error& error) {
      ApiError failure = ApiError::network(error.what());
      // Tells an answer over the request's limit from a broken connection; both otherwise look
      // like a network failure with status 0.
      failure.is_too_large = dynamic_cast<const net::TooLarge*>(&error);
      throw failure;
    }
    if (response.ok()) return {std::move(response.headers), std::move(body)};

    const int status = response.status;
    const auto wait = retry_after(response.headers);
    // A 409 counts as busy only for a request with an idempotency key; without one it is reported
    // at once.
    const bool is_busy = status == 429 || status == 503 || (status == 409 && request.idempotency_key);
    // Retry-After 3 leads to a sleep and a second try; 30, no header at all, or a second busy
    // answer leads to the refusal.
    if (!is_busy || has_waited || !wait || *wait > longest_wait)
      throw ApiError::refusal(status, response.headers, body);
    // A wait of 0 becomes one second, so the repeat never follows immediately.
    clock_.sleep(std::chrono::seconds(std::max<std::uint64_t>(*wait, 1)), stop);
  }
}

}  // namespace api_client
