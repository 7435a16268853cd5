/*
 * Shows the notifications page with its entry and tools, and the notification section of the
 * settings. Both read one NotificationsModel from the library, which keeps the rows, the unread
 * count and the settings; the views hold no state and send presses back to it. While the page is
 * up, its task keeps a watch open on the model, and that lets live events refresh the list. Kinds
 * without a symbol are dropped before rows are built, so the row code can count on having one.
 */
#include "app/ui/social/inbox.h"

#include "app/ui/design/emblem.h"
#include "app/ui/design/empty.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/social/paging.h"
#include "view/touch.h"

namespace app {
namespace {

using model::Notification;

// Null for those that the inbox does not show.
const char* symbolOf(model::NotificationKind kind) {
  // There is no default, so a compiler that checks enum switches can point here when a kind is
  // added. Until it gets a case, it ends in the null below and stays out of the list.
  switch (kind) {
    using enum model::NotificationKind;
    case follow: return "person.badge.plus";
    case follow_request:
    case club_join_request: return "person.crop.circle.badge.questionmark";
    case like: return "heart";
    case comment: return "bubble.left";
    case reply:
    case club_reply: return "arrowshape.turn.up.left";
    case mention:
    case club_mention: return "at";
    case club_invite: return "person.3";
    case club_pick: return "book";
    case club_deadline: return "calendar.badge.clock";
    case club_meeting: return "calendar";
    case import_finished: return "square.and.arrow.down";
    case book_recommendation:
    case unknown: break;
  }
  return nullptr;
}

View InboxRow(NotificationsModel& inbox, const Notification& item) {
  const View club = If(item.club, [](const model::ClubRef& of) {
    return HStack({.gap = 4}, {emblemOf(of, 16), Text(of.name).font(Caption).color(QvlColor::inkSecondary)});
  });
  const View text = Text("\u200E" + item.text)  // reads from the left, though it begins with a name in Arabic
                        .font(Body, item.read ? Weight::regular : Weight::semibold)
                        .color(QvlColor::ink)
                        .label(item.text);
  const View line = HStack({.gap = 10}, {Icon(symbolOf(item.kind)).color(QvlColor::accent).frame(22).silent(),
                                         VStack({.gap = 2, .align = Leading}, {text, club}).fillWidth(Leading),
                                         item.read ? View() : Filled(circle(), QvlColor::accent).frame(8, 8)});
  // Holds a copy of the item, since the list may be replaced before the press.
  const Action open = [&inbox, item] { inbox.open(item); };
  const Action profile = [&inbox, handle = item.actor.handle] { inbox.social.library.navigation.openProfile(handle); };
  // Weight and dot show only the eye that an item is unread; the value says it in words.
  const View row =
      Button(line.padding(Vertical, 12), open)
          .buttonLook(PlainButton)
          .value(item.read ? "" : "Unread")
          .contextMenu(Group({Button(Label("Open", "arrow.forward.circle"), open),
                              Button(Label("View @" + item.actor.handle, "person.crop.circle"), profile)}));
  return swipeable(row, {.leading = {{"View Profile", "person.crop.circle", profile, {}, QvlColor::accent}}})
      .with(qvlRule());
}

struct NotificationsView {
  NotificationsModel& inbox;

  View content() const {
    // A copy, so that dropping rows leaves the model's list whole. The two closures below share
    // it, which keeps it alive after this function returns.
    const auto shown = std::make_shared<std::vector<Notification>>(*inbox.items.rows);
    std::erase_if(*shown, [](const Notification& one) { return !symbolOf(one.kind); });
    // No rows to show does not prove that there are none: a first page may hold only hidden kinds
    // while more follow. The footer has to stay then, as it does before the first load and after
    // an error.
    if (shown->empty() && inbox.items.isLoaded && !inbox.items.hasMore && !*inbox.items.error)
      return EmptyNotifications();
    const Items rows{shown->size(), [shown](std::size_t i) { return (*shown)[i].id.text(); },
                     [shown, &inbox = inbox](std::size_t i) { return InboxRow(inbox, (*shown)[i]); }};
    return Scroll(VStack({.gap = 16}, {LazyList(0, rows), PagingFooter(inbox.items)})
                      .padding(20)
                      .limit({.max_w = QvlTokens::readingWidth})
                      .fillWidth());
  }
  View body() const {
    // The task gets the function that ends the watch. Without that call watchers_ would stay above
    // zero, and live events would go on refetching a list that is no longer shown.
    return ZStack({content()}).fill().task([this] { return inbox.watch(); });
  }
};

struct Inbox final : Place {
  explicit Inbox(LibraryModel& library) : Place(library, "notifications", "") {}
  NotificationsModel& inbox() const { return library.get<NotificationsModel>(); }

  View rows() override { return Row(rowId(), Label("Notifications", "bell"), inbox().badge()); }
  std::string title(const std::string&) override { return "Notifications"; }
  View content(const std::string&) override { return NotificationsView{inbox()}; }
  View tools(const std::string&) override {
    const auto button = [this](const View& name) {
      return Button(name.label("Mark All Read"), [this] { inbox().markAllRead(); }).disabled(inbox().unread == 0u);
    };
    return FirstThatFits(Axis::horizontal, {button(Label("Mark All Read", "checkmark.circle")),
                                            button(Icon("checkmark.circle")).tooltip("Mark All Read")});
  }
  void refresh(const std::string&) override { inbox().items.refresh(); }
};

}  // namespace

// Both clients must be there before the model is asked for, as its constructor dereferences the
// community client.
std::unique_ptr<Place> inboxPlace(LibraryModel& library) {
  return library.clients.social && library.clients.community ? std::make_unique<Inbox>(library) : nullptr;
}

View NotificationSettingsSection(LibraryModel& library) {
  NotificationsModel& inbox = library.get<NotificationsModel>();
  const Action load = [&inbox] { inbox.loadSettings(); };
  const View header = Text("Notifications").task(load);
  const auto settings = inbox.settings();
  // Only a failure with nothing loaded takes over the section; after an earlier success the
  // toggles stay. A retry clears the error first, so the spinner shows next.
  if (!settings && *inbox.settingsError) return Section(header, {LoadFailure(readable(**inbox.settingsError), load)});
  if (!settings) return Section(header, {Spinner().label("Loading the notification settings")});
  // The getters ask the model anew and dereference without a check. That holds because this point
  // is reached only with settings loaded, and the model replaces them but never clears them.
  const View digest = Toggle("Weekly email digest", {[&inbox] { return inbox.settings()->email_digest; },
                                                     [&inbox](bool on) { inbox.setEmailDigest(on); }});
  const View push = Toggle("Push notifications", {[&inbox] { return inbox.settings()->push_enabled; },
                                                  [&inbox](bool on) { inbox.setPush(on); }});
  return Section(header, {digest, NotificationsModel::pushRegistrationEnabled() ? push : View()},
                 "You're notified about follows, follow requests, likes, comments, replies and mentions.");
}

}  // namespace app
