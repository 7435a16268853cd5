// The same requests through our client and through bare libcurl, one after the other.
#include <curl/curl.h>

#include <string>

#include "bench/bench.h"
#include "core/net/http.h"
#include "tests/support/scripted_server.h"

namespace {

// Sends the same requests through the core's client and through bare libcurl, to show what the
// client adds to small requests, a large download and a large upload. A local scripted server
// answers both. The two callbacks join libcurl to memory, one gathering the answer in a string and
// the other feeding the upload from a view. The libcurl handle is set to POST for the last part,
// so the GET measurements have to come before it.
std::size_t append(char* bytes, std::size_t, std::size_t size, void* to) {
  static_cast<std::string*>(to)->append(bytes, size);
  return size;
}

// Gives libcurl at most as much as it has room for and drops that from the view. Once the view is
// empty it returns 0, which libcurl takes as the end of the body.
std::size_t take(char* to, std::size_t, std::size_t room, void* from) {
  auto& left = *static_cast<std::string_view*>(from);
  const std::size_t size = left.copy(to, room);
  left.remove_prefix(size);
  return size;
}

}  // namespace

int main() {
  const std::string book(200 << 20, 'b');
  // The body is read to its end before the answer, so an upload is timed in full.
  support::ScriptedServer server([&](support::Visit& visit) {
    while (!visit.read(1 << 20).empty()) continue;
    visit.answer(200, visit.path == "/book" ? std::string_view(book) : R"({"subject":"sample-reader"})");
  });
  const std::string small = server.url("/v1/me"), large = server.url("/book");

  const core::SystemClock clock;
  net::Network network(clock);
  const net::Client client(network);
  // One handle for all requests, which lets libcurl keep its connection open between them.
  CURL* curl = curl_easy_init();
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, append);
  auto bare = [&](const std::string& url) {
    std::string body;
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &body);
    curl_easy_perform(curl);
    bench::keep(body);
  };

  constexpr int requests = 5000;
  const auto bare_small = [&] {
    for (int i = 0; i < requests; ++i) bare(small);
  };
  const auto our_small = [&] {
    for (int i = 0; i < requests; ++i) bench::keep(client.send({.url = small}, {}).all({}));
  };
  bench::report("5,000 small requests, one at a time", our_small, bare_small, 8);

  const auto bare_download = [&] { bare(large); };
  const auto our_download = [&] {
    // Taken piece by piece and joined here, as append does for libcurl, so both sides end with the
    // whole body in a string.
    net::Response response = client.send({.url = large}, {});
    std::string body;
    while (auto piece = response.next({})) body += *piece;
    bench::keep(body);
  };
  bench::report("download of 200 MB", our_download, bare_download, 1.5);

  std::string_view left;
  // A header name with nothing after the colon tells libcurl to leave that header out.
  curl_slist* lines = curl_slist_append(nullptr, "Expect:");  // else it waits a second for leave to upload
  curl_easy_setopt(curl, CURLOPT_HTTPHEADER, lines);
  curl_easy_setopt(curl, CURLOPT_POST, 1L);
  curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(book.size()));
  curl_easy_setopt(curl, CURLOPT_READFUNCTION, take);
  curl_easy_setopt(curl, CURLOPT_READDATA, &left);
  const auto bare_upload = [&] {
    const std::string body = book;  // a copy, as our client gets one
    // take uses the view up, so it is set anew for every run.
    left = body;
    bare(small);
  };
  const auto our_upload = [&] { client.send({.method = "POST", .url = small, .body = book}, {}).all({}); };
  bench::report("upload of 200 MB", our_upload, bare_upload, 1.5);
  curl_easy_cleanup(curl);
  // libcurl does not copy the list, so it is freed only after the handle that refers to it.
  curl_slist_free_all(lines);
}
