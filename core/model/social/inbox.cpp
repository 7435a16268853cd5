/*
 * Defines the JSON form of the inbox types: the words for the kinds, and the members that each
 * record carries. A member added to one of the structs has to be listed here too.
 */
#include "core/model/social/inbox.h"

#include "core/json/codec.h"

namespace model {

// The strings stand in the order of the NotificationKind enumerators, so a kind must be added at
// the same place in both lists.
JSON_OPEN_ENUM(NotificationKind, "follow", "follow_request", "like", "comment", "reply", "mention", "club_invite",
               "club_join_request", "club_pick", "club_deadline", "club_reply", "club_mention", "club_meeting",
               "book_recommendation", "import_finished", "unknown")
JSON_RECORD(Notification, F(id), F(kind), F(actor), F(review_id), F(comment_id), F(quote_id), F(activity_id), F(work),
            F(club), F(club_post_id), F(club_thread_id), F(club_meeting_id), F(recommendation_id), F(import_id),
            F(text), F(read), F(created_at))
JSON_RECORD(NotificationPage, F(items, tolerant), F(unread_count), F(next_cursor))
JSON_RECORD(NotificationSettings, F(push_enabled), F(email_digest))
JSON_RECORD(MarkNotificationsRead, F(up_to))

}  // namespace model
