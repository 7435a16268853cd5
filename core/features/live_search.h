#pragma once
#include <algorithm>
#include <chrono>
#include <deque>
#include <optional>
#include <stop_token>
#include <string>
#include <utility>
#include <vector>

#include "core/base/guarded.h"

namespace features {

// A search that follows the typing: only the newest counts, and the hits of the last queries are kept.
template <class Hit>
class LiveSearch {
 public:
  using Hits = std::vector<Hit>;
  static constexpr std::chrono::milliseconds debounce{250};
  static constexpr std::size_t most_recent = 32;

  // Stops the search before, and gives what the next will stop. Call it where the search is asked for: workers begin in
  // no certain order.
  std::stop_source begin() {
    std::stop_source fresh;
    std::stop_source before = std::exchange(state_.lock()->current, fresh);
    before.request_stop();
    return fresh;
  }

  std::optional<Hits> recall(const std::string& key) {
    auto state = state_.lock();
    const auto found = std::ranges::find(state->recent, key, &Entry::first);
    if (found == state->recent.end()) return {};
    std::rotate(found, found + 1, state->recent.end());
    return state->recent.back().second;
  }

  void remember(const std::string& key, Hits hits) {
    auto state = state_.lock();
    std::erase_if(state->recent, [&](const Entry& entry) { return entry.first == key; });
    state->recent.emplace_back(key, std::move(hits));
    if (state->recent.size() > most_recent) state->recent.pop_front();
  }

 private:
  using Entry = std::pair<std::string, Hits>;
  struct State {
    std::stop_source current;
    std::deque<Entry> recent;  // the last used at the back
  };
  core::Guarded<State> state_;
};

}  // namespace features
