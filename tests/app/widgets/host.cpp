/*
 * Tests the host that puts widgets on the desktop as real Qt windows, and the WidgetsModel that
 * fills them from a folder. Nearly all tests use one QApplication for the whole suite and a fresh
 * folder and host each. Qt delivers nothing by itself here, so tests send events directly or wait
 * in comes(), which keeps processing them. One test compares drawn pictures, and the last one
 * inspects the built program from outside.
 */
#include "app/widgets/host.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDeadlineTimer>
#include <QImage>
#include <QMouseEvent>
#include <QProcess>
#include <QScreen>
#include <QWidget>

#include "tests/app/ui/widgets/snapshots.h"
#include "tests/support/folder.h"
#include "view/qt/bitmap.h"
#include "view/qt/window.h"

using namespace widgets;

namespace {

struct Desktop : testing::Test {
  static void SetUpTestSuite() {
    // QApplication keeps references to the count and the words, so they must live as long as it
    // does. Locals would dangle.
    static int count = 1;
    static char name[] = "test", *words[] = {name};
    application = std::make_unique<QApplication>(count, words);
    setTheme(widgetTheme(false));
  }
  // Ends the application before static objects are destroyed at exit.
  static void TearDownTestSuite() { application.reset(); }
  static inline std::unique_ptr<QApplication> application;

  // Handles events until the condition holds or a minute has passed. The condition is asked many
  // times and once more at the end, so it must not change anything.
  bool comes(const std::function<bool()>& there) {
    for (const QDeadlineTimer end(60'000); !there() && !end.hasExpired();) QApplication::processEvents();
    return there();
  }

  support::Folder folder;
  core::SystemClock clock;
  bool is_deserted = false;
  // Declared last, so it is destroyed first, while the folder, the clock and the flag it refers to
  // still exist.
  std::unique_ptr<WidgetHost> host = makeHost(folder.path, clock, [this] { is_deserted = true; });
};

}  // namespace

TEST_F(Desktop, FollowsAFolderThatComesAndGoes) {
  FakeDecoder decoder;
  const WidgetsModel shown(*host, decoder, folder.path);
  model::WidgetSnapshot snapshot = support::widget_snapshot();
  // The second round shows that the folder is still followed after it was deleted and made again.
  // The counts 3, 4 and 5 differ from one another, so an old snapshot cannot pass for the new one.
  for (int round = 0; round < 2; ++round) {
    for (snapshot.reading_count = 3; snapshot.reading_count < 6; ++snapshot.reading_count) {
      support::write_widgets(folder.path, json::encode(snapshot));
      ASSERT_TRUE(comes([&] { return shown.entries.peek().reading.count == snapshot.reading_count; }));
    }
    remove_all(folder / "Widgets");
    ASSERT_TRUE(comes([&] { return !shown.entries.peek().goal.goal; }));
  }
}

TEST_F(Desktop, ADragMovesAWidgetAndIsNoClick) {
  int clicks = 0;
  std::optional<Point> moved;
  host->show(
      1, {"Widget", Filled(rectangle(), White).onTap([&] { ++clicks; }), {170, 170}, Point{100, 100}, [&](Point to) {
            moved = to;
          }});
  QApplication::processEvents();
  QWidget& window = *QApplication::topLevelWidgets().constFirst();
  const auto drag = [&](QPoint from, QPoint to) {
    // As in Qt, a move names no button but has the left one held, and a release names the left one
    // with none held. The local point is worked out anew for each event, because the window moves
    // under the pointer.
    for (const auto& [type, at] :
         {std::pair{QEvent::MouseButtonPress, from}, {QEvent::MouseMove, to}, {QEvent::MouseButtonRelease, to}}) {
      QMouseEvent event(type, window.mapFromGlobal(at), at, type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                        type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, Qt::NoModifier);
      QApplication::sendEvent(&window, &event);
    }
  };
  drag({150, 150}, {250, 190});
  // The pointer went 100 to the right and 40 down, so the widget goes from (100, 100) to (200,
  // 140).
  EXPECT_EQ(moved, (Point{200, 140}));
  EXPECT_EQ(clicks, 0);
  // One pixel each way is too little for a drag. It counts as a click, and the place stays as it
  // was.
  drag({250, 190}, {251, 191});
  EXPECT_EQ(moved, (Point{200, 140}));
  EXPECT_EQ(clicks, 1);

  const Point lost{90'000, 0};  // its screen has been unplugged
  // show() answers with the place that the widget really got, which must be on a screen that
  // exists.
  EXPECT_LT(host->show(2, {"Widget", Text("Here"), {170, 170}, lost}).x, 2'000);
}

TEST_F(Desktop, WidgetsThatAreClosedAtTheSessionsEndStandThereInTheNextOne) {
  FakeDecoder decoder;
  {
    WidgetsModel shown(*host, decoder, folder.path, false);
    for (const WidgetKind& kind : widgetKinds()) shown.add(kind, kind.families[0]);
    // Stands for the end of the session, which closes windows without the reader having removed a
    // widget.
    for (QWidget* const window : QApplication::topLevelWidgets()) window->close();
    EXPECT_TRUE(is_deserted) << "the session would wait for this program";
  }
  // The first model is gone, so the widgets must come from what it left in the folder.
  const WidgetsModel again(*host, decoder, folder.path, false);
  std::size_t count = 0;
  // Only visible windows count, since closed ones may still be in Qt's list.
  for (const QWidget* const window : QApplication::topLevelWidgets()) count += window->isVisible();
  EXPECT_EQ(count, widgetKinds().size());
}

TEST_F(Desktop, TheGalleryClosesOnce) {
  host->showGallery(Text("Widgets"));
  QWidget* const gallery = QApplication::topLevelWidgets().constFirst();
  EXPECT_LT(gallery->height(), gallery->screen()->availableSize().height()) << "with room for its title";
  // The second close uses the same pointer with no events handled in between, so the first one
  // must not delete the window on the spot.
  for (int clicks = 0; clicks < 2; ++clicks) gallery->close();
  EXPECT_TRUE(is_deserted);
}

// Bars are as long as their texts, so the secrets differ only in the order of their signs.
TEST_F(Desktop, DrawsNothingOnALockedScreenThatIsHidden) {
  // Draws one widget with one of two sets of private data. Texts, percentages and the colour of
  // the cover all differ between the sets, so equal pictures mean that none of it was drawn.
  const auto drawn = [](const WidgetKind& kind, WidgetFamily family, model::LockScreenPrivacy privacy, bool locked,
                        bool other) {
    model::WidgetSnapshot snapshot = support::widget_snapshot();
    snapshot.lock_screen = privacy;
    const std::string secret = other ? "mn" : "nm";
    for (model::WidgetBook& book : snapshot.reading)
      book.title = book.authors = *book.progress = secret, book.percent = other ? 10 : 90;
    snapshot.reading[1].cover = "cover";
    QImage cover(2, 3, QImage::Format_RGB32);
    cover.fill(other ? Qt::red : Qt::blue);
    snapshot.review[0].highlight->text = *snapshot.review[0].highlight->note = *snapshot.goal.pace = secret;
    snapshot.goal.percent = other ? 10 : 90;
    const Entries entries = entriesAt(snapshot, {{"cover", pictureOf(cover)}}, 0);
    return drawView(kind.view(entries, {family, locked}), {sizeOf(family)});
  };
  using enum model::LockScreenPrivacy;
  for (const WidgetKind& kind : widgetKinds())
    for (const WidgetFamily family : kind.families)
      for (const auto privacy : {show_all, hide_highlights, hide_all})
        for (const bool locked : {false, true}) {
          const bool hidden = privacy == hide_all || (privacy == hide_highlights && kind.name == "Daily Highlight");
          // Checked both ways. Pictures must be equal when locked and hidden, and must differ in
          // every other case, which proves that each widget shows some of the data at all. For
          // example, with hide_highlights and a locked screen only "Daily Highlight" may look the
          // same.
          EXPECT_EQ(drawn(kind, family, privacy, locked, false) == drawn(kind, family, privacy, locked, true),
                    hidden && locked)
              << kind.name << int(family) << int(privacy) << locked;
        }
}

TEST_F(Desktop, TheProgramStartsWithoutWebEngineOrNetwork) {
  QProcess libraries;
  // Lists the libraries that the program itself names, not those that they need in turn. It is
  // looked for beside the test program.
  libraries.start("readelf", {"--dynamic", QApplication::applicationDirPath() + "/quarrendel-widgets"});
  ASSERT_TRUE(libraries.waitForFinished());
  const QByteArray needed = libraries.readAll();
  // Makes sure that the list was really read. With empty output all the checks below would pass.
  EXPECT_TRUE(needed.contains("libQt6Widgets"));
  for (const char* heavy : {"WebEngine", "libcurl", "libsqlite", "libcrypto", "Qt6Network"})
    EXPECT_FALSE(needed.contains(heavy)) << heavy;
}
