#pragma once
#include <algorithm>
#include <deque>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "core/base/call.h"
#include "core/base/guarded.h"

namespace features {

// A search that follows the typing: only the newest counts, and the hits of the last queries are kept.
template <class Hit>
class LiveSearch {
 public:
  using Hits = std::vector<Hit>;
  static constexpr std::size_t most_recent = 32;

  // Stops the search before. What `run` gives or throws counts only while no newer search has begun.
  template <class Run, class Outcome = std::invoke_result_t<Run, core::Stop>>
  core::Call<Outcome> start(core::Workers& workers, Run run) {
    return {workers, [run, turn = begin()](const core::Stop& stop) {  // begun here: workers have no certain order
              const std::stop_callback with_caller(stop, [own = turn]() mutable { own.request_stop(); });
              try {
                Outcome outcome = run(turn.get_token());
                if (!turn.stop_requested()) return outcome;
              } catch (...) {
                if (!turn.stop_requested()) throw;
              }
              core::check(stop);
              return Outcome{.kind = Outcome::superseded};
            }};
  }
  void cancel() { begin(); }

  std::optional<Hits> recall(const std::string& key) {
    auto state = state_.lock();
    const auto found = std::ranges::find(state->recent, key, &Entry::first);
    if (found == state->recent.end()) return {};
    std::rotate(found, found + 1, state->recent.end());
    return state->recent.back().second;
  }

  // Hits that were asked for before the memory was emptied are as stale as those that it had.
  int emptied() { return state_.lock()->emptied; }
  void empty() {
    auto state = state_.lock();
    state->recent.clear();
    ++state->emptied;
  }
  void remember(const std::string& key, Hits hits, int emptied = 0) {
    auto state = state_.lock();
    if (emptied != state->emptied) return;
    std::erase_if(state->recent, [&](const Entry& entry) { return entry.first == key; });
    state->recent.emplace_back(key, std::move(hits));
    if (state->recent.size() > most_recent) state->recent.pop_front();
  }

 private:
  std::stop_source begin() {
    std::stop_source fresh;
    std::stop_source before = std::exchange(state_.lock()->current, fresh);
    before.request_stop();
    return fresh;
  }

  using Entry = std::pair<std::string, Hits>;
  struct State {
    std::stop_source current;
    std::deque<Entry> recent;  // the last used at the back
    int emptied = 0;
  };
  core::Guarded<State> state_;
};

}  // namespace features
