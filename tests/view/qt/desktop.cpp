/*
 * Checks what the program asks of the desktop around it: file dialogs, text size, reduced motion
 * and drawing to a file. Dialogs are found among Qt's visible windows and answered from code. For
 * the settings, an object on the session bus plays the desktop portal, first on the test's own
 * thread and then, slowly, on another. Registered names and threads are released at the end of a
 * test, since the tests share one process.
 */
#include "view/desktop.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QDialog>
#include <QFile>
#include <QImage>
#include <QTemporaryDir>
#include <QThread>
#include <QWidget>
#include <atomic>

#include "tests/view/qt/settle.h"
#include "view/qt/services.h"
#include "view/qt/window.h"

using namespace view;

// Handles pending events first, so that windows just opened or closed are counted as they now are.
static QWidgetList windows() {
  QCoreApplication::processEvents();
  QWidgetList shown;
  for (QWidget* widget : QApplication::topLevelWidgets())
    if (widget->isVisible()) shown << widget;
  return shown;
}

TEST(Desktop, APopoverThatAsksForAFileIsThereForTheAnswer) {
  const auto outside = makeDesktop();
  Prop<bool> shown{true};
  Window window(Text("Share").popover(shown.bind(), [] { return Text("Save Picture…"); }), {400, 300});
  window.show();
  windows();
  QWidget* const popover = QApplication::activePopupWidget();
  ASSERT_TRUE(popover);
  outside->openFiles({.title = "Open"}, [](const auto&) {});
  EXPECT_FALSE(windows().contains(popover));
  // Rejecting the dialog is the answer the popover waits for. The same widget has to return, and
  // shown must have stayed true: hiding it for the dialog does not count as closing it.
  for (QWidget* each : windows())
    if (auto* const dialog = qobject_cast<QDialog*>(each)) dialog->reject();
  settle_until([&] { return windows().contains(popover); });
  EXPECT_TRUE(*shown);
}

// While it is open, Qt makes no other window the active one, and a screen reader is silent.
TEST(Desktop, ADialogForFilesClosesItsListOfNames) {
  const auto outside = makeDesktop();
  outside->openFiles({.title = "Add Books"}, [](const auto&) {});
  auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
  ASSERT_TRUE(dialog);
  // Stands in for the list of names that a file dialog drops down. It has to be the active popup
  // first, or its closing would prove nothing.
  QWidget names(dialog, Qt::Popup);
  names.show();
  ASSERT_EQ(QApplication::activePopupWidget(), &names);
  dialog->done(QDialog::Accepted);
  EXPECT_FALSE(QApplication::activePopupWidget());
}

namespace {

// The part of a desktop that tells its settings.
struct Settings final : QDBusVirtualObject {
  QVariantMap all{{"text-scaling-factor", 1.25}, {"enable-animations", false}};
  // Atomic because the test's thread changes it while another thread may be answering.
  std::atomic<unsigned> pause = 0;  // milliseconds before each answer
  QString introspect(const QString&) const override { return {}; }
  bool handleMessage(const QDBusMessage& asked, const QDBusConnection& bus) override {
    QThread::msleep(pause);
    const QVariantList names = asked.arguments();
    // Expects a namespace and a key. Another namespace or an unknown key gives an invalid value,
    // which is answered with an error.
    const QVariant value =
        names.size() == 2 && names[0] == "org.gnome.desktop.interface" ? all[names[1].toString()] : QVariant();
    // The reply carries a variant inside a variant, so the value is wrapped here and once more
    // below.
    const QVariant inner = QVariant::fromValue(QDBusVariant(value));
    return bus.send(value.isValid() ? asked.createReply(QVariant::fromValue(QDBusVariant(inner)))
                                    : asked.createErrorReply(QDBusError::InvalidArgs, "no such setting"));
  }
};

}  // namespace

TEST(Desktop, TellsHowLargeLettersAreWantedAndWhetherThingsMayMove) {
  // Static because the callback captures nothing and may still be called after this test has
  // returned.
  static int changes = 0;
  onDesktopLook([] { ++changes; });
  // With no service on the bus, letters have their normal size and things may move.
  EXPECT_EQ(desktopTextScale(), 1);
  EXPECT_FALSE(stillDesktop());
  QDBusConnection bus = QDBusConnection::sessionBus();
  Settings settings;
  ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop/portal/desktop", &settings));
  ASSERT_TRUE(bus.registerService("org.freedesktop.portal.Desktop"));
  EXPECT_EQ(desktopTextScale(), 1.25);
  EXPECT_TRUE(stillDesktop());
  // A scale of 1000 is cut to 3.
  settings.all["text-scaling-factor"] = 1000.0;
  EXPECT_EQ(desktopTextScale(), 3);
  QDBusMessage changed = QDBusMessage::createSignal("/org/freedesktop/portal/desktop",
                                                    "org.freedesktop.portal.Settings", "SettingChanged");
  changed << "org.freedesktop.appearance" << "color-scheme" << QVariant::fromValue(QDBusVariant(1u));
  ASSERT_TRUE(bus.send(changed));
  // Waits 500 times 10 ms, about five seconds, at most.
  for (int i = 0; i < 500 && !changes; ++i) QCoreApplication::processEvents(), QThread::msleep(10);
  EXPECT_EQ(changes, 1);
  // The next test registers the same name from another connection, which would fail while this one
  // still held it.
  bus.unregisterService("org.freedesktop.portal.Desktop");
}

TEST(Desktop, LearnsItsLookFromAServiceThatOnlyStarts) {
  static std::atomic<int> changes = 0;
  onDesktopLook([] { ++changes; });
  QThread elsewhere;
  Settings settings;
  // Each answer takes 700 ms, longer than the first questions wait, so they get the defaults. The
  // late answer is then announced as a change. The service needs its own thread, as the test's
  // thread is busy asking.
  settings.pause = 700;
  settings.moveToThread(&elsewhere);
  elsewhere.start();
  QDBusConnection bus = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "settings");
  ASSERT_TRUE(bus.registerVirtualObject("/org/freedesktop/portal/desktop", &settings));
  ASSERT_TRUE(bus.registerService("org.freedesktop.portal.Desktop"));
  EXPECT_EQ(desktopTextScale(), 1);
  EXPECT_FALSE(stillDesktop()) << "nor does the start wait for each of them";
  settle_until([] { return changes > 0; });
  settings.pause = 0;
  EXPECT_EQ(desktopTextScale(), 1.25);
  EXPECT_TRUE(stillDesktop());
  QDBusConnection::disconnectFromBus("settings");
  // The thread must have ended before elsewhere is destroyed, because Qt aborts when a running
  // QThread is.
  elsewhere.quit();
  elsewhere.wait();
}

TEST(Desktop, DrawsAViewIntoAFile) {
  const auto outside = makeDesktop();
  const std::string png = outside->draw(Filled({}, ColorRole::accent).frame(30, 20), {30, 20}, 2);
  const QImage image = QImage::fromData(QByteArray::fromStdString(png));
  // 30 by 20 at scale 2 gives 60 by 40 pixels, and (30, 20) is the middle.
  ASSERT_EQ(image.size(), QSize(60, 40));
  EXPECT_EQ(image.pixel(30, 20) & 0xFFFFFF, theme().resolve(ColorRole::accent).rgb);
}

TEST(Desktop, SavingReplacesNoFileUnasked) {
  const QTemporaryDir folder;
  const QString dune = folder.filePath("Dune.md");
  // Opening for writing creates the file, so the name Dune with the ending md meets one that
  // exists.
  ASSERT_TRUE(QFile(dune).open(QFile::WriteOnly));
  const auto outside = makeDesktop();
  std::vector<std::string> saved;
  outside->saveFile({.title = "Export", .endings = {"md"}, .name = folder.filePath("Dune").toStdString()},
                    [&saved](const std::string& file) { saved.push_back(file); });
  // Accepting raises a question each time. Cancel must lead back to the file dialog, which the
  // second round accepts again, and only Replace hands over the path, once.
  for (const char* const answer : {"Cancel", "Replace"}) {
    ASSERT_EQ(windows().size(), 1);
    static_cast<QDialog*>(windows().front())->accept();
    EXPECT_TRUE(saved.empty());
    ASSERT_EQ(windows().size(), 1);
    // Button texts may carry an ampersand that marks the shortcut key, so it is removed before
    // comparing.
    for (QAbstractButton* const button : windows().front()->findChildren<QAbstractButton*>())
      if (button->text().remove('&') == answer) button->click();
  }
  EXPECT_EQ(saved, std::vector{dune.toStdString()});
}
