#include "app/ui/design/empty.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/samples.h"

namespace app {

static View button(const QvlEmptyAction& action, bool prominent) {
  if (!action.action) return {};
  return Button(action.systemImage.empty() ? Text(action.title) : Label(action.title, action.systemImage),
                action.action)
      .controlSize(ControlSize::large)
      .with(qvlPill({.prominent = prominent}));
}

View QvlEmptyIntro::body() const {
  const auto words = [this](Align align) {
    const Views both{button(primary, true), button(secondary, false)};
    const View buttons =
        FirstThatFits(Axis::horizontal, {HStack({.gap = 12}, both), VStack({.gap = 12, .align = align}, both)});
    return VStack({.gap = 12, .align = align},
                  {Text(title).serif(Title).color(QvlColor::ink).heading(),
                   Text(text).font(Body).color(QvlColor::inkSecondary).fixed(false, true),
                   If(primary.action || secondary.action, [&] { return buttons.padding(Top, 8); })})
        .textAlign(align);
  };
  const View caption = Text("EXAMPLE").font(Caption2, Weight::semibold).tracking(0.8).color(QvlColor::inkSecondary);
  const View picture =
      VStack({.align = Leading}, {If(labelsExample, [&] { return caption; }), example}).mouseThrough().silent();
  const View beside = HStack({.gap = 48}, {words(Leading).limit({.min_w = 300, .max_w = 400, .align = Leading}),
                                           picture.limit({.min_w = 340, .max_w = 460})});
  const View below = VStack({.gap = 32}, {words(Center).limit({.max_w = 420}), picture.limit({.max_w = 420})});
  return FirstThatFits(Axis::horizontal, {beside, below}).fillWidth();
}

View QvlEmptyState::body() const {
  return Geometry([intro = intro](Size size) {
           return Scroll(View(intro)
                             .padding(Horizontal, 32)
                             .padding(Vertical, 48)
                             .limit({.max_w = 920})
                             .limit({.max_w = Unbounded, .min_h = size.h}));
         })
      .background(QvlColor::paper);
}

// --- Those of the program

View EmptyLibrary(Action importBooks, Action importCalibre) {
  return QvlEmptyState{{.title = "Your library starts here",
                        .text = importCalibre
                                    ? "Drop EPUB, MOBI or PDF files on this window, import them, or bring your calibre "
                                      "library over with its tags, read books and ratings."
                                    : "Drop EPUB, MOBI or PDF files on this window, or import them.",
                        .primary = {"Import Books…", "plus", std::move(importBooks)},
                        .secondary = {"Import from calibre…", "", std::move(importCalibre)},
                        .labelsExample = false,
                        .example = LibrarySample()}};
}
View EmptyDevices() {
  return QvlEmptyState{{.title = "No e-reader connected",
                        .text = "Plug in a Kindle, Kobo or other e-reader with a USB cable and it appears in the "
                                "sidebar under Devices. To send books, select them in your library and choose Send to "
                                "Device (Ctrl+Shift+D).",
                        .example = DeviceSample()}};
}
View EmptyHighlights(Action importFile) {
  const std::string more = importFile ? " Each one keeps its book, and your notes." : "";
  return QvlEmptyState{{.title = "No highlights yet",
                        .text = "Connect a Kindle or Kobo and its highlights come in here, or import a Readwise "
                                "export." +
                                more,
                        .primary = {"Import File…", "square.and.arrow.down", std::move(importFile)},
                        .example = HighlightSample()}};
}
View EmptyLists(Action newList) {
  return QvlEmptyState{{.title = "No lists yet",
                        .text = "Gather books around anything: a theme, a season, the ones you push on friends. Rank "
                                "them, and add a note to each.",
                        .primary = {"New List", "plus", std::move(newList)},
                        .example = ListSample()}};
}
View EmptyNotifications() {
  return QvlEmptyState{{.title = "No notifications yet",
                        .text = "New followers, likes and comments on your reviews, mentions, and your clubs' news "
                                "show up here.",
                        .example = NotificationSample()}};
}
View EmptyTimeline(Action createProfile) {
  return QvlEmptyState{{.title = "Set up your reader profile",
                        .text = "Pick a handle to follow readers and see what they're reading and saying here. Your "
                                "library stays private.",
                        .primary = {"Create Profile", "", std::move(createProfile)},
                        .example = TimelineSample()}};
}
View EmptyClubs(Action startClub) {
  return View(QvlEmptyIntro{.title = "Not in a club yet",
                            .text = "Read a book together on a schedule, with threads that never spoil what you "
                                    "haven't reached.",
                            .primary = {"Start a Club", "plus", std::move(startClub)},
                            .example = ClubSample()})
      .padding(Vertical, 24);
}

}  // namespace app
