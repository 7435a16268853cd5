// quarrendel-tour PICTURES NAME: the stops of stops/NAME.cpp. script/tour starts it for each file.
#include <QApplication>
#include <cstdlib>
#include <iostream>
#include <map>

#include "app/shell/start.h"
#include "local/file_store.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/support/folder.h"
#include "tests/tour/ears.h"
#include "tests/tour/tour.h"

// Inside a function, because the Stops objects of other files fill the map before main, perhaps
// before a global of this file would exist.
static auto& all_stops() {
  static std::map<std::string, void (*)(tour::Tour&)> all;
  return all;
}

tour::Stops::Stops(void (*walk)(Tour&), std::source_location place) {
  // The file name is the key: tests/tour/stops/account.cpp becomes "account", the word expected on
  // the command line.
  all_stops()[std::filesystem::path(place.file_name()).stem()] = walk;
}

int main(int count, char** words) {
  if (count != 3 || !all_stops().contains(words[2])) {
    std::cerr << "usage: quarrendel-tour PICTURES NAME, for a file tests/tour/stops/NAME.cpp\n";
    return 2;
  }
  const std::string name = words[2];
  // Declared before the service, the tokens and the readers, so it outlives them: they keep their
  // files in it.
  const support::Folder home;
  for (const char* place : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"})
    ::setenv(place, home.path.c_str(), 1);
  const core::SystemClock clock;
  local::LocalService service(home / "service", clock);
  local::FileStore tokens(home / "data");
  local::Hub readers(home / "readers");
  tour::Tour tour(service, readers, home.path, std::filesystem::absolute(words[1]) / name);

  if (name.starts_with("by_ear")) tour::open_ears();
  // Stays false when a stop throws, and the program then returns 1 even if the event loop ended
  // without an error.
  bool has_ended = false;
  // Static, so that the function given to qAddPreRoutine can use it without a capture: that takes
  // a plain function pointer.
  static const auto walk = [&] {
    try {
      tour.begin();
      all_stops()[name](tour);
      has_ended = true;
    } catch (const std::exception& failure) { std::cerr << name << ": " << failure.what() << '\n'; }
    QApplication::exit();
  };
  QApplication::setAttribute(Qt::AA_DontUseNativeDialogs);  // nobody can choose a file in the desktop's own
  qAddPreRoutine([] { QMetaObject::invokeMethod(qApp, walk, Qt::QueuedConnection); });  // once the program runs
  char phone[] = "--phone";
  // Takes the place of PICTURES, which the tour has already received. The count passed below is 2
  // on a phone, and otherwise 1, which hides this word.
  words[1] = phone;
  const int result = shell::run(tour.is_phone() ? 2 : 1, words, {service.url(), service.issuer(), home / "data", false},
                                tokens, readers.backend(), service.url() + "updates.json");
  return has_ended ? result : 1;
}
