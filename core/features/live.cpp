#include "core/interface/live.h"

#include <optional>
#include <tuple>
#include <utility>

#include "core/features/clubs/context.h"
#include "core/features/makers.h"
#include "core/service/live.h"

namespace features {
namespace {

using core::Feed;
using model::LiveEvent;
using model::LiveState;
using service::LiveReport;

class Live final : public interface::LiveClient {
 public:
  explicit Live(const Context& context) : context_(context) {}

  Feed<LiveEvent>::Listening onEvent(std::function<void(LiveEvent)> hear) override {
    return events_.listen(std::move(hear));
  }
  Feed<LiveState>::Listening onState(std::function<void(LiveState)> hear) override {
    return states_.listen(std::move(hear), state_);
  }
  LiveState state() const override { return state_; }

  void start() override {
    if (std::exchange(is_started_, true)) return;
    place_ = {};
    has_stood_ = false;
    connect();
  }
  void pause() override {
    if (line_) disconnect();
  }
  void resume() override {
    if (is_started_ && (!line_ || is_waiting_)) connect();
  }
  void stop() override {
    is_started_ = false;
    disconnect();
  }

 private:
  // A line to the service. Once it goes nobody hears its late reports; what they told comes again with the next line.
  struct Line {
    Line() = default;
    Line(const Line&) = delete;
    ~Line() { end.request_stop(); }

    std::stop_source end;
    Feed<LiveReport>::Listening reports;
  };

  void connect() {
    is_waiting_ = false;
    const auto reports = std::make_shared<Feed<LiveReport>>();
    line_.emplace().reports = reports->listen([this](LiveReport report) { take(std::move(report)); });
    tell(LiveState::connecting);  // not only when the line says so: until then it would count as lost
    context_.workers.run(line_->end, [&core = context_.core, place = place_, reports](const core::Stop& stop) {
      service::hear_live_events(core, place, [&](const LiveReport& report) { reports->send(report); }, stop);
    });
  }
  void disconnect() {
    line_.reset();
    tell(LiveState::offline);
  }

  void take(LiveReport report) {
    if (const auto* state = std::get_if<LiveState>(&report)) {
      is_waiting_ = *state == LiveState::offline;
      if (*state != state_) tell(*state);
      return;
    }
    if (state_ != LiveState::live) tell(LiveState::live);  // that report was dropped while this thread was busy
    auto& news = std::get<service::LiveNews>(report);
    place_ = std::move(news.place);
    for (const LiveEvent& event : news.events) pass_on(event);
  }
  void pass_on(const LiveEvent& event) {
    std::ignore = context_.now([&](service::Account& account) { return forget_changed_clubs(account, event), true; });
    events_.send(event);
  }
  void tell(LiveState state) {
    state_ = state;
    states_.send(state);
    // Before its first event the service doesn't learn where the last line ended, and tells nothing of what was missed.
    if (state == LiveState::live && std::exchange(has_stood_, true) && !place_.last_event_id)
      pass_on(model::LiveReset());
  }

  const Context context_;
  Feed<LiveEvent> events_;
  Feed<LiveState> states_{8};
  LiveState state_ = LiveState::offline;
  bool is_started_ = false, is_waiting_ = false, has_stood_ = false;
  service::LivePlace place_;
  std::optional<Line> line_;  // none while paused
};

}  // namespace

std::unique_ptr<interface::LiveClient> make_live(const Context& context) { return std::make_unique<Live>(context); }

}  // namespace features
