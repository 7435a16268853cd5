#pragma once
#include "app/ui/design/tokens.h"

namespace app {

struct QvlEmptyAction {
  std::string title, systemImage{};
  Action action{};  // null: no button
};

// What a page says while there is nothing on it: how it fills, buttons that start that, and a picture of it.
struct QvlEmptyIntro {  // among other content
  std::string title, text;
  QvlEmptyAction primary{}, secondary{};
  bool labelsExample = true;
  View example{};
  View body() const;
};
struct QvlEmptyState {  // fills the page
  QvlEmptyIntro intro;
  View body() const;
};

View EmptyLibrary(Action importBooks, Action importCalibre);
View EmptyDevices();
View EmptyHighlights(Action importFile);
View EmptyLists(Action newList);
View EmptyNotifications();
View EmptyTimeline(Action createProfile);
View EmptyClubs(Action startClub);

}  // namespace app
