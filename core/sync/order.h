#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "core/model/reading/status.h"
#include "core/model/sync/ops.h"

// The orders in which the library's lists are handed out. What the texts mean is not checked: every record has a place.
// Not `sync`: that is a function of the system.
namespace core::sync {

// The time "2026-05-01T10:00:00.5Z" as its seconds' text and its nanoseconds, which sort like the instants. Nothing for
// any other form; such times stand behind all others.
using InstantKey = std::optional<std::pair<std::string, std::uint32_t>>;
InstantKey instant_key(std::string_view time);
// Looks like a time of any zone, "2026-05-01 10:00:00+02:00"; whether there is such a day is not asked.
bool has_time_form(std::string_view text);

void sort_newest_first(std::vector<model::ReadingEvent>& events);

struct ProgressField {
  model::ReadingProgress progress;
  model::Hlc hlc;  // of the field that holds it
  model::Id op_id;
};
void sort_newest_first(std::vector<ProgressField>& fields);

// Reading sessions: the latest finished first, then those that go on, the latest started first.
template <class Session>
void sort_sessions(std::vector<Session>& sessions) {
  std::ranges::sort(sessions, [](const Session& a, const Session& b) {
    return std::tie(a.finished_on, a.started_on, a.id) > std::tie(b.finished_on, b.started_on, b.id);
  });
}

}  // namespace core::sync
