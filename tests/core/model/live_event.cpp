/*
 * Checks how a named event with a text payload is turned into a typed live event, or into nothing
 * when the name is unknown or the payload does not fit. The name chooses which payload is
 * expected, and the results are compared as whole values, so each field read from the text is
 * covered.
 */
#include "core/model/live_event.h"

#include <gtest/gtest.h>

namespace model {
namespace {

TEST(LiveEvent, IsReadByItsName) {
  // The two ids differ only in their last digit, so a field filled from the wrong member would
  // show up in the comparison.
  const std::string a = "0190b2a4-0000-7000-8000-00000000000a", b = "0190b2a4-0000-7000-8000-00000000000b";
  const core::Id A = core::Id::parse(a), B = core::Id::parse(b);
  // Unknown members are skipped, but a missing id, a repeated member, a trailing comma or an extra
  // array element gives no event. Counts are unsigned whole numbers: 18446744073709551615, the
  // largest in 64 bits, is read exactly, while -1 and 1.5 are refused. A club's thread id may be
  // absent. Names are case-sensitive, and "reset" ignores its payload, which need not even be
  // JSON.
  const struct {
    std::string name, data;
    std::optional<LiveEvent> event;
  } cases[] = {
      {"timeline.new", R"({"item_id":")" + a + R"(","actor_handle":"ann","at":"now","kind":"review"})",
       TimelineNew{A, "ann", "now", "review"}},
      {"timeline.updated", R"({"item_id":")" + a + R"(","likes":18446744073709551615,"comments":2,"reshares":0})",
       TimelineUpdated{A, ~0ull, 2, 0}},
      {"timeline.removed", R"({"other":[{}],"item_id":")" + a + R"("})", TimelineRemoved{A}},
      {"timeline.removed", R"({"other":[{}]})", {}},
      {"notification.new", R"({"notification_id":")" + a + R"(","kind":"k","kind":"k"})", {}},
      {"notification.unread", " {\"count\":0} \n", NotificationUnread{0}},
      {"notification.unread", R"({"count":-1})", {}},
      {"notification.unread", R"({"count":1.5})", {}},
      {"notification.unread", R"({"count":1},)", {}},
      {"catalog.updated", R"(["work",")" + b + R"("])", CatalogUpdated{"work", B}},
      {"catalog.updated", R"(["work",")" + b + R"(",1])", {}},
      {"club.updated", R"({"club_id":")" + a + R"(","what":"poll"})", ClubUpdated{A, ClubChange::poll, {}}},
      {"club.updated", R"({"club_id":")" + a + R"(","what":"post","thread_id":")" + b + R"("})",
       ClubUpdated{A, ClubChange::post, B}},
      {"club.updated", R"({"club_id":")" + a + R"(","what":"polls"})", {}},
      {"import.updated", R"({"import_id":")" + b + R"("})", ImportUpdated{B}},
      {"import.updated", R"({"import_id":"b"})", {}},
      {"reset", "anything", LiveReset{}},
      {"Reset", "", {}},
      {"", "{}", {}},
  };
  for (const auto& each : cases) EXPECT_EQ(read_live_event(each.name, each.data), each.event) << each.name << each.data;
}

}  // namespace
}  // namespace model
