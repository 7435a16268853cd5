#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "core/base/ids.h"
#include "core/json/record.h"

namespace model {

struct TimelineNew {
  core::Id item_id;
  std::string actor_handle, at, kind;
};
JSON_DECLARE(TimelineNew);

struct TimelineUpdated {
  core::Id item_id;
  std::uint64_t likes = 0, comments = 0, reshares = 0;
};
JSON_DECLARE(TimelineUpdated);

struct TimelineRemoved {
  core::Id item_id;
};
JSON_DECLARE(TimelineRemoved);

struct NotificationNew {
  core::Id notification_id;
  std::string kind;
};
JSON_DECLARE(NotificationNew);

struct NotificationUnread {
  std::uint64_t count = 0;
};
JSON_DECLARE(NotificationUnread);

struct CatalogUpdated {
  std::string kind;
  core::Id id;
};
JSON_DECLARE(CatalogUpdated);

enum class ClubChange { club, members, pick, progress, post, poll, meeting };
JSON_DECLARE(ClubChange);

struct ClubUpdated {
  core::Id club_id;
  ClubChange what{};
  std::optional<core::Id> thread_id;
};
JSON_DECLARE(ClubUpdated);

struct ImportUpdated {
  core::Id import_id;
};
JSON_DECLARE(ImportUpdated);

struct LiveReset {  // everything shown must be asked for again
  bool operator==(const LiveReset&) const = default;
};

// A notice of the service that something changed there.
using LiveEvent = std::variant<TimelineNew, TimelineUpdated, TimelineRemoved, NotificationNew, NotificationUnread,
                               CatalogUpdated, ClubUpdated, ImportUpdated, LiveReset>;

// Nothing for what this program does not know or cannot read: the stream goes on with the next event.
std::optional<LiveEvent> read_live_event(std::string_view name, std::string_view data);

enum class LiveState { connecting, live, offline };

}  // namespace model
