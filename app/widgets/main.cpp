// The widgets on the desktop. They show what Quarrendel has written for them, also while it is closed.
//   quarrendel-widgets [--data FOLDER]
//   quarrendel-widgets --at-login     ends at once for whoever has none, as this runs for all people of a computer
#include <QApplication>
#include <QLockFile>
#include <QStandardPaths>
#include <iostream>

#include "app/ui/design/icons.h"
#include "app/ui/widgets/model.h"
#include "app/widgets/host.h"
#include "core/base/files.h"
#include "view/qt/services.h"

static int run(const std::filesystem::path& data_folder, bool is_at_login) {
  core::make_private_folder(data_folder);
  QLockFile only(QString::fromStdString(data_folder / "widget-lock"));
  only.setStaleLockTime(0);
  if (!only.tryLock()) {
    std::cerr << "The widgets are on the desktop already. \"Add Widget…\" is in the menu of each.\n";
    return 1;
  }
  view::setIcons(app::icon);
  const auto colour = [] { view::setTheme(widgets::widgetTheme(view::darkDesktop())); };
  view::onDesktopLook(colour);
  colour();

  const core::SystemClock clock;
  const auto decoder = view::makeDecoder();
  const auto host = widgets::makeHost(data_folder, clock, [] { QApplication::exit(); });
  const widgets::WidgetsModel model(*host, *decoder, data_folder, !is_at_login);
  if (is_at_login && model.isEmpty()) return 0;
  return QApplication::exec();
}

int main(int count, char** words) {
  QApplication application(count, words);
  QApplication::setApplicationName("Quarrendel Widgets");
  QApplication::setDesktopFileName("quarrendel-widgets");
  QApplication::setQuitOnLastWindowClosed(false);
  const bool is_at_login = count == 2 && words[1] == std::string_view("--at-login");
  if (count != 1 && !is_at_login && (count != 3 || words[1] != std::string_view("--data"))) {
    std::cerr << "quarrendel-widgets [--data FOLDER | --at-login]\n";
    return 2;
  }
  try {
    const QString usual = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Quarrendel";
    return run(std::filesystem::absolute(count == 3 ? words[2] : usual.toStdString()), is_at_login);
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
