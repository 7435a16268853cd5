#pragma once
// The cards of the timeline. They read counts and what the reader did from the model themselves, and compare equal, so
// a like or a minute evaluates only the card that it touches.

#include "app/ui/design/looks.h"
#include "core/model/timeline/cards.h"

namespace app {

class TimelineModel;

// entry_card.cpp
struct TimelineEntryCard {
  model::TimelineEntry entry;
  TimelineModel* model;
  bool focused = false, highlighted = false;  // by the keys; it has just arrived
  State<bool> confirmBuddy{false}, confirmBlock{false}, hovering{false};
  View body() const;
  bool operator==(const TimelineEntryCard&) const = default;
};

// suggestion_cards.cpp
struct SuggestionCardView {
  model::FeedSuggestionCard card;
  TimelineModel* model;
  View body() const;
  bool operator==(const SuggestionCardView&) const = default;
};

// card_parts.cpp: the frame of every card, also for what else stands among them: module.with(cardChrome())
struct Chrome {
  double padding = 18;
  bool dashed = false, focused = false, highlighted = false;
};
Modifier cardChrome(Chrome = {});

}  // namespace app
