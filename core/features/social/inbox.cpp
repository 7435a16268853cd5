/*
 * Passes the reader's notifications, their settings and the push device between the app and the
 * service. Reading goes straight through, while changes are checked here before anything is sent.
 * Saving the settings may first fetch them again, so that a change made elsewhere can be weighed.
 * Registering a device also leaves its id in the account's cache.
 */
#include "core/features/social/inbox.h"

#include "core/api_client/notifications.h"
#include "core/base/ascii.h"
#include "core/base/merge.h"
#include "core/features/invalid.h"
#include "core/model/social/push.h"

namespace features {

using api_client::json_body;

constexpr char settings_address[] = "/v1/social/me/notification-settings";
constexpr std::size_t longest_token = 200;

model::NotificationPage notification_page(const Asking& service, const std::optional<std::string>& cursor) {
  return service.ask(api_client::notifications(cursor, {}));
}

std::uint64_t unread_notifications(const Asking& service) {
  // Only the count is used, so the page asked for is as small as can be.
  return service.ask(api_client::notifications({}, 1)).unread_count;
}

void mark_notifications_read(const Asking& service, const std::optional<core::Id>& up_to) {
  if (up_to) valid("up_to", *up_to);
  service.send({.method = "POST",
                .address = "/v1/social/me/notifications/read",
                .body = json_body(model::MarkNotificationsRead{up_to})});
}

model::NotificationSettings notification_settings(const Asking& service) {
  return service.get<model::NotificationSettings>(settings_address);
}

model::NotificationSettings save_notification_settings(const Asking& service, model::NotificationSettings wanted,
                                                       const std::optional<model::NotificationSettings>& seen) {
  using Settings = model::NotificationSettings;
  // Without `seen` nothing is fetched, and `wanted` replaces the stored settings as it stands.
  if (seen)
    wanted =
        core::merged(*seen, wanted, notification_settings(service), &Settings::push_enabled, &Settings::email_digest);
  return service.ask<model::NotificationSettings>(
      {.method = "PUT", .address = settings_address, .body = json_body(wanted)});
}

void register_push_device(const Asking& service, const std::string& token_hex, bool sandbox) {
  const std::string token = core::lower_ascii(token_hex);
  // The token is lowered first, so upper-case hex passes too. One of 200 digits is taken, one of
  // 201 or an empty one is refused before any request.
  if (token.empty() || token.size() > longest_token || token.find_first_not_of("0123456789abcdef") != token.npos)
    throw invalid("token", "Not an APNs device token.");
  const model::RegisterPushDevice wish{sandbox ? model::PushPlatform::apns_sandbox : model::PushPlatform::apns, token};
  const auto device = service.ask<model::PushDevice>(
      {.method = "POST", .address = "/v1/social/me/push-devices", .body = json_body(wish)});
  // Written only once the service has answered, so a failed registration leaves the earlier note
  // in place.
  service.account->cache->set_meta(service::push_device_note, device.id.text());
}

}  // namespace features
