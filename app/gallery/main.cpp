// Every control and sample screen, to look at while building.
//   quarrendel-gallery                      in a window
//   quarrendel-gallery --pictures FOLDER    as pictures, without a display: all themes, three widths, three text sizes
//   quarrendel-gallery --pictures FOLDER library book-    only those whose name has one of these words
#include <QApplication>
#include <QTimer>
#include <algorithm>
#include <filesystem>
#include <iostream>
#include <set>

#include "app/gallery/gallery.h"
#include "app/shell/main_loop.h"
#include "app/ui/design/icons.h"
#include "view/desktop.h"
#include "view/qt/services.h"
#include "view/qt/window.h"

using namespace gallery;

// Runs the step once from the event loop when the time is up, so nothing happens until the loop
// runs or processEvents is called.
static void after(std::chrono::milliseconds time, const Action& step) { QTimer::singleShot(time, step); }

// Writes pictures of the pages through one shared Gallery, so what one picture loads is there for
// the next. A failed write throws, which main turns into exit code 1.
static int drawPictures(const std::filesystem::path& folder, const std::vector<std::string>& wanted) {
  std::filesystem::create_directories(folder);
  std::set<std::string> seen;
  // The count of rounds is fixed, so a page that keeps queuing work cannot hold the run up
  // forever.
  const auto load = [] {  // one answer may ask for the next
    for (int step = 0; step < 20; ++step) QApplication::processEvents();
  };
  const auto draw = [&](const std::string& name, const View& view, double width, double text) {
    const std::string file = name + '-' + std::to_string(int(width)) + ".png";
    // Words are matched against the whole file name, so "dark-600" picks one theme at one width.
    // No words means no filter.
    if (!wanted.empty() && std::ranges::none_of(wanted, [&](const std::string& word) { return file.contains(word); }))
      return;
    const auto save = [&] {
      const bool saved =
          savePicture(folder / file, view, {.size = {width, width == 600 ? 900.0 : 820.0}, .text = text});
      if (!saved) throw std::runtime_error("cannot write " + (folder / file).string());
    };
    save();
    // The key drops the last dash part: "books-dark" and "books-small" both become "books". So a
    // page is loaded and saved a second time just for its first wanted picture.
    if (!seen.insert(name.substr(0, name.rfind('-'))).second) return;
    load();  // what a page asked for when it was first shown
    save();
  };
  Gallery gallery(after);
  load();
  for (const QvlTheme theme : {QvlTheme::light, QvlTheme::dark, QvlTheme::ink, QvlTheme::oled, QvlTheme::library}) {
    useTheme(theme, {}, false);
    const std::string colours(idOf(theme));
    for (const auto& page : pages())
      for (const double width : {600.0, 900.0, 1280.0})
        draw(page.id + '-' + colours, PageView{page, gallery}, width, 1);
    draw("gallery-" + colours, GalleryView{gallery}, 1280, 1);
  }
  useTheme(QvlTheme::light, {}, false);
  for (const auto& page : pages())
    for (const double width : {600.0, 900.0, 1280.0}) {
      // The scales are about 0.82 and 1.65, against 1 in the themed pictures, and are drawn in the
      // light theme alone.
      draw(page.id + "-small", PageView{page, gallery}, width, 14.0 / 17);
      draw(page.id + "-large", PageView{page, gallery}, width, 28.0 / 17);
    }
  return 0;
}

int main(int count, char** arguments) {
  // Copied before QApplication is built, because that takes its own options out of count and
  // arguments.
  const std::vector<std::string> words(arguments + 1, arguments + count);
  // Without a folder this is false, and main prints the usage and returns 2.
  const bool draws = words.size() >= 2 && words[0] == "--pictures";
  if (!words.empty() && !draws) {
    std::cerr << "quarrendel-gallery [--pictures FOLDER [WORD...]]\n";
    return 2;
  }
  // Qt picks its platform while QApplication is constructed, so this has to come first.
  if (draws) setenv("QT_QPA_PLATFORM", "offscreen", 1);
  QApplication application(count, arguments);
  shell::MainLoop loop;
  setIcons(icon);
  try {
    if (draws) return drawPictures(words[1], {words.begin() + 2, words.end()});
    // Declared before the window, which gets a bare pointer to it, so it is destroyed after the
    // window.
    const auto outside = makeDesktop();
    Gallery gallery(after);
    const auto colour = [&gallery] { useTheme(gallery.theme.peek(), {}, darkDesktop()); };
    gallery.theme.react(colour);
    onDesktopLook(colour);
    // Called once by hand, so the colours are set before the window shows. Later calls come from a
    // theme or desktop change.
    colour();
    Window window(View(GalleryView{gallery}).environment(desktop, outside.get()));
    window.setTitle("Gallery");
    window.show();
    return QApplication::exec();
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
