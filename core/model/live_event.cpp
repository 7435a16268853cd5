/*
 * Turns a named event with JSON data into a LiveEvent. read_live_event() finds the name in a
 * table, whose entry decodes the data into the matching record. A new kind of event needs its
 * record here, a place in the LiveEvent variant and a row in the table.
 */
#include "core/model/live_event.h"

#include "core/json/codec.h"

namespace model {

JSON_RECORD(TimelineNew, F(item_id), F(actor_handle), F(at), F(kind))
JSON_RECORD(TimelineUpdated, F(item_id), F(likes), F(comments), F(reshares))
JSON_RECORD(TimelineRemoved, F(item_id))
JSON_RECORD(NotificationNew, F(notification_id), F(kind))
JSON_RECORD(NotificationUnread, F(count))
JSON_RECORD(CatalogUpdated, F(kind), F(id))
JSON_ENUM(ClubChange, "club", "members", "pick", "progress", "post", "poll", "meeting")
JSON_RECORD(ClubUpdated, F(club_id), F(what), F(thread_id))
JSON_RECORD(ImportUpdated, F(import_id))

namespace {

// A failed decode gives nothing, so a half-filled event does not get out, and the error is
// dropped.
template <class T>
std::optional<LiveEvent> read(std::string_view data) {
  T event;
  json::Error error;
  if (!json::decode(data, event, error)) return {};
  return event;
}

// One function pointer type fits all rows because each reader returns the variant. "reset" ignores
// its data, so it succeeds whatever comes with it.
constexpr struct {
  std::string_view name;
  std::optional<LiveEvent> (*read)(std::string_view data);
} events[] = {{"timeline.new", read<TimelineNew>},
              {"timeline.updated", read<TimelineUpdated>},
              {"timeline.removed", read<TimelineRemoved>},
              {"notification.new", read<NotificationNew>},
              {"notification.unread", read<NotificationUnread>},
              {"catalog.updated", read<CatalogUpdated>},
              {"club.updated", read<ClubUpdated>},
              {"import.updated", read<ImportUpdated>},
              {"reset", [](std::string_view) { return std::optional<LiveEvent>(LiveReset()); }}};

}  // namespace

std::optional<LiveEvent> read_live_event(std::string_view name, std::string_view data) {
  for (const auto& event : events)
    if (event.name == name) return event.read(data);
  return {};
}

}  // namespace model
