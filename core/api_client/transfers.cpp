/*
 * Moves book files between memory and storage. An upload runs from create_upload through
 * write_to_storage to complete_upload; one in parts starts with create_upload_in_parts, gets its
 * addresses from part_urls and ends with complete_upload_in_parts. A download goes through
 * fetch_file, which has open_ticket check and open the ticket and then reads the answer piece by
 * piece. The transfers themselves use the HTTP client directly instead of an API request.
 */
#include "core/api_client/transfers.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/log.h"
#include "core/base/text.h"

namespace api_client {
namespace {

using core::ErrorCategory;
using core::Failure;

constexpr int most_redirects = 5;
// These carry credentials or steer the connection and the framing of the body, which is not for a
// ticket to decide.
constexpr std::string_view never_sent[] = {
    "authorization",     "dpop",       "cookie",           "host", "proxy-authorization",
    "connection",        "keep-alive", "proxy-connection", "te",   "trailer",
    "transfer-encoding", "upgrade",    "content-length"};

std::string upload_address(const core::Id& upload, std::string_view suffix = {}) {
  return "/v1/uploads/" + upload.text() + std::string(suffix);
}

// Plain http is for a service on this computer.
bool is_scheme_allowed(const ApiClient& api, const net::Url& url) {
  return url.scheme == "https" || (url.scheme == "http" && api.base().scheme == "http");
}

Failure too_large() { return {ErrorCategory::invalid_input, "This book's file is too large to open here."}; }

}  // namespace

RequestFor<model::UploadTicket> create_upload(const model::CreateUpload& about, std::string key) {
  return {{.method = "POST", .address = "/v1/uploads", .body = json_body(about), .idempotency_key = std::move(key)}};
}

RequestFor<model::MultipartUpload> create_upload_in_parts(const model::CreateUpload& about, std::string key) {
  return {{.method = "POST",
           .address = "/v1/uploads/multipart",
           .body = json_body(about),
           .idempotency_key = std::move(key)}};
}

RequestFor<model::UploadStatus> upload_status(const core::Id& upload) { return {{.address = upload_address(upload)}}; }

RequestFor<model::PartUrls> part_urls(const core::Id& upload, std::span<const std::uint16_t> parts) {
  return {{.method = "POST",
           .address = upload_address(upload, "/part-urls"),
           .body = json_body(model::PartUrlsRequest{{parts.begin(), parts.end()}}),
           .may_arrive_twice = true}};
}

RequestFor<model::UploadCompleted> complete_upload(const core::Id& upload) {
  return {{.method = "POST", .address = upload_address(upload, "/complete"), .may_arrive_twice = true}};
}

RequestFor<model::UploadCompleted> complete_upload_in_parts(const core::Id& upload) {
  // Starts from the plain completion to take over its address and its leave to arrive twice.
  auto request = complete_upload(upload);
  request.body = Body{"application/json", "{}"};  // the service knows which parts it has
  return request;
}

void write_to_storage(const ApiClient& api, const std::string& method, const std::string& url,
                      const std::vector<model::HeaderPair>& headers, std::string bytes, const core::Stop& stop) {
  // Put in upper case first, so that a ticket's "put" passes the check below.
  net::Request request{.method = core::upper_ascii(method), .url = url, .body = std::move(bytes)};
  if (request.method != "POST" && request.method != "PUT")
    throw ApiError::undecodable("the upload ticket's method " + method + " isn't one we send");
  const auto target = net::Url::parse(url);
  if (!target) throw ApiError::undecodable("the upload ticket's URL isn't a URL");
  if (!is_scheme_allowed(api, *target)) throw ApiError::undecodable("the upload ticket's URL isn't https");
  for (const auto& [name, value] : headers) {
    // Trimmed for the comparison, so that "host " is still recognised as host.
    const net::Header header{std::string(core::trim(name)), value};
    if (std::ranges::any_of(never_sent, [&](std::string_view other) { return header.is(other); }))
      throw ApiError::undecodable("the upload ticket sets a header we never send (" + name + ")");
    request.headers.push_back({name, value});
  }
  // An answer that isn't ok becomes a refusal with its status, and an error of the client a
  // network error, so the caller can tell the two apart.
  try {
    const net::Response response = api.http().send(std::move(request), stop);
    if (!response.ok()) throw ApiError::refusal(response.status, response.headers);
  } catch (const net::Error& error) { throw ApiError::network(error.what()); }
}

// Hands back the answer whatever its status, and lets net::Error through: both are for the caller
// to deal with, as fetch_file does.
net::Response open_ticket(const ApiClient& api, const model::DownloadTicket& ticket, const TicketRefusals& refusals,
                          const core::Stop& stop) {
  const auto url = net::Url::parse(ticket.url);
  if (!url) throw Failure(ErrorCategory::internal, refusals.no_url);
  if (!is_scheme_allowed(api, *url) || core::upper_ascii(ticket.method) != "GET")
    throw Failure(ErrorCategory::internal, refusals.not_fetched);
  net::Request request{.url = ticket.url};
  for (const auto& [name, value] : ticket.headers) request.headers.push_back({name, value});
  return api.http().following(most_redirects, api.base().scheme == "https").send(std::move(request), stop);
}

std::string fetch_file(const ApiClient& api, const model::DownloadTicket& ticket,
                       const std::function<void(model::Progress)>& report, const core::Stop& stop) {
  // Refuses before anything is asked for. Exactly 512 MiB still passes.
  if (ticket.size > largest_download) throw too_large();
  std::string file;
  const auto note = [&] {
    // A size of 0 counts as unknown, so the progress then has no total.
    report({model::Progress::Phase::downloading, file.size(), ticket.size ? std::optional(ticket.size) : std::nullopt});
  };
  // Covers the reading as well as the opening, since the connection can break between two pieces.
  // What has arrived by then is dropped.
  try {
    net::Response response = open_ticket(
        api, ticket, {"The server's download link isn't a URL.", "The server's download link isn't one we fetch."},
        stop);
    if (!response.ok()) {
      core::log(core::Level::warn, "qvl_core", "book download refused", {{"status", response.status}});
      throw Failure(ErrorCategory::unavailable, "The download didn't go through. Try again.");
    }
    note();
    // Saves repeated growing. The check at the top bounds it, and an unknown size reserves
    // nothing.
    file.reserve(ticket.size);
    while (const auto piece = response.next(stop)) {
      // The ticket's size may be 0 or wrong, so the limit applies again to what really arrives. It
      // is checked before appending: with 511 MiB held, a piece of 2 MiB is refused.
      if (file.size() + piece->size() > largest_download) throw too_large();
      file += *piece;
      note();
    }
  } catch (const net::Error& error) {
    core::log(core::Level::warn, "qvl_core", "book download failed", {{"error", error}});
    throw Failure(ErrorCategory::unavailable, "Couldn't download the book. Check your connection and try again.");
  }
  return file;
}

}  // namespace api_client
