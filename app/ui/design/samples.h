#pragma once
// Made-up content for empty states: what a page will look like once there is something to show.

#include "app/ui/design/tokens.h"

namespace app {

struct TitleAndAuthor {
  std::string title, author;
  bool operator==(const TitleAndAuthor&) const = default;
};

// Covers held like cards, the middle one on top.
struct BookFanArt {
  std::vector<TitleAndAuthor> titles;
  double width = 118;  // of a cover
  View body() const;
  bool operator==(const BookFanArt&) const = default;
};

View LibrarySample();
View TimelineSample();
View DeviceSample();
View NotificationSample();
View ListSample();
View HighlightSample();
View ClubSample();

}  // namespace app
