/*
 * Plain data for a reader's inbox: notifications, a page of them with the count of unread ones,
 * the settings, and the request that marks them as read. Each type is declared for JSON right
 * after its definition.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

enum class NotificationKind {
  follow,
  follow_request,
  like,
  comment,
  reply,
  mention,
  club_invite,
  club_join_request,
  club_pick,
  club_deadline,
  club_reply,
  club_mention,
  club_meeting,
  book_recommendation,
  import_finished,
  unknown
};
JSON_DECLARE(NotificationKind);

struct Notification {
  Id id;
  // follow has the value 0, so a new Notification is a follow, not an unknown one, until this is
  // set.
  NotificationKind kind{};
  ProfileSummary actor;
  // Nothing ties these ids to kind, so test each before use.
  std::optional<Id> review_id, comment_id, quote_id, activity_id;
  std::optional<WorkRef> work;
  std::optional<ClubRef> club;
  std::optional<Id> club_post_id, club_thread_id, club_meeting_id, recommendation_id, import_id;
  std::string text;
  bool read = false;
  std::string created_at;
};
JSON_DECLARE(Notification);

struct NotificationPage {
  std::vector<Notification> items;
  std::uint64_t unread_count = 0;
  Cursor next_cursor;
};
JSON_DECLARE(NotificationPage);

struct NotificationSettings {
  bool push_enabled = false, email_digest = false;
};
JSON_DECLARE(NotificationSettings);

struct MarkNotificationsRead {
  std::optional<Id> up_to;
};
JSON_DECLARE(MarkNotificationsRead);

}  // namespace model
