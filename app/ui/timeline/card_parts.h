#pragma once
// What the cards are made of. Each part is in the file of its name.

#include "app/ui/timeline/cards.h"
#include "app/ui/timeline/model.h"

namespace app {

// An entry while its card is evaluated. Handlers copy what they need of it.
struct EntryParts {
  const model::TimelineEntry& entry;
  TimelineModel& model;
  View who;    // the head line
  View like;   // nothing where it can't be liked
  View buddy;  // the offer to read the book together

  Action openBook() const;
  View title(TextStyle = Title) const;
  View cover(double width) const;
};

// --- card_parts.cpp

View BadgedAvatar(TimelineModel&, const model::ProfileSummary&, std::optional<model::TimelineBadge>, double size);

// Begins a line, whose direction is that of the words after it, also where the name is in Arabic.
Run leadingName(const std::string& name);

struct CardWho {
  View face;
  std::string name, verb;
  View age, menu;
  View trailing{};  // before the menu
  bool showsMenu = false;
  bool plain = false;  // without the line below
  State<bool> menuFocused{false};
  View body() const;
};

Action openingWork(TimelineModel&, const core::Id& work, const std::string& title);  // does nothing without a work
View CardTitle(const std::string& title, Action open, TextStyle = Title);
std::optional<std::uint8_t> ratingOf(const model::FeedItem&);
View CardStars(std::optional<std::uint8_t> halfStars, double size);  // nothing without a rating
View CardCaption(const std::optional<std::string>&, Color = QvlColor::inkSecondary);

struct CardCover {
  TimelineModel* model;
  core::Id work;
  std::string title;
  double width = 56;
  std::optional<std::string> author{};
  State<bool> hovering{false};
  View body() const;
  bool operator==(const CardCover&) const = default;
};

View CardBar(Views items);
View CardBarButton(const std::string& title, const char* symbol, Action);
View CardLink(View label, Action);  // in the accent

// These three read the model themselves.
struct CardLike {
  TimelineModel* model;
  core::Id item;
  View body() const;
  bool operator==(const CardLike&) const = default;
};
struct CardComments {
  TimelineModel* model;
  core::Id item;
  bool opens = true;  // else only their number, and nothing for none
  View body() const;
  bool operator==(const CardComments&) const = default;
};
struct WantToReadButton {
  TimelineModel* model;
  core::Id work;
  bool prominent = false;  // a pill
  View body() const;
  bool operator==(const WantToReadButton&) const = default;
};

// --- book_cards.cpp
View FinishedCard(const EntryParts&);
View ProgressCard(const EntryParts&);
View CompactCard(const EntryParts&);

// --- review_card.cpp
View ReviewPostCard(const EntryParts&);
View QuoteCard(const EntryParts&);
std::string openPassage(const model::FeedItem&);  // of a quote that is no spoiler; else empty
View ReviewExcerpt(TimelineModel&, const core::Id& item, const model::ReviewedItem&);

// --- group_card.cpp
View GroupCard(const EntryParts&);

// --- note_card.cpp: news of a club, and posts without a book
View NoteCard(const EntryParts&, const model::FeedItem&);
const model::ClubRef* reminderClub(const model::FeedItem&);  // null: a reader has posted it
std::string noteVerb(const model::FeedItem&, bool isMine);   // after "You" if it is
std::string noteLabel(const model::FeedItem&);               // as it is spoken
std::string shareText(const model::FeedItem&);
View NoteShareButton(TimelineModel&, const model::FeedItem&);

// --- suggestion_cards.cpp
View SuggestionWhy(const char* symbol, Color tone, const std::string& text, Action dismiss = {});
View SuggestedPeople(const model::FeedSuggestionCard&);

}  // namespace app
