/*
 * Tests the parser of server-sent events against a table of exact cases and against random bytes.
 * The common idea is that a parser keeps its state between calls to push(), so the events must not
 * depend on where the network cuts the stream. Each input therefore goes through one parser whole
 * and through another in pieces, and both must agree on the events and the last id.
 */
#include "core/service/event_stream.h"
#include "tests/support/seed.h"

#include <gtest/gtest.h>

#include <random>

namespace service {
namespace {

using namespace std::string_literals;
using Events = std::vector<SseEvent>;

// An event without an event field has the type "message".
Events message(std::string data) { return {{"message", std::move(data)}}; }

TEST(EventStream, Framing) {
  // With the five bytes of "data:" this makes a line of exactly the longest length. One more x and
  // that line is dropped, while the next data line of the same event still counts.
  const std::string longest(SseParser::longest_line - 5, 'x');
  // An id counts only once a blank line closes its block: after "id: 8" and a broken-off event the
  // last id is still 7. A retry counts at the end of its own line, and only if it is all digits
  // and fits the number.
  const struct {
    std::string bytes;
    Events events;
    std::optional<std::string> id = {};
    std::optional<std::uint64_t> retry = {};
  } cases[] = {
      {"data: a\ndata: b\n\n", message("a\nb")},
      {"data\n\n", message("")},
      {"event: x\n\n", {}},
      {"data:  a\n\n", message(" a")},
      {"\xEF\xBB\xBF"
       "data: x\n\n",
       message("x")},
      {"data: x\n\xEF\xBB\xBF"
       "data: y\n\n",
       message("x")},
      {"data: a\rdata: b\r\ndata: c\n\r\n", message("a\nb\nc")},
      {"data: a\r\rdata: b\r\n\r\n", {{"message", "a"}, {"message", "b"}}},
      {"event: update\n\n\ndata: x\n\n", message("x")},
      {"event: update\ndata: x\n\n", {{"update", "x"}}},
      {"Data: x\ndata : x\n: data\nother: x\n\n", {}},
      {"data: \xC3\x28\n\n", message("\uFFFD(")},
      {"data: never closed\n", {}},
      {"id: 7\ndata: a\n\ndata: b\n\n", {{"message", "a"}, {"message", "b"}}, "7"},
      {"id: 7\n\n", {}, "7"},
      {"id: 7\ndata: a\n\nid\ndata: b\n\n", {{"message", "a"}, {"message", "b"}}, ""},
      {"id: 7\n\nid: 8\0\n\nid: 8\x01\n\n"s, {}, "7"},
      {"id: 7\n\nid: 8\ndata: broken off\n", {}, "7"},
      {"retry: 3000\n", {}, {}, 3000},
      {"retry: 5\nretry: 3000ms\nretry: +5\nretry: -5\nretry:\nretry: 99999999999999999999999999999\n", {}, {}, 5},
      {"data:" + longest + "\n\n", message(longest)},
      {"data:" + longest + "x\ndata: next\n\n", message("next")},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.bytes.substr(0, 80));
    SseParser whole, bytewise;
    EXPECT_EQ(whole.push(each.bytes), each.events);
    Events events;
    // Single bytes also split each CR LF pair and each multi-byte character.
    for (const char& byte : each.bytes)
      for (SseEvent& event : bytewise.push({&byte, 1})) events.push_back(std::move(event));
    EXPECT_EQ(events, each.events);
    for (const SseParser& parser : {whole, bytewise}) {
      EXPECT_EQ(parser.last_event_id(), each.id);
      EXPECT_EQ(parser.retry_ms(), each.retry);
    }
  }
}

TEST(EventStream, AnEventTooLargeIsLeftOutButItsIdCounts) {
  const std::string line = "data: " + std::string(60'000, 'x') + "\n";
  SseParser parser("1");
  EXPECT_EQ(parser.last_event_id(), "1");
  parser.push("id: 2\n");
  // The lines add up to at least largest_data, so the event is over the limit when "data: end"
  // closes it.
  for (std::size_t size = 0; size < SseParser::largest_data; size += 60'000) parser.push(line);
  EXPECT_EQ(parser.push("data: end\n\ndata: next\n\n"), message("next"));
  EXPECT_EQ(parser.last_event_id(), "2");
}

TEST(EventStream, AnyPiecesOfAnyBytesGiveTheSame) {
  std::mt19937 random(support::seed());
  const auto below = [&](std::size_t end) { return std::uniform_int_distribution<std::size_t>(0, end - 1)(random); };
  const std::string_view parts[] = {"data", "event", "id",           "retry",        ":", ":",  " ", "\n", "\n",
                                    "\r",   "\r\n",  "\xEF\xBB\xBF", "\xF0\x9F\x98", "1", "\n", "\0"};
  std::size_t count = 0;
  for (int round = 0; round < 500; ++round) {
    std::string bytes;
    // Eight times in nine a piece of real syntax is added, otherwise one random byte; random bytes
    // alone would rarely form an event.
    for (std::size_t i = below(200); i > 0; --i)
      bytes += below(9) ? std::string(parts[below(std::size(parts))]) : std::string(1, static_cast<char>(below(256)));
    SseParser whole, pieces;
    const Events events = whole.push(bytes);
    count += events.size();
    Events others;
    for (std::string_view rest = bytes; !rest.empty();) {
      // Pieces of 1 to 20 bytes; a size of 0 would never end the loop.
      const std::size_t size = std::min(rest.size(), 1 + below(20));
      for (SseEvent& event : pieces.push(rest.substr(0, size))) others.push_back(std::move(event));
      rest.remove_prefix(size);
    }
    ASSERT_EQ(events, others) << testing::PrintToString(bytes);
    ASSERT_EQ(whole.last_event_id(), pieces.last_event_id());
  }
  // Without enough events the comparisons above would prove little.
  EXPECT_GT(count, 100u);
}

}  // namespace
}  // namespace service
