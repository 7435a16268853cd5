#pragma once
#include "core/model/social/inbox.h"
#include "local/routes.h"
#include "local/social/community.h"

namespace local::social {

// Puts a notification from the viewer into the inbox of `reader`, and says so on their live stream. The caller gives
// kind, text and what it is about; id, actor and time are filled in. Nothing comes of one's own act, but for a finished
// import, nor between two of whom one blocks the other, nor of the same act again while the first is unread.
//   notify(asked, other, {.kind = NotificationKind::follow, .text = name + " started following you"});
void notify(const Community& community, const Id& reader, model::Notification notification);

void tell_unread(const Community& community);  // the viewer's count, on their live stream

void add_notifications(Routes& routes);

}  // namespace local::social
