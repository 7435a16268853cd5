#pragma once
#include "core/features/asking.h"
#include "core/model/social/inbox.h"

// The reader's notifications, and the ways by which the service sends them.
namespace features {

model::NotificationPage notification_page(const Asking& service, const std::optional<std::string>& cursor);
std::uint64_t unread_notifications(const Asking& service);
void mark_notifications_read(const Asking& service, const std::optional<core::Id>& up_to);
model::NotificationSettings notification_settings(const Asking& service);
model::NotificationSettings save_notification_settings(const Asking& service, model::NotificationSettings wanted,
                                                       const std::optional<model::NotificationSettings>& seen);
void register_push_device(const Asking& service, const std::string& token_hex, bool sandbox);  // until the sign-out

}  // namespace features
