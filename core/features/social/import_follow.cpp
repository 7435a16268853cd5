// The live line only says when to look again; every report is made of fresh answers.
#include <algorithm>

#include "core/api_client/imports.h"
#include "core/base/log.h"
#include "core/features/invalid.h"
#include "core/features/social/history_import.h"
#include "core/model/social/import_texts.h"
#include "core/service/live.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using model::LiveState;
using Time = core::Clock::Time;

// Without a live line the waits grow from 500 to 750 and 1125 ms and so on, up to 5 s. With one, a
// look at least every 15 s still catches what the line didn't tell.
constexpr Time budget = 600s, longest_connect = 10s, live_wait = 15s, first_poll = 500ms, longest_poll = 5s;
constexpr int most_pages = 30, most_unreadable = 5;

// A line of its own, for as long as this lasts.
class Listener {
 public:
  Listener(const Asking& service, const core::Id& import) : service_(service) {
    // A copy with a stop of its own, so that the line can be ended without ending the caller's
    // work. The task shares heard_ and copies the id, as it may still be running when the Listener
    // is gone.
    Asking listening = service;
    listening.stop = end_.get_token();
    listening.beside([heard = heard_, import](const Asking& same) {
      service::hear_live_events(
          same.context.core, {}, [&](const service::LiveReport& report) { take(*heard, import, report); }, same.stop);
    });
  }
  ~Listener() { end_.request_stop(); }

  void wait_for_line() {
    auto heard = heard_->lock();
    heard.wait_until(service_.context.clock, service_.context.clock.now() + longest_connect, service_.stop,
                     [&] { return heard->is_live.has_value(); });
    // The first refresh comes right after this and covers whatever was reported so far.
    heard->is_due = false;
  }

  bool is_live() const { return heard_->lock()->is_live == true; }

  void wait_for_news(Time at_most) {
    // Reckoned before heard_ is locked here, as is_live takes the same lock.
    const Time wait = std::min(at_most, is_live() ? live_wait : poll_);
    auto heard = heard_->lock();
    const bool was_woken = heard.wait_until(service_.context.clock, service_.context.clock.now() + wait, service_.stop,
                                            [&] { return heard->is_due; });
    // Only a wait that ran out without a live line makes the next one longer.
    if (!was_woken && heard->is_live != true) poll_ = std::min(poll_ * 3 / 2, longest_poll);
    // An event shows that the import is moving, so polling starts quick again should the line
    // drop.
    if (std::exchange(heard->has_event, false)) poll_ = first_poll;
    heard->is_due = false;
  }

 private:
  struct Heard {
    std::optional<bool> is_live;  // nothing until the first try has ended
    bool is_due = false, has_event = false;
  };

  static void take(core::Guarded<Heard>& guarded, const core::Id& import, const service::LiveReport& report) {
    if (const auto* news = std::get_if<service::LiveNews>(&report)) {
      // A reset counts as news whichever import is followed.
      const bool is_ours = std::ranges::any_of(news->events, [&](const model::LiveEvent& event) {
        const auto* updated = std::get_if<model::ImportUpdated>(&event);
        return updated ? updated->import_id == import : std::holds_alternative<model::LiveReset>(event);
      });
      if (auto heard = guarded.lock(); is_ours) heard->is_due = heard->has_event = true;
      return;
    }
    const LiveState state = std::get<LiveState>(report);
    if (state == LiveState::connecting) return;
    if (state == LiveState::offline)
      core::log(core::Level::debug, "qvl_core::reading_import", "import follow: no live stream, polling");
    auto heard = guarded.lock();
    const bool is_live = state == LiveState::live;
    // From nothing to offline is no change, as nothing counts as not live. From nothing to live,
    // or between live and offline, a look is due.
    if (heard->is_live.value_or(false) != is_live) heard->is_due = true;  // events may have been missed
    heard->is_live = is_live;
  }

  const Asking& service_;
  const std::shared_ptr<core::Guarded<Heard>> heard_ = std::make_shared<core::Guarded<Heard>>();
  std::stop_source end_;
  Time poll_ = first_poll;
};

interface::ImportProgress refresh(const Asking& service, const core::Id& import, std::optional<std::string> after,
                                  bool wants_rows) {
  // The status is asked for before the rows: once it says that the import has ended, the rows read
  // after it can include the last ones.
  interface::ImportProgress progress{service.ask(api_client::import_status(import)), {}, std::move(after)};
  for (int pages = 0; wants_rows && pages < most_pages; ++pages) {
    model::ImportedRowPage page = import_rows(service, import, {}, progress.cursor);
    std::ranges::move(page.items, std::back_inserter(progress.rows));
    if (!page.next_cursor) {
      // On the last page, resume is where the next refresh goes on; when it is empty, the cursor
      // stays as it was.
      if (!page.resume.empty()) progress.cursor = page.resume;
      break;
    }
    progress.cursor = page.next_cursor;
  }
  return progress;
}

}  // namespace

model::ImportSummary follow_import(const Asking& service, const core::Id& import, std::optional<std::string> after,
                                   const std::function<void(interface::ImportProgress)>& report) {
  const core::Clock& clock = service.context.clock;
  const Time end = clock.now() + budget;
  Listener listener(service, valid("import_id", import));
  listener.wait_for_line();
  // A continue passes through this wait too. The time left can be below zero by then, hence the
  // max.
  for (int unreadable = 0;; listener.wait_for_news(std::max(end - clock.now(), Time(0)))) {
    interface::ImportProgress progress;
    try {
      progress = refresh(service, import, after, bool(report));
    } catch (const api_client::ApiError& error) {
      const bool is_unreadable = error.status == 0 && error.error().category == core::ErrorCategory::internal;
      // Five unreadable answers in a row are borne, the sixth is thrown. `after` is still that of
      // the last good round, so the next one asks again for the rows that were lost.
      if (!is_unreadable || ++unreadable > most_unreadable) throw;
      continue;
    }
    unreadable = 0;
    after = progress.cursor;
    progress.live = listener.is_live();
    // Copied before progress is moved into report, which hears of a failed import before the
    // failure is thrown.
    const model::ImportSummary summary = progress.summary;
    if (report) report(std::move(progress));
    if (summary.state == model::ImportState::failed)
      throw core::Failure(core::ErrorCategory::internal,
                          summary.reason.value_or("Importing this file failed. Try it again."));
    // When the budget is used up, the summary can still be that of a running import; callers must
    // look at its state.
    if (!model::is_running(summary) || clock.now() >= end) return summary;
  }
}

}  // namespace features
