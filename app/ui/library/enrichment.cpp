/*
 * Repeats a page's request while its data is pending, on two triggers: the timed checks that
 * schedule chains, and service events that affects accepts. Both end in refresh, which starts the
 * pause that holds back further events.
 */
#include "app/ui/library/enrichment.h"

namespace app {

using namespace std::chrono_literals;

EnrichmentWatch::EnrichmentWatch(LibraryModel& library, std::chrono::milliseconds gap, Affects affects, Action again)
    : gap_(gap),
      refresh_(std::move(again)),
      check_(library.surroundings.after),
      pause_(library.surroundings.after),
      listening_(library.onEvent([this, affects = std::move(affects)](const model::LiveEvent& event) {
        const auto* const change = std::get_if<model::CatalogUpdated>(&event);
        if (!is_pending_ || !change || !affects(*change)) return;
        is_changed_ = true;
        if (!pause_.isRunning()) refresh();
      })) {}

void EnrichmentWatch::follow(bool pending) {
  // The same answer twice does nothing, so it doesn't restart the waits.
  if (std::exchange(is_pending_, pending) == pending) return;
  if (pending) return schedule(0);
  check_.cancel();
  pause_.cancel();
}

void EnrichmentWatch::schedule(std::size_t check) {
  static constexpr std::chrono::seconds waits[] = {4s, 8s, 18s};
  if (check == std::size(waits)) return;
  check_.start(waits[check], [this, check] {
    schedule(check + 1);
    refresh();
  });
}

void EnrichmentWatch::refresh() {
  // Cleared first, so that a change told during the pause sets it again and earns one refresh when
  // the pause ends; without such a change nothing follows.
  is_changed_ = false;
  if (gap_ > 0ms)
    pause_.start(gap_, [this] {
      if (is_changed_) refresh();
    });
  refresh_();
}

}  // namespace app
