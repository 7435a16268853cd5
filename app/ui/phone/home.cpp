/*
 * Builds the first page of the Home tab. With a timeline to show, it hands HomePickUp to the
 * timeline view and loads the model again on refresh; without one HomePickUp stands alone in a
 * scroll. The bell in the toolbar takes its number from the notifications model, asks for a new
 * one when it comes into sight, and pushes the notifications route on the phone's stack.
 */
#include "app/ui/phone/screens.h"
#include "app/ui/reading/board_model.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/timeline/views.h"
#include "view/touch.h"

namespace app {
namespace {

struct NotificationsButton {
  LibraryModel& library;

  View body() const {
    NotificationsModel& inbox = library.get<NotificationsModel>();
    // Zero becomes the empty string, and this string decides both bubble and value: 3 gives a
    // bubble "3" and "3 unread", 0 gives neither.
    const std::string unread = inbox.badge() ? std::to_string(inbox.badge()) : "";
    const View badge = If(!unread.empty(), [&] {
      return Text(unread)
          .font(Caption2, Weight::bold)
          .color(QvlColor::onAccent)
          .fixed()
          .padding(Horizontal, 4)
          .background(QvlColor::accent, QvlShape::capsule)
          .offset(10, -8);
    });
    return onSight(Button(Icon("bell").overlay(badge, TopTrailing, false),
                          [this] { library.navigation.phone->push(route::notifications); })
                       .label("Notifications")
                       .value(unread.empty() ? "" : unread + " unread"),
                   [&inbox] { inbox.refreshBadge(); });
  }
};

}  // namespace

View PhoneHomeView(LibraryModel& library) {
  const interface::Clients& clients = library.clients;
  const View screen = hasTimeline(clients)
                          ? View(TimelineView{library.get<TimelineModel>(), HomePickUp(library)}).refresh([&library] {
                              library.get<TimelineModel>().load();
                            })
                          : Scroll(VStack({HomePickUp(library)}).padding(QvlSpace::pageCompact));
  return (clients.reading ? library.get<ReadingBoardModel>().keepLoaded(screen.fill()) : screen)
      .title("Home")
      .toolbar(If(clients.social && clients.community, [&] { return NotificationsButton{library}; }));
}

}  // namespace app
