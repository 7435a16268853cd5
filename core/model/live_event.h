#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "core/base/ids.h"

namespace model {

struct TimelineNew {
  core::Id item_id;
  std::string actor_handle, at, kind;
  bool operator==(const TimelineNew&) const = default;
};
struct TimelineUpdated {
  core::Id item_id;
  std::uint64_t likes = 0, comments = 0, reshares = 0;
  bool operator==(const TimelineUpdated&) const = default;
};
struct TimelineRemoved {
  core::Id item_id;
  bool operator==(const TimelineRemoved&) const = default;
};
struct NotificationNew {
  core::Id notification_id;
  std::string kind;
  bool operator==(const NotificationNew&) const = default;
};
struct NotificationUnread {
  std::uint64_t count = 0;
  bool operator==(const NotificationUnread&) const = default;
};
struct CatalogUpdated {
  std::string kind;
  core::Id id;
  bool operator==(const CatalogUpdated&) const = default;
};
struct ClubUpdated {
  core::Id club_id;
  std::string what;
  std::optional<core::Id> thread_id;
  bool operator==(const ClubUpdated&) const = default;
};
struct ImportUpdated {
  core::Id import_id;
  bool operator==(const ImportUpdated&) const = default;
};
struct LiveReset {  // everything shown must be asked for again
  bool operator==(const LiveReset&) const = default;
};

// A notice of the service that something changed there.
using LiveEvent = std::variant<TimelineNew, TimelineUpdated, TimelineRemoved, NotificationNew, NotificationUnread,
                               CatalogUpdated, ClubUpdated, ImportUpdated, LiveReset>;

enum class LiveState { connecting, live, offline };

}  // namespace model
