#pragma once
// The timeline's screen and what stands around its cards. Each part is in the file of its name.

#include "app/ui/timeline/model.h"

namespace app {

// screen.cpp
struct TimelineView {
  TimelineModel& model;
  View header{};  // below the greeting
  View body() const;
};

// home.cpp
View TimelineIntro(TimelineModel&, const View& header);
View HomePickUp(LibraryModel&);  // nothing while no book is being read

// discover.cpp
struct DiscoverContent {
  TimelineModel& model;
  model::DiscoverPlacement placement;
  View body() const;
};

// explore.cpp: stands with a book of the catalog
View InYourLibrary();

// friends.cpp: "People you follow", of the posts that the timeline holds
View FriendsOnWork(LibraryModel&, const core::Id& work);

}  // namespace app
