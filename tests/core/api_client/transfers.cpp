#include "core/api_client/transfers.h"

#include <gtest/gtest.h>

#include "tests/support/clock.h"
#include "tests/support/scripted_server.h"

namespace {

using namespace api_client;
using core::ErrorCategory;
using model::Progress;
using support::ScriptedServer;
using support::Visit;

struct Transfers : testing::Test {
  support::ManualClock clock;
  net::Network network{clock};

  ApiClient client(const std::string& base) { return {net::Client(network), clock, *net::Url::parse(base)}; }
  static core::CoreError error(const std::function<void()>& step) {
    try {
      step();
      return {};
    } catch (const core::Failure& failure) { return failure.error(); }
  }
};

TEST_F(Transfers, WriteOnlyWhatATicketMayAskFor) {
  std::string heard;
  ScriptedServer storage([&](Visit& visit) {
    heard += visit.method + " " + visit.header("X-Checksum") + " " + visit.body() + "\n";
    visit.answer(visit.path == "/full" ? 503 : 200, "", {{"Retry-After", "7"}});
  });
  const ApiClient local = client(storage.url()), remote = client("https://books.example.org/");
  struct Case {
    const ApiClient& api;
    std::string method, url;
    std::vector<model::HeaderPair> headers;
    std::string fault;
  };
  const std::string unread = "could not decode response: the upload ticket's ",
                    header = "could not decode response: the upload ticket sets a header we never send (";
  const Case cases[] = {
      {local, "put", storage.url(), {{"X-Checksum", "1"}}, ""},
      {local, "Post", storage.url(), {}, ""},
      {local, "PUT", storage.url("/full"), {}, "unexpected HTTP 503"},
      {local, "PATCH", storage.url(), {}, unread + "method PATCH isn't one we send"},
      {local, "", storage.url(), {}, unread + "method  isn't one we send"},
      {local, "PUT", "/storage/1", {}, unread + "URL isn't a URL"},
      {local, "PUT", "ftp://127.0.0.1/", {}, unread + "URL isn't https"},
      {remote, "PUT", storage.url(), {}, unread + "URL isn't https"},
      {local, "PUT", storage.url(), {{" HOST ", "x"}}, header + " HOST )"},
      {local, "PUT", storage.url(), {{"X-Checksum", "1"}, {"Content-Length", "1"}}, header + "Content-Length)"},
      {local, "PUT", storage.url(), {{"X-Checksum", "1\r\nHost: x"}}, "network: invalid header value"},
  };
  for (const auto& [api, method, url, headers, fault] : cases)
    EXPECT_EQ(error([&] { write_to_storage(api, method, url, headers, "bytes", {}); }).message, fault);
  EXPECT_EQ(heard, "PUT 1 bytes\nPOST  bytes\nPUT  bytes\n");
}

TEST_F(Transfers, FetchTheFileOfATicket) {
  ScriptedServer elsewhere([](Visit& visit) { visit.answer(200, "key: " + visit.header("X-Key")); });
  ScriptedServer storage([&](Visit& visit) {
    if (visit.path == "/moved") return visit.answer(302, "", {{"Location", "/book"}});
    if (visit.path == "/elsewhere") return visit.answer(307, "", {{"Location", elsewhere.url()}});
    if (visit.path == "/half") return visit.write("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nkey");
    visit.answer(visit.path == "/book" ? 200 : 404, "key: " + visit.header("X-Key"));
  });
  const ApiClient local = client(storage.url()), remote = client("https://books.example.org/");
  std::vector<Progress> progress;
  const auto fetch = [&](const ApiClient& api, const std::string& url, std::uint64_t size = 0,
                         const std::string& method = "get") {
    progress.clear();
    return fetch_file(api, {.method = method, .url = url, .headers = {{"X-Key", "1"}}, .size = size},
                      [&](Progress step) { progress.push_back(step); }, {});
  };

  EXPECT_EQ(fetch(local, storage.url("/moved")), "key: 1");
  EXPECT_EQ(progress,
            (std::vector<Progress>{{Progress::Phase::downloading, 0, {}}, {Progress::Phase::downloading, 6, {}}}));
  EXPECT_EQ(fetch(local, storage.url("/elsewhere"), 512 << 20), "key: ");
  EXPECT_EQ(progress.back(), (Progress{Progress::Phase::downloading, 5, 512 << 20}));

  const core::CoreError broken{ErrorCategory::unavailable,
                               "Couldn't download the book. Check your connection and try again."},
      foreign{ErrorCategory::internal, "The server's download link isn't one we fetch."};
  EXPECT_EQ(error([&] { fetch(local, storage.url("/half")); }), broken);
  EXPECT_EQ(error([&] { fetch(local, storage.url("/gone")); }),
            (core::CoreError{ErrorCategory::unavailable, "The download didn't go through. Try again."}));
  EXPECT_EQ(error([&] { fetch(local, storage.url("/book"), (512 << 20) + 1); }),
            (core::CoreError{ErrorCategory::invalid_input, "This book's file is too large to open here."}));
  EXPECT_EQ(error([&] { fetch(local, "/book"); }),
            (core::CoreError{ErrorCategory::internal, "The server's download link isn't a URL."}));
  EXPECT_EQ(error([&] { fetch(local, storage.url("/book"), 0, "POST"); }), foreign);
  EXPECT_EQ(error([&] { fetch(remote, storage.url("/book")); }), foreign);
}

}  // namespace
