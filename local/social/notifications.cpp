// What a reader is told, and by which ways.
#include "local/social/notifications.h"

#include "core/model/live_event.h"
#include "core/model/social/push.h"
#include "local/live.h"
#include "local/social/asked.h"

namespace local::social {
namespace {

using model::Notification;

// The number is the row's own and gives the order of the inbox. It stands beside the notification
// because the id shown to clients says nothing of that order to this code, and mark_read works
// with numbers too.
struct Told {
  std::int64_t number = 0;
  Notification notification;
};

// The newest first; none from whom the reader does not meet any more.
std::vector<Told> inbox(const Community& community) {
  // The filter runs when the inbox is read, so a hidden row stays in the table and comes back if
  // the reader may see its actor's name again.
  std::vector<Told> all;
  core::Statement row = community.database.query(
      "SELECT number, id, actor, at, is_read, record FROM notifications WHERE reader = ? ORDER BY number DESC",
      community.viewer.text());
  while (row.next()) {
    const Id actor = Id::parse(row.text(2));
    if (community.sight(actor) < Sight::name) continue;
    auto one = record_of<Notification>(row.text(5));
    // The record was encoded by notify before the row had an id, and holds a placeholder there.
    // Id, actor, time and read mark must therefore come from the columns; the actor's summary is
    // looked up anew, so a changed name shows in old notifications too.
    one.id = Id::parse(row.text(1));
    one.actor = community.summary(actor);
    one.created_at = row.text(3);
    one.read = row.integer(4) != 0;
    all.push_back({row.integer(0), std::move(one)});
  }
  return all;
}

// Expects the list that inbox has filtered, so that the count agrees with what the reader can
// open.
std::uint64_t unread(const std::vector<Told>& all) {
  return std::ranges::count_if(all, [](const Told& told) { return !told.notification.read; });
}

model::NotificationPage notifications(Asked& asked) {
  asked.my_profile();
  const std::vector<Told> all = inbox(asked);
  auto page = asked.page(all, [](const Told& told) { return told.notification; });
  // The count is of the whole inbox, not of the page: with 30 unread and a page of 20, it says 30.
  return {std::move(page.items), unread(all), page.next_cursor};
}

void mark_read(Asked& asked) {
  // Without up_to the bound is the largest number there is, so the whole inbox is marked.
  std::int64_t last = std::numeric_limits<std::int64_t>::max();
  if (const auto bound = asked.body<model::MarkNotificationsRead>().up_to) {
    // The id is looked up together with the reader, so the id of somebody else's notification is
    // answered as not found. If it stands at number 7, then 7 and what is older become read, and 8
    // stays as it was.
    core::Statement row = asked.database.query("SELECT number FROM notifications WHERE reader = ? AND id = ?",
                                               asked.viewer.text(), bound->text());
    if (!row.next()) throw not_found("there is no such notification");
    last = row.integer(0);
  }
  asked.database.run("UPDATE notifications SET is_read = 1 WHERE reader = ? AND number <= ?", asked.viewer.text(),
                     last);
  // Must follow the update, since the count is taken afresh from the table.
  tell_unread(asked);
}

model::NotificationSettings settings(Asked& asked) {
  asked.my_profile();
  core::Statement row =
      asked.database.query("SELECT record FROM notification_settings WHERE reader = ?", asked.viewer.text());
  // One who has never saved settings has push enabled; no row is written for that.
  return row.next() ? record_of<model::NotificationSettings>(row.text(0))
                    : model::NotificationSettings{.push_enabled = true};
}

model::NotificationSettings save_settings(Asked& asked) {
  const auto wish = asked.body<model::NotificationSettings>();
  // The wish replaces the record whole; nothing of the former settings is merged in.
  asked.database.run("INSERT OR REPLACE INTO notification_settings VALUES (?, ?)", asked.viewer.text(),
                     json::encode(wish));
  return wish;
}

// A token names one device, which belongs to who has registered it last.
model::PushDevice register_device(Asked& asked) {
  const auto wish = asked.body<model::RegisterPushDevice>();
  // An empty token needs its own test, as the search finds no wrong character in it. Upper-case
  // digits are refused, so one device cannot be registered under two spellings.
  if (wish.token.empty() || wish.token.find_first_not_of("0123456789abcdef") != std::string::npos)
    throw invalid("the token must be hexadecimal");
  // The answer shows the end of the token alone. A token of 20 characters is cut from position 12;
  // one of 5 is shown whole, as the minimum keeps the subtraction from going below zero.
  const std::size_t suffix = std::min<std::size_t>(wish.token.size(), 8);
  const model::PushDevice device{Id::at(asked.now_ms), wish.platform, wish.token.substr(wish.token.size() - suffix),
                                 asked.now()};
  asked.database.run("INSERT OR REPLACE INTO push_devices VALUES (?, ?, ?)", wish.token, device.id.text(),
                     asked.viewer.text());
  asked.status = 201;
  return device;
}

void remove_device(Asked& asked) {
  // With the reader in the condition, somebody else's device is left alone. An id that matches
  // nothing is no error, so the call can be repeated.
  asked.database.run("DELETE FROM push_devices WHERE id = ? AND reader = ?", asked.request.variable("id"),
                     asked.viewer.text());
}

}  // namespace

void tell_unread(const Community& community) {
  Live::store(community.database, community.viewer, "notification.unread",
              json::encode(model::NotificationUnread{unread(inbox(community))}));
}

void notify(const Community& community, const Id& reader, Notification notification) {
  if (reader == community.viewer && notification.kind != model::NotificationKind::import_finished) return;
  if (community.sight(reader) < Sight::name) return;
  notification.id = reader;  // any: the same act must give the same record
  // Encoded before the new id and the time are known. Two equal acts thus give equal text, which
  // the insert below compares.
  const std::string record = json::encode(notification);
  const Id id = Id::at(community.now_ms);
  // Test and insert are one statement. Follow, unfollow and follow again give one row while the
  // first is unread; once it is read, the next follow gives a new row. Where nothing is inserted,
  // no live event is sent either.
  if (!community.database.run(
          "INSERT INTO notifications(id, reader, actor, at, is_read, record) SELECT ?1, ?2, ?3, ?4, 0, ?5 WHERE NOT"
          " EXISTS (SELECT 1 FROM notifications WHERE reader = ?2 AND actor = ?3 AND record = ?5 AND NOT is_read)",
          id.text(), reader.text(), community.viewer.text(), community.now(), record))
    return;
  // Encoding the enum gives JSON text with quotes around it; reading that back as a JSON value
  // yields the bare name.
  const std::string kind = *record_of<json::Value>(json::encode(notification.kind)).text();
  Live::store(community.database, reader, "notification.new", json::encode(model::NotificationNew{id, kind}));
  // tell_unread counts for the viewer, so the receiver is made the viewer of a second Community.
  tell_unread({community.database, community.catalog, reader, community.now_ms});
}

void add_notifications(Routes& routes) {
  add(routes, "GET /me/notifications", notifications);
  add(routes, "POST /me/notifications/read", mark_read);
  add(routes, "GET /me/notification-settings", settings);
  add(routes, "PUT /me/notification-settings", save_settings);
  add(routes, "POST /me/push-devices", register_device);
  add(routes, "DELETE /me/push-devices/{id}", remove_device, Profile::not_needed);
}

}  // namespace local::social
