#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "app/paged.h"
#include "app/ui/social/model.h"
#include "core/model/social/inbox.h"

namespace interface {
class CommunityClient;
}

namespace app {

// What the reader is told. It listens for as long as the account lasts, so its badge is right on every page. Only where
// there is a community client: library.get<NotificationsModel>().
class NotificationsModel final : public AccountModel {
 public:
  explicit NotificationsModel(LibraryModel&);

  SocialModel& social;
  Prop<std::uint64_t> unread{0};
  int badge() const;  // 0: none
  void refreshBadge() { badge_.run(); }
  void reload() override;

  Action watch();  // the page is shown and kept fresh, until the returned function is called
  void markAllRead();
  void open(const model::Notification&);

  std::optional<model::NotificationSettings> settings() const;  // none: they are not loaded
  Prop<std::optional<core::CoreError>> settingsError{};         // why not
  void loadSettings();
  void setEmailDigest(bool on) { change(&model::NotificationSettings::email_digest, on); }
  void setPush(bool on) { change(&model::NotificationSettings::push_enabled, on); }

  static bool pushRegistrationEnabled();  // QVL_PUSH_REGISTRATION=1

 private:
  void ask(Job&, const model::Cursor&, Paged<model::Notification>::Take);
  void hear(const model::LiveEvent&);
  void setUnread(std::uint64_t);
  void change(bool model::NotificationSettings::* which, bool on);

  interface::CommunityClient& client_;
  int counts_ = 0;  // rises with each: an answer that was asked for before the last one has an older
  int watchers_ = 0;
  bool is_badge_unknown_ = false;  // the last time it was asked for
  Prop<std::optional<model::NotificationSettings>> settings_{};
  Prop<Wishes::Moment> settings_asked_{0};
  core::Feed<model::LiveEvent>::Listening listening_;
  Refresh badge_;
  Job job_;

 public:
  Paged<model::Notification> items;
};

}  // namespace app
