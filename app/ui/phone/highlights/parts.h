#pragma once
// What the phone's screens of highlights share.

#include "app/ui/highlights/style.h"
#include "app/ui/phone/screens.h"

namespace app {

// card.cpp: the model's items as cards, in a Scroll. In the order of a book, each chapter has its name above it.
View PhoneHighlightCards(HighlightsModel&);

// books.cpp
View HighlightBookRail(HighlightsModel&);  // the first few; nothing while there is none

// screen.cpp
View PhoneHighlightsMenu(HighlightsModel&);
View withHighlightsChrome(HighlightsModel&, const View& screen);

// All lists show the one model, which belongs to the list that came into sight last. The others rest as they were
// left, and so keep their places.
struct SharedHighlightList {
  HighlightsModel& model;
  Action takeOver;  // each time it comes into sight
  View (*content)(HighlightsModel&);
  State<bool> owns{false};
  State<std::shared_ptr<View>> last{std::make_shared<View>(Spacer())};
  View body() const;
};

}  // namespace app
