/*
 * Streams each reader's events over a response that stays open, as server-sent events backed by a
 * database table. Emitting stores a numbered row and then raises one counter that the streams of
 * all readers wait on. A woken stream asks the table for what its own reader has beyond the last
 * number it sent, so the counter says only when to look and the table says what to send.
 */
#include "local/live.h"

#include <charconv>
#include <chrono>

namespace local {
namespace {

using namespace std::chrono_literals;

constexpr std::int64_t kept = 1'000;
constexpr auto longest_silence = 15s;

std::string sent(std::int64_t number, std::string_view event, std::string_view data) {
  return "id: " + std::to_string(number) + "\nevent: " + std::string(event) + "\ndata: " + std::string(data) + "\n\n";
}

}  // namespace

Live::Live(Routes& routes, State& state) : state_(state) {
  state_.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS live_events(reader TEXT, number INTEGER, event TEXT, data TEXT,"
      " PRIMARY KEY(reader, number))");
  routes.add("GET /v1/live", [this](Request& request) { stream(request.visit, request.reader); });
}

void Live::stream(Visit& visit, const core::Id& reader) {
  std::int64_t number = newest(reader);
  std::string start =
      "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\nCache-Control: no-store\r\n\r\nretry: 3000\n";
  if (const std::string* last = visit.headers.find("Last-Event-ID")) {
    std::int64_t heard = -1;
    std::from_chars(last->data(), last->data() + last->size(), heard);
    // With 1500 as the newest number, rows 501 to 1500 are kept. Who heard 500 can still get the
    // rest, who heard 499 cannot and gets a reset. An unreadable header leaves -1 and ends there
    // too.
    if (heard >= 0 && heard <= number && heard >= number - kept)
      number = heard;
    else
      start += sent(number, "reset", "");
  }
  if (state_.rephrases) start += "event: of_later\ndata: {}\n\n";
  visit.write(start);

  for (;;) {
    // Read before the table is: an event announced after the query has then changed the counter
    // already, and the wait below returns at once instead of sleeping past it.
    const std::uint64_t emitted = *emitted_.lock();
    if (const std::string events = behind(reader, number); !events.empty()) visit.write(events);
    bool is_more;
    {
      auto now = emitted_.lock();
      is_more = now.wait_until(state_.clock, state_.clock.now() + longest_silence, state_.end.get_token(),
                               [&] { return *now != emitted; });
    }
    if (!is_more) visit.write(":\n");
  }
}

void Live::emit(const core::Id& reader, std::string_view event, std::string_view data) {
  store(*state_.database.lock(), reader, event, data);
  wake();
}

void Live::store(core::Database& database, const core::Id& reader, std::string_view event, std::string_view data) {
  database.run(
      "INSERT INTO live_events SELECT ?1, coalesce(max(number), 0) + 1, ?2, ?3 FROM live_events WHERE reader = ?1",
      reader.text(), event, data);
  // The newest row stays, so max(number) keeps rising and the insert above never gives a number
  // twice.
  database.run(
      "DELETE FROM live_events WHERE reader = ?1"
      " AND number <= (SELECT max(number) FROM live_events WHERE reader = ?1) - ?2",
      reader.text(), kept);
}

std::int64_t Live::newest(const core::Id& reader) {
  auto database = state_.database.lock();
  auto rows = database->query("SELECT max(number) FROM live_events WHERE reader = ?", reader.text());
  rows.next();
  return rows.integer(0);
}

std::string Live::behind(const core::Id& reader, std::int64_t& number) {
  auto database = state_.database.lock();
  auto rows = database->query("SELECT number, event, data FROM live_events WHERE reader = ? AND number > ?",
                              reader.text(), number);
  std::string events;
  while (rows.next()) events += sent(number = rows.integer(0), rows.text(1), rows.text(2));
  return events;
}

}  // namespace local
