#pragma once
#include <gtest/gtest.h>

#include "app/ui/highlights/model.h"
#include "app/ui/phone/screens.h"
#include "app/ui/program/subjects.h"
#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace app {

// A signed-in reader's library of three books on a phone. Fill the fakes, then `Probe& page = open(route::Books{});`.
struct Phone : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::vector<core::Id> opened;  // in the reader
  AppModel root{fakes.clients(),
                computer.surroundings(),
                {.openReader = [this](const core::Id& book) { opened.push_back(book); }, .isPhone = true}};
  LibraryModel& library = *root.library.peek();
  PhoneNavigator& phone = *library.navigation.phone;
  std::optional<Probe> window;

  Phone() { loop.run_steps(); }

  // The whole window, made at the first call.
  Probe& open(PhoneTab tab, double width = 390) {
    phone.tab = tab;
    if (!window) window.emplace(LibraryWindow{root}, Size{width, 844});
    return settle();
  }
  Probe& open(PhoneRoute route, double width = 390) {
    phone.show(std::move(route), PhoneTab::library);
    return open(PhoneTab::library, width);
  }
  Probe& settle() {  // until no answer is on its way
    for (int i = 0; i < 3; ++i) loop.run_steps(), window->settle();
    return *window;
  }
  bool isOnTop(const PhoneRoute& route) const { return phone.top() && *phone.top() == route; }
  std::string top() const { return phone.topPage() ? phone.topPage()->key() : ""; }
};

}  // namespace app
