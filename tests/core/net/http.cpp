#include "core/net/http.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <semaphore>

#include "core/base/version.h"
#include "core/base/workers.h"
#include "tests/support/clock.h"
#include "tests/support/scripted_server.h"

namespace {

using namespace std::chrono_literals;
using core::Stop;
using support::ScriptedServer;
using support::Visit;

std::string noise(std::size_t size) {
  std::string text(size, 0);
  std::uint32_t state = 1;
  for (char& c : text) c = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
  return text;
}

struct Http : testing::Test {
  support::ManualClock clock;
  net::Network network{clock};
  core::Workers workers;
  net::Client client{network};

  ~Http() override { workers.finish(); }

  // What the client says about a request that fails.
  std::string failure(const net::Request& request, const net::Client& of) {
    try {
      of.send(request, {}).all({});
      return "none";
    } catch (const net::Error& error) { return error.what(); }
  }
  std::string failure(const net::Request& request) { return failure(request, client); }
};

TEST_F(Http, RequestsArriveAsTheyWereMade) {
  ScriptedServer server([](Visit& visit) {
    std::string heard = visit.method + " " + visit.path + "?" + visit.query + "\n";
    for (const auto& [name, value] : visit.headers)
      if (name != "Host" && name != "Accept") heard += name + "=" + value + "\n";
    visit.answer(201, heard + visit.body(), {{"X-Twice", "1"}, {"x-twice", "2"}});
  });
  const std::string agent = "User-Agent=quarrendel-core/" + std::string(core::program_version) + "\n";
  const std::pair<net::Request, std::string> cases[] = {
      {{}, "GET /a?b=c\n" + agent},
      {{.method = "DELETE", .headers = {{"If-Match", "\"1\""}, {"X-Empty", ""}}},
       "DELETE /a?b=c\n" + agent + "If-Match=\"1\"\nX-Empty=\n"},
      {{.method = "POST"}, "POST /a?b=c\n" + agent + "Content-Length=0\n"},
      {{.method = "PUT", .headers = {{"Content-Type", "text/plain"}}, .body = "text"},
       "PUT /a?b=c\n" + agent + "Content-Type=text/plain\nContent-Length=4\ntext"},
      {{.method = "PATCH", .body = std::string("\0\r\n", 3)},
       "PATCH /a?b=c\n" + agent + "Content-Length=3\n" + std::string("\0\r\n", 3)},
  };
  for (auto [request, expected] : cases) {
    request.url = server.url("/a?b=c#d");
    net::Response response = client.send(request, {});
    EXPECT_EQ(response.status, 201);
    EXPECT_EQ(*response.headers.find("X-TWICE"), "1");
    EXPECT_EQ(response.all({}), expected);
  }
}

TEST_F(Http, NothingIsSentOfARequestThatCouldSayMoreThanItShould) {
  ScriptedServer server([](Visit& visit) { visit.answer(200, "reached"); });
  for (const char* value : {"a\r\nAuthorization: b", "a\nb", "a\rb"})
    EXPECT_EQ(failure({.url = server.url(), .headers = {{"X-Name", value}}}), "invalid header value");
  EXPECT_EQ(failure({.url = server.url(), .headers = {{"X-Name", std::string("a\0b", 3)}}}), "invalid header value");
  for (const char* name : {"", "X Name", "X:Name", "X\r\nName"})
    EXPECT_EQ(failure({.url = server.url(), .headers = {{name, "a"}}}), "invalid header name");
  EXPECT_EQ(failure({.url = "file:///etc/passwd"}), "URL scheme is not allowed");
  EXPECT_EQ(failure({.url = server.url()}, {network, {.https_only = true}}), "URL scheme is not allowed");
  EXPECT_EQ(failure({.url = "/v1/me"}), "invalid URL: relative URL without a base");
}

TEST_F(Http, BrokenAnswersAreFailures) {
  const std::vector<const char*> answers = {
      "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nA: 1\r\n\r\nto the end",
      "",
      "HTTP/1.1 200 OK\r\nContent-Le",
      "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhalf",
      "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n",
      "no HTTP at all\r\n\r\n",
  };
  ScriptedServer server([&](Visit& visit) { visit.write(answers.at(std::stoi(visit.query))); });
  net::Response response = client.send({.url = server.url("/?0")}, {});
  EXPECT_EQ(response.status, 200);
  EXPECT_EQ(response.headers, (net::Headers{{"A", "1"}}));
  EXPECT_EQ(response.all({}), "to the end");
  for (std::size_t i = 1; i < answers.size(); ++i)
    EXPECT_NE(failure({.url = server.url("/?" + std::to_string(i))}), "none") << answers[i];
}

TEST_F(Http, ASilentServerIsGivenUpAfterAMinute) {
  ScriptedServer server([](Visit& visit) {
    if (visit.path == "/half") visit.write("HTTP/1.1 200 OK\r\n\r\nhalf");
    visit.wait_until_closed();
  });
  auto ended = workers.start([&](Stop) { return failure({.url = server.url()}); });
  clock.await_waiter(60s);
  clock.advance(60s);
  EXPECT_EQ(ended.wait({}), "nothing moved for 60 s");

  net::Response response = client.send({.url = server.url("/half")}, {});
  EXPECT_EQ(response.next({}), "half");
  // A live stream has a limit of its own.
  for (core::Clock::Time own : {0s, 45s}) {
    const core::Clock::Time silence = own == 0s ? 60s : own;
    auto is_given_up = workers.start([&](Stop stop) {
      try {
        response.next(stop, own);
      } catch (const net::Error&) { return true; }
      return false;
    });
    clock.await_waiter(silence);
    clock.advance(silence);
    EXPECT_TRUE(is_given_up.wait({}));
  }
}

TEST_F(Http, AnAnswerThatOnlyDripsIsGivenUpToo) {
  std::counting_semaphore drops(0);
  ScriptedServer server([&](Visit& visit) {
    visit.write("HTTP/1.1 200 OK\r\n\r\n");
    for (int i = 0; i < 2; ++i) drops.acquire(), visit.write("a");
    visit.wait_until_closed();
  });
  const auto drip = [&](core::Clock::Time silence) {
    clock.await_waiter(silence);
    clock.advance(40s);
    drops.release();
  };
  net::Response answer = client.send({.url = server.url()}, {});
  auto ended = workers.start([&](Stop stop) -> std::string {
    try {
      return answer.all(stop);
    } catch (const net::Error& error) { return error.what(); }
  });
  drip(60s), drip(60s);
  EXPECT_EQ(ended.wait({}), "next to nothing moved for 60 s");

  net::Response stream = client.send({.url = server.url()}, {});
  for (int i = 0; i < 2; ++i) {
    auto heard = workers.start([&](Stop stop) { return stream.next(stop, 45s); });
    drip(45s);
    EXPECT_EQ(heard.wait({}), "a");
  }
}

TEST_F(Http, AServerThatCannotBeReachedIsGivenUpAfterTenSeconds) {
  // The system takes the connection, but nobody greets back.
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* where = reinterpret_cast<sockaddr*>(&address);
  ASSERT_FALSE(bind(listener, where, size) || listen(listener, 1) || getsockname(listener, where, &size));
  const std::string place = "127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/";

  auto ended = workers.start([&](Stop) { return failure({.url = "https://" + place}); });
  clock.await_waiter(10s);
  clock.advance(10s);
  EXPECT_EQ(ended.wait({}), "no connection within 10 s");
  close(listener);
  EXPECT_NE(failure({.url = "http://" + place}), "none");
}

TEST_F(Http, AnUploadMayTakeLongerThanTheLongestSilence) {
  const std::string book = noise(12 << 20);
  ScriptedServer server([&](Visit& visit) {
    std::string heard;
    for (std::size_t stop = 2 << 20; stop <= book.size(); stop += 2 << 20) {
      while (heard.size() < stop) heard += visit.read(stop - heard.size());
      if (stop < book.size()) clock.advance(40s);
    }
    visit.answer(heard == book ? 200 : 400);
  });
  EXPECT_EQ(client.send({.method = "PUT", .url = server.url(), .body = book}, {}).status, 200);
}

TEST_F(Http, AnAnswerInTheMiddleOfAnUploadIsAnAnswer) {
  ScriptedServer server([](Visit& visit) {
    visit.read(100'000);
    visit.write("HTTP/1.1 " + visit.path.substr(1) + " Early\r\nContent-Length: 6\r\n\r\nenough");
    if (visit.query == "stay") visit.wait_until_closed();
  });
  for (const char* path : {"/413?stay", "/200?stay", "/413?close"}) {
    SCOPED_TRACE(path);
    net::Response response =
        client.send({.method = "PUT", .url = server.url(path), .body = std::string(100'000'000, 'x')}, {});
    EXPECT_EQ(response.status, std::stoi(path + 1));
    EXPECT_EQ(response.next({}), "enough");
  }
}

TEST_F(Http, AReaderThatIsSlowerThanTheLineLosesNothing) {
  const std::string book = noise(20 << 20);
  ScriptedServer server([&](Visit& visit) { visit.answer(200, book); });
  net::Response response = client.send({.url = server.url()}, {});
  std::string read;
  while (auto piece = response.next({})) {
    EXPECT_LE(piece->size(), 1u << 20);
    read += *piece;
  }
  EXPECT_TRUE(read == book);
  EXPECT_THROW(client.send({.url = server.url()}, {}).all({}, book.size() - 1), net::Error);
  EXPECT_EQ(client.send({.url = server.url()}, {}).all({}, book.size()).size(), book.size());
}

TEST_F(Http, APackedAnswerIsLimitedByWhatItUnpacksTo) {
  const std::string line = "All happy families are alike. ";
  std::string text;
  while (text.size() < 20 << 20) text += line;
  ScriptedServer server([&](Visit& visit) { visit.answer(200, text); });
  const net::Request request{.url = server.url(), .takes_gzip = true};
  const net::Response response = client.send(request, {});
  EXPECT_LT(std::stoul(*response.headers.find("Content-Length")), text.size() / 10);
  EXPECT_TRUE(client.send(request, {}).all({}, text.size()) == text);
  EXPECT_THROW(client.send(request, {}).all({}, text.size() - 1), net::TooLarge);
}

TEST_F(Http, ACallerWhoGoesClosesItsRequest) {
  std::latch arrived(1), closed(2);
  ScriptedServer server([&](Visit& visit) {
    if (visit.path == "/stream")
      visit.write("HTTP/1.1 200 OK\r\n\r\nfirst");
    else
      arrived.count_down();
    try {
      visit.wait_until_closed();
    } catch (...) {
      closed.count_down();
      throw;
    }
  });
  std::stop_source stop;
  auto ended = workers.start([&](Stop) { client.send({.url = server.url()}, stop.get_token()); });
  arrived.wait();
  stop.request_stop();
  EXPECT_THROW(ended.wait({}), core::Cancelled);
  EXPECT_EQ(client.send({.url = server.url("/stream")}, {}).next({}), "first");
  closed.wait();
}

TEST_F(Http, TheEndOfTheNetworkEndsWhatIsUnderWay) {
  std::latch arrived(1);
  ScriptedServer server([&](Visit& visit) {
    arrived.count_down();
    visit.wait_until_closed();
  });
  auto own = std::make_unique<net::Network>(clock);
  const net::Client of_own(*own);
  auto ended = workers.start([&](Stop) { return failure({.url = server.url()}, of_own); });
  arrived.wait();
  own.reset();
  EXPECT_EQ(ended.wait({}), "the program is ending");
}

TEST_F(Http, AKeptConnectionThatTheServerHasClosedIsReplaced) {
  ScriptedServer server([](Visit& visit) {
    const std::string body = visit.body();
    visit.write("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
  });
  for (int i = 0; i < 100; ++i) {
    const std::string body = "request " + std::to_string(i);
    EXPECT_EQ(client.send({.method = "PUT", .url = server.url(), .body = body}, {}).all({}), body);
  }
}

TEST(Network, IsKnownToHaveChangedByTheAddressOfThisComputer) {
  EXPECT_TRUE(net::has_moved("192.0.2.7", "127.0.0.1"));
  EXPECT_FALSE(net::has_moved("127.0.0.1", "127.0.0.1"));
  EXPECT_FALSE(net::has_moved("::1", "::1"));
  EXPECT_FALSE(net::has_moved("192.0.2.7", "")) << "nobody can tell";
}

TEST_F(Http, AChangeWhoseAnswerIsLostIsRepeatedOnlyWhereThatCannotDoubleIt) {
  const struct {
    const char* method;
    net::Headers headers;
    int times;
  } cases[] = {{"POST", {}, 1}, {"PATCH", {}, 1}, {"POST", {{"Idempotency-Key", "k"}}, 2}, {"DELETE", {}, 2}};
  for (const auto& [method, headers, times] : cases) {
    std::atomic<int> heard = 0;
    ScriptedServer server([&](Visit& visit) {
      visit.body();
      visit.method != "GET" && ++heard == 1 ? visit.write("") : visit.answer(200);
    });
    client.send({.url = server.url()}, {}).all({});  // leaves a kept connection
    const net::Request change{.method = method, .url = server.url(), .headers = headers, .body = "a"};
    if (times == 1)
      EXPECT_THROW(client.send(change, {}), net::Error) << method;
    else
      EXPECT_TRUE(client.send(change, {}).ok()) << method;
    EXPECT_EQ(heard, times) << method;
  }
}

TEST_F(Http, AHeaderForSingleUseIsMadeAnewWhenTheAnswerIsLostOnAKeptConnection) {
  core::Guarded<std::string> heard;
  ScriptedServer server([&](Visit& visit) {
    const std::string proof = visit.header("DPoP"), body = visit.body();
    *heard.lock() += proof + body + " ";
    proof == "2" || proof == "4" || proof == "5" ? visit.write("") : visit.answer(200, proof);
  });
  int proofs = 0;
  const auto ask = [&](const char* method, const char* body) {
    const auto proof = [&] { return net::Header{"DPoP", std::to_string(++proofs)}; };
    return client.send({.method = method, .url = server.url(), .body = body, .single_use = proof}, {}).all({});
  };
  EXPECT_EQ(ask("GET", ""), "1");
  EXPECT_EQ(ask("PUT", "a"), "3");
  EXPECT_THROW(ask("GET", ""), net::Error);  // a new connection gets no second try
  EXPECT_EQ(*heard.lock(), "1 2a 3a 4 5 ");
}

TEST_F(Http, RedirectsLeadOnlyWhereTheyMay) {
  ScriptedServer other([](Visit& visit) { visit.answer(200, "other:" + visit.header("X-Ticket")); });
  ScriptedServer server([&](Visit& visit) {
    const int left = std::stoi(visit.path.substr(1));
    if (left) return visit.answer(302, "", {{"Location", std::to_string(left - 1) + "?" + visit.query}});
    if (visit.query == "other") return visit.answer(307, "", {{"Location", other.url()}});
    if (visit.query == "file") return visit.answer(301, "", {{"Location", "file:///etc/passwd"}});
    visit.answer(200, "here:" + visit.header("X-Ticket"));
  });
  const net::Client following(network, {.max_redirects = 5});
  auto read = [&](const net::Client& of, const char* method, const char* path) {
    try {
      net::Response response = of.send({.method = method, .url = server.url(path), .headers = {{"X-Ticket", "t"}}}, {});
      return std::to_string(response.status) + " " + response.all({});
    } catch (const net::Error& error) { return std::string(error.what()); }
  };
  EXPECT_EQ(read(following, "GET", "/5"), "200 here:t");
  EXPECT_EQ(read(following, "GET", "/6"), "too many redirects");
  EXPECT_EQ(read(following, "GET", "/1?other"), "200 other:");
  EXPECT_EQ(read(following, "GET", "/0?file"), "URL scheme is not allowed");
  EXPECT_EQ(read(following, "POST", "/1"), "302 ");
  EXPECT_EQ(read(client, "GET", "/1"), "302 ");
}

TEST_F(Http, OnlyTrustedServersAreSpokenWith) {
  const support::Certificate certificate;
  ScriptedServer server([](Visit& visit) { visit.answer(200, visit.body()); }, &certificate);
  const net::Client trusting(network, {.https_only = true, .ca_file = certificate.file()});
  const std::string book = noise(3 << 20);
  EXPECT_TRUE(trusting.send({.method = "POST", .url = server.url(), .body = book}, {}).all({}) == book);
  EXPECT_NE(failure({.url = server.url()}), "none");
}

}  // namespace
