/*
 * Checks the orders in which events, progress and sessions are listed, newest first, with what
 * settles a tie and where undated entries go.
 */
#include "core/sync/order.h"

#include <gtest/gtest.h>

namespace core::sync {
namespace {

// Times not written in full UTC form go last whatever their year, by id downwards from d to a.
// Equal instants fall by id as well, and .5 is later than .45.
TEST(Order, PutsReadingEventsInTheOrderOfTheirInstants) {
  // From first to last.
  const std::pair<const char*, const char*> expected[] = {
      {"2024-13-45T99:99:99Z", "a"},           {"2024-12-01T10:00:00Z", "a"},      {"2024-05-01T10:00:00.5Z", "a"},
      {"2024-05-01T10:00:00.45Z", "b"},        {"2024-05-01T10:00:00Z", "b"},      {"2024-05-01T10:00:00.000Z", "a"},
      {"2024-05-01t10:00:00z", "d"},           {"2025-05-01T12:00:00+02:00", "c"}, {"2025-05-01T12:00:00.Z", "b"},
      {"2025-05-01T12:00:00.0123456789Z", "a"}};
  std::vector<model::ReadingEvent> events;
  // Inserting at the front makes the input the exact reverse, so a sort that does nothing would
  // fail.
  for (const auto& [at, id] : expected) events.insert(events.begin(), {.id = id, .at = at});
  sort_newest_first(events);
  ASSERT_EQ(events.size(), std::size(expected));
  for (std::size_t at = 0; at < events.size(); ++at) EXPECT_EQ(events[at].at, expected[at].first) << at;
}

TEST(Order, OfEqualProgressTheLaterWrittenStandsFirst) {
  std::vector<ProgressField> fields(3);
  fields[0].hlc = {1, 0, "a"};
  fields[1].hlc = {1, 1, "a"};
  // Its clock is the lowest, yet it goes first because it has a time.
  fields[2].progress.updated_at = "2024-05-01T10:00:00Z";
  sort_newest_first(fields);
  EXPECT_EQ(fields[0].hlc.ms, 0u);
  EXPECT_EQ(fields[1].hlc.counter, 1u);
}

TEST(Order, PutsSessionsThatGoOnBehindFinishedOnes) {
  struct Session {
    std::optional<std::string> finished_on, started_on;
    int id;
  };
  // Of the two finished on 1 February the one with a start goes first. Those without dates fall by
  // id, 5 before 4.
  std::vector<Session> sessions = {{{}, {}, 4},           {{}, {}, 5},           {{}, "2024-03-01", 3},
                                   {"2024-01-15", {}, 2}, {"2024-02-01", {}, 1}, {"2024-02-01", "2024-01-01", 0}};
  sort_sessions(sessions);
  std::string ids;
  for (const Session& session : sessions) ids += std::to_string(session.id);
  EXPECT_EQ(ids, "012354");
}

}  // namespace
}  // namespace core::sync
