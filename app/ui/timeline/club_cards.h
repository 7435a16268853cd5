#pragma once
// What clubs add to the cards.

#include "app/ui/timeline/card_parts.h"

namespace app {

// Where there is no client for clubs the first is null, and the second nothing.
Action openingClub(TimelineModel&, const core::Id& club, const std::string& name,
                   const std::optional<core::Id>& thread = {});
View ClubSuggestionView(TimelineModel&, const model::FeedSuggestionCard&, const Action& dismiss);

// Only where there is one, for an entry that offers it.
View BuddyReadButton(TimelineModel&, const model::TimelineEntry&, Action ask);
Alert buddyReadQuestion(TimelineModel&, const model::TimelineEntry&);

}  // namespace app
