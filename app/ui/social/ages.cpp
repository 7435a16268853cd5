/*
 * Writes ages as text and keeps the shared clock tick that makes such texts grow old. Reading
 * now() subscribes a body to `passed_` and starts a timer of one minute; pass() then changes
 * `passed_`, the body is evaluated again, and its next now() starts the next minute. When nobody
 * reads, the timer is not started again.
 */
#include "app/ui/social/ages.h"

#include <algorithm>

#include "core/base/words.h"
#include "view/dates.h"

namespace app {

static constexpr std::int64_t minute = 60'000, hour = 60 * minute, day = 24 * hour, week = 7 * day;

std::string shortRelativeTime(std::string_view createdAt, std::int64_t now) {
  const auto then = core::parse_time(createdAt);
  if (!then) return {};
  const std::int64_t age = now - std::int64_t(*then);
  // A moment in the future has a negative age and also ends here. Later divisions round down: 90
  // minutes give "1h".
  if (age < minute) return "now";
  if (age < hour) return std::to_string(age / minute) + 'm';
  if (age < day) return std::to_string(age / hour) + 'h';
  if (age < week) return std::to_string(age / day) + 'd';
  return view::writtenMoment(std::int64_t(*then), age < 365 * day ? "MMMd" : "yMMMd", {});
}

std::string spokenRelativeTime(std::string_view createdAt, std::int64_t now) {
  // Longest first, because the loop takes the first unit that fits: 13 days give "1 week ago".
  // Months count as 30 days and years as 365.
  static constexpr std::pair<std::int64_t, const char*> units[] = {
      {365 * day, "year"}, {30 * day, "month"}, {week, "week"}, {day, "day"}, {hour, "hour"}, {minute, "minute"}};
  const auto then = core::parse_time(createdAt);
  if (!then) return {};
  const std::int64_t age = now - std::int64_t(*then);
  for (const auto& [length, name] : units)
    if (age >= length) return core::counted(std::uint64_t(age / length), name) + " ago";
  return "now";
}

Minute::Minute(LibraryModel& library)
    : clock_(library.surroundings.clock),
      day_(core::local_day(clock_.unix_ms())),
      timer_(library.surroundings.after),
      // No timer runs while the machine sleeps, and it may wake elsewhere.
      unlisten_(library.surroundings.desktop.onEvent([this](Desktop::Event event) {
        if (event == Desktop::Event::active || event == Desktop::Event::wake) pass();
      })) {}

// The listener holds `this`, so it has to go before the object does.
Minute::~Minute() { unlisten_(); }

void Minute::pass() {
  passed_ = passed_.peek() + 1;
  day_ = core::local_day(clock_.unix_ms());
}

void Minute::run() {
  if (timer_.isRunning()) return;
  timer_.start(std::chrono::minutes(1), [this] {
    pass();
    // Readers of the day aren't evaluated again while the day stays the same, so they can't
    // restart the timer as those of now() do.
    if (follows_day_) run();
  });
}

std::int64_t Minute::now() {
  // A fixed time returns before the subscription and the timer, so nothing ticks.
  if (const std::optional<std::int64_t> fixed = qvlNow.get()) return *fixed;
  passed_.get();
  run();
  return std::int64_t(clock_.unix_ms());
}

const core::Day& Minute::today() {
  follows_day_ = true;
  run();
  return day_;
}

View Age::body() const { return Text(shortRelativeTime(createdAt, library->get<Minute>().now())).fixed(); }

}  // namespace app
