#include "core/service/live.h"

#include <algorithm>
#include <chrono>
#include <random>
#include <utility>

#include "core/base/log.h"
#include "core/service/core.h"
#include "core/service/event_stream.h"

namespace service {
namespace {

using namespace std::chrono_literals;
using core::Level;
using core::Stop;
using model::LiveState;
using Time = core::Clock::Time;

constexpr const char* live_log = "qvl_core::live";
constexpr Time longest_silence = 45s;  // the service says something every 15 s
constexpr Time wait_without_sign_in = 60s;
constexpr Time shortest_retry = 500ms, longest_retry = 60s;  // that the service may ask for
constexpr Time longest_wait = 24h * 365;

class Line {
 public:
  Line(Core& core, LivePlace place, const std::function<void(LiveReport)>& tell)
      : core_(core), place_(std::move(place)), tell_(tell) {}

  [[noreturn]] void keep_open(const Stop& stop) {
    for (;;) {
      tell_(LiveState::connecting);
      const Time wait = connect(stop);
      tell_(LiveState::offline);
      core_.clock.sleep(wait, stop);
    }
  }

 private:
  // Hears events until the line breaks. Gives the time to wait before the next try.
  Time connect(const Stop& stop) {
    std::shared_ptr<Account> account;
    api_client::Credential credential;
    try {
      account = core_.session.account(stop);
      credential = core_.session.fresh_credential(*account, stop);
    } catch (const core::Failure& failure) {
      core::log(Level::debug, live_log, "live: no credential", {{"error", failure}});
      if (failure.error().category != core::ErrorCategory::unauthenticated) return next_wait();
      ++failures_;
      return wait_without_sign_in;
    }
    if (std::exchange(place_.generation, account->generation) != account->generation) place_.last_event_id.reset();

    std::optional<net::Response> stream;
    try {
      stream = open(credential, stop);
    } catch (const core::Failure& failure) {
      core::log(Level::debug, live_log, "live: connect failed", {{"error", failure}});
      const auto* refusal = dynamic_cast<const api_client::ApiError*>(&failure);
      if (!refusal || !refusal->retry_after) return next_wait();
      ++failures_;
      const auto asked = std::min<std::uint64_t>(*refusal->retry_after, longest_wait / 1s);
      return std::max<Time>(std::chrono::seconds(asked), retry_ / 2);
    }

    failures_ = 0;
    tell_(LiveState::live);
    try {
      hear(*stream, *account, stop);
    } catch (const core::Failure&) {}  // every line breaks some day
    return next_wait();
  }

  net::Response open(const api_client::Credential& credential, const Stop& stop) const {
    api_client::Request request{.address = "/v1/live",
                                .headers = {{"Accept", "text/event-stream"}, {"Cache-Control", "no-store"}}};
    if (place_.last_event_id) request.headers.push_back({"Last-Event-ID", *place_.last_event_id});
    net::Response response = core_.api.open(request, credential, stop);
    if (response.ok()) return response;
    throw api_client::ApiError::refusal(response.status, response.headers, response.all(stop));
  }

  void hear(net::Response& stream, const Account& account, const Stop& stop) {
    SseParser parser(place_.last_event_id);
    Time heard = core_.clock.now();
    while (const auto bytes = stream.next(stop, longest_silence)) {
      // This program has slept, though the line still stands. Only a new one tells whether the sign-in does, too.
      const Time now = core_.clock.now();
      if (now - std::exchange(heard, now) >= longest_silence) return;
      LiveNews news;
      for (const SseEvent& event : parser.push(*bytes))
        if (auto known = model::read_live_event(event.name, event.data)) news.events.push_back(*std::move(known));
      if (const auto wish = parser.retry_ms())
        retry_ = std::clamp(Time(std::min<std::uint64_t>(*wish, longest_retry.count())), shortest_retry, longest_retry);

      core_.accounts.check(account);  // what another reader's line still says is for nobody
      if (news.events.empty() && place_.last_event_id == parser.last_event_id()) continue;
      place_.last_event_id = parser.last_event_id();
      news.place = place_;
      tell_(std::move(news));
    }
  }

  // Twice as long after each failure, and never the same: programs that lost the service together do not come back
  // together.
  Time next_wait() {
    const Time longest = std::min(retry_ * (1 << std::min(failures_++, 16)), longest_retry);
    return Time(std::uniform_int_distribution((retry_ / 2).count(), longest.count())(random_));
  }

  Core& core_;
  LivePlace place_;
  const std::function<void(LiveReport)>& tell_;
  Time retry_ = 3s;
  int failures_ = 0;  // since the last line that stood
  std::minstd_rand random_{std::random_device()()};
};

}  // namespace

void hear_live_events(Core& core, LivePlace place, const std::function<void(LiveReport)>& tell, const Stop& stop) {
  Line(core, std::move(place), tell).keep_open(stop);
}

}  // namespace service
