#pragma once
// Finding and following readers. People come from PeopleModel's lists, with the reader's wishes in them.

#include "app/ui/social/people_model.h"

namespace app {

// people_search.cpp
View FollowButton(PeopleModel&, const model::PersonResult&, bool compact);
View CrossButton(const std::string& name, Action);

struct PersonRow {
  static constexpr double inset = 10;  // from its edge, which shows while the keys are on it, to the picture
  PeopleModel& people;
  model::PersonResult person;
  bool highlighted = false;
  std::optional<std::string> subtitle{};  // in place of who follows them
  Action onDismiss{};
  View body() const;
};

struct PeopleSearchResults {
  PeopleModel& people;
  bool showSuggestionsOnEmpty = true;
  View body() const;
};

struct PeopleSearchField {  // with its results below
  PeopleModel& people;
  State<bool> focused{false}, hovering{false};
  View body() const;
};
View PeopleSearchOnPage(PeopleModel&);     // only its results where the window has the field: not on phones
Place::Search peopleSearch(PeopleModel&);  // the text and the keys of any field that searches readers

// suggestions.cpp
View SuggestionCard(PeopleModel&, const model::SuggestedPerson&);
View SuggestionRow(PeopleModel&, const model::SuggestedPerson&);
View WhoToFollowModule(PeopleModel&, Action hide);

struct TimelineEmptyView {
  PeopleModel& people;
  View body() const;
};

}  // namespace app
