// Memory with all seven widgets on the desktop, beside that with a window that shows one word: the first word loads the
// list of all installed fonts.
#include <unistd.h>

#include <QApplication>
#include <QImage>
#include <QTimer>
#include <fstream>

#include "app/ui/design/icons.h"
#include "app/widgets/host.h"
#include "tests/app/ui/widgets/snapshots.h"
#include "tests/support/folder.h"
#include "view/qt/services.h"
#include "view/qt/window.h"

// Lets the event loop run for half a second first, so that work still queued can finish before the
// memory is read.
static double megabytes_at_rest() {
  QEventLoop loop;
  QTimer::singleShot(500, &loop, &QEventLoop::quit);
  loop.exec();
  double pages = 0;
  // Both reads go into the same variable: the total size is overwritten by the second field, the
  // resident pages. Shared pages are included. 25,600 pages of 4096 bytes give 100.
  std::ifstream("/proc/self/statm") >> pages >> pages;
  return pages * double(::getpagesize()) / (1 << 20);
}

int main(int count, char** words) {
  ::setenv("QT_QPA_PLATFORM", "offscreen", 0);
  // Qt reads the platform when the application is made, so the variable has to be set before. The
  // 0 keeps a value that the caller has set.
  const QApplication application(count, words);
  view::setIcons(app::icon);
  const support::Folder folder;
  core::make_private_folder(folder / "Widgets/covers");
  model::WidgetSnapshot snapshot = support::widget_snapshot();
  for (model::WidgetBook& book : snapshot.reading) {
    book.cover = "covers/" + book.title + ".img";
    QImage cover(400, 600, QImage::Format_RGB32);
    cover.fill(Qt::darkRed);
    // The format is named because Qt can't tell it from the ending ".img".
    cover.save(QString::fromStdString(folder / "Widgets" / *book.cover), "png");
  }
  support::write_widgets(folder.path, json::encode(snapshot));

  // Measured before any widget exists. The window is gone when the lambda returns.
  const double one_word = [] {
    view::Window window(view::Text("Emma"), {364, 382});
    window.show();
    return megabytes_at_rest();
  }();

  // Places each kind once in every family it offers.
  std::vector<widgets::Placed> all;
  for (const widgets::WidgetKind& kind : widgets::widgetKinds())
    for (const widgets::WidgetFamily family : kind.families) all.push_back({kind.id, family});
  std::string places;
  for (const widgets::Placed& placed : all) places += (places.empty() ? "[" : ",") + json::encode(placed);
  core::write_file(folder / "widget-places.json", places + "]");
  const core::SystemClock clock;
  const auto decoder = view::makeDecoder();
  // The snapshot, the covers and the places are in the folder by now, before the host is made over
  // it.
  const auto host = widgets::makeHost(folder.path, clock, {});
  const widgets::WidgetsModel shown(*host, *decoder, folder.path);
  const double ours = megabytes_at_rest();
  std::printf("%-40s %10.2f MB  baseline %10.2f MB  %6.2f x  (wanted: at most 1.3 x)%s\n", "seven widgets", ours,
              one_word, ours / one_word, ours / one_word > 1.3 ? "  LARGER" : "");
}
