/*
 * Keeps the unread count, the list of notifications and the notification settings in step with the
 * service. The count comes from live events, the badge request and the list's pages, and counts_
 * decides whether a page that arrives late may still set it. Live events refresh the list only
 * while a watcher is counted. Settings changes go through the library's wishes, whose moments tell
 * older answers from newer ones.
 */
#include "app/ui/social/inbox_model.h"

#include <algorithm>
#include <cstdlib>

#include "app/ui/social/conversations.h"
#include "app/ui/social/import_model.h"
#include "app/ui/social/work_model.h"
#include "core/interface/community.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::Notification;
using model::NotificationSettings;

static WishKey<NotificationSettings> settingsKey() { return {"notification-settings"}; }

NotificationsModel::NotificationsModel(LibraryModel& library)
    : social(library.get<SocialModel>()),
      client_(*library.clients.community),
      listening_(library.onEvent([this](const model::LiveEvent& event) { hear(event); })),
      badge_([this] { return client_.unreadNotifications(); },
             [this](const core::Result<std::uint64_t>& count) {
               // After a failure the last count stays. Only an unavailable service sets the flag
               // that makes reload ask again.
               is_badge_unknown_ = !count && count.error().category == core::ErrorCategory::unavailable;
               if (count) ++counts_, unread = *count;
             }),
      items([this](Job& job, const model::Cursor& cursor,
                   Paged<Notification>::Take take) { ask(job, cursor, std::move(take)); },
            [](const Notification& one) { return one.id.text(); }) {}

// Capped before the cast, so a huge count cannot overflow the int: 250 gives 99.
int NotificationsModel::badge() const { return static_cast<int>(std::min<std::uint64_t>(unread, 99)); }

// A sync has ended, so the service may be back.
void NotificationsModel::reload() {
  if (is_badge_unknown_) refreshBadge();
  if (watchers_ > 0 && items.error.peek()) items.refresh();
}

void NotificationsModel::setUnread(std::uint64_t count) {
  // A badge request under way could bring an older count, so it is dropped; raising counts_ does
  // the same for the counts in pages still on their way.
  badge_.cancel();
  ++counts_;
  unread = count;
}

void NotificationsModel::ask(Job& job, const model::Cursor& cursor, Paged<Notification>::Take take) {
  job.run(client_.notifications(cursor), [this, take, counts = counts_](core::Result<model::NotificationPage> page) {
    if (!page && page.error().is_profile_required())
      page = model::NotificationPage();  // nobody can reach such a reader
    if (!page) return take(std::unexpected(page.error()));
    // Say a page was asked for at counts_ 4 and a live count has raised it to 5: the page's rows
    // are still taken, its older count is not.
    if (counts == counts_) unread = page->unread_count;
    take(model::Page<Notification>{std::move(page->items), page->next_cursor});
  });
}

void NotificationsModel::hear(const model::LiveEvent& event) {
  const auto* const told = std::get_if<model::NotificationUnread>(&event);
  const bool isReset = std::holds_alternative<model::LiveReset>(event);
  if (!told && !isReset && !std::holds_alternative<model::NotificationNew>(event)) return;
  // Must be worked out before setUnread overwrites the old count. A fall from 5 to 3 means that
  // some were read, so the whole list is fetched again; a rise from 3 to 4 needs only the top.
  const bool isRead = told && told->count < unread.peek();  // on another computer, and anywhere in the list
  told ? setUnread(told->count) : refreshBadge();
  if (watchers_ > 0) isReset || isRead ? items.refresh() : items.refreshTop();
}

Action NotificationsModel::watch() {
  // A count, not a flag, so that watches may overlap. The returned function must be called once
  // for each watch, and not after the model is gone.
  ++watchers_;
  items.refresh();
  return [this] { --watchers_; };
}

// Up to the newest that the reader has seen: what has come since stays unread.
void NotificationsModel::markAllRead() {
  const auto newest = items.rows->empty() ? std::nullopt : std::optional(items.rows->front().id);
  job_.run(client_.markNotificationsRead(newest), [this, newest, counts = counts_](const core::Result<void>& done) {
    if (!done) return social.handle(done.error());
    // A count that came in while the request ran may include newer notifications, so zero must not
    // replace it.
    if (counts == counts_) setUnread(0);
    items.rows.edit([&](std::vector<Notification>& all) {
      // Starts at the row that was newest at the press: with D arrived above C, B and A, only C, B
      // and A turn read. If that row is gone, or there was none, the search returns the end and
      // nothing changes.
      for (auto one = std::ranges::find(all, newest, &Notification::id); one != all.end(); ++one) one->read = true;
    });
    items.refresh();
  });
}

void NotificationsModel::open(const Notification& item) {
  Navigation& navigation = social.library.navigation;
  switch (item.kind) {
    using enum model::NotificationKind;
    case follow:
    case follow_request: return navigation.openProfile(item.actor.handle);
    case like:
    case comment:
    case reply:
    case mention:
      // Each missing part falls back to a wider target: no work leads to the actor's profile, no
      // review to the work's page.
      if (!item.work) return navigation.openProfile(item.actor.handle);
      if (!item.review_id) return navigation.openWork(item.work->id, item.work->title);
      social.library.get<Reviews>().open(*item.review_id, *item.work);
      if (item.comment_id)
        social.library.get<Conversations>().open({.id = *item.review_id, .work = *item.work, .comments_enabled = true},
                                                 0, *item.comment_id);
      return;
    case import_finished: return social.library.get<ImportModel>().open(item.import_id);
    case club_join_request:
      if (item.club) navigation.openClubMembers(item.club->id);
      return;
    case club_reply:
    case club_mention:
      if (item.club && item.club_thread_id) return navigation.openClubThread(item.club->id, *item.club_thread_id, "");
      [[fallthrough]];
    case club_invite:
    case club_pick:
    case club_deadline:
    case club_meeting:
      if (item.club) navigation.openClub(item.club->id, item.club->name);
      return;
    case book_recommendation:
    case unknown: return;
  }
}

// --- Settings

std::optional<NotificationSettings> NotificationsModel::settings() const {
  if (!*settings_) return {};
  return social.library.wishes.shown(settingsKey(), **settings_, settings_asked_);
}

void NotificationsModel::loadSettings() {
  settingsError = std::nullopt;
  job_.run(client_.notificationSettings(), [this, asked = social.library.wishes.now()](
                                               const core::Result<NotificationSettings>& loaded) {
    // An answer older than what is held must not undo it: if the load was asked for at moment 5
    // and a save was answered at 7, the load is dropped, as it is while a change is still open.
    if (!loaded)
      settingsError = loaded.error();
    else if (asked >= settings_asked_.peek() && !social.library.wishes.isOpen(settingsKey()))  // else it is old
      settings_ = *loaded, settings_asked_ = asked;
  });
}

void NotificationsModel::change(bool NotificationSettings::* which, bool on) {
  // Starts from the settings as shown, with an open change included, so quick changes add up:
  // digest on, then push on, and the second request carries both.
  std::optional<NotificationSettings> wanted = settings();
  if (!wanted) return;
  (*wanted).*which = on;
  social.library.wishes.want(settingsKey(), *wanted,
                             WishRequest(
                                 std::string(model::phrase(model::OptimisticAction::notification_settings)),
                                 [this, wanted] { return client_.saveNotificationSettings(*wanted, settings_.peek()); },
                                 [this](const core::Result<NotificationSettings>& saved) {
                                   if (saved) settings_ = *saved, settings_asked_ = social.library.wishes.now();
                                 })
                                 .withoutRetry());
}

bool NotificationsModel::pushRegistrationEnabled() {
  // Unset counts as off, and so does any text but exactly “1”, such as “true”. Null has to be
  // tested first, as a string_view must not be built from it.
  const char* const value = std::getenv("QVL_PUSH_REGISTRATION");
  return value && std::string_view(value) == "1";
}

}  // namespace app
