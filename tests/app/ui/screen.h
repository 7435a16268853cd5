#pragma once
#include <gtest/gtest.h>

#include "app/ui/program/subjects.h"
#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace app {

// A signed-in reader's library of three books, for views of its window.
struct Screen : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::vector<core::Id> opened;  // in the reader
  AppModel root{fakes.clients(), computer.surroundings(), {.openReader = [this](const core::Id& book) {
                  opened.push_back(book);
                }}};
  LibraryModel& library = *root.library.peek();

  Screen() { library.navigation.goTo({}), loop.run_steps(); }
  void settle(Probe& page) {  // until no answer is on its way
    for (int i = 0; i < 3; ++i) loop.run_steps(), page.settle();
  }
  std::string top() const { return library.navigation.top() ? library.navigation.top()->key() : ""; }
  static std::string book(int number) { return fakes::id(number).text(); }
};

}  // namespace app
