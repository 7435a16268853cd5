/*
 * Turns rows into the slots of the timeline: neighbouring posts of one reader are folded into
 * cards, the filter drops cards, and suggestions are set between those left. timeline_layout runs
 * these steps in that order, because the places of suggestions are counted in the cards that
 * remain. Cards point into the caller's rows, which must stay in place during the call.
 */
#include "core/model/timeline/layout.h"

#include <algorithm>

namespace model {
namespace {

using Kind = TimelineCardKind;

// A suggestion may follow cards 2, 7, 12 and so on, the numbers that leave 2 when divided by 5.
constexpr std::size_t first_suggestion = 2, suggestion_period = 5;  // in cards

struct Card {
  Kind kind{};
  std::vector<const FeedItem*> items;

  bool is_about(const Id& work) const {
    return std::ranges::any_of(items, [&](const FeedItem* item) { return item->work && item->work->id == work; });
  }
};

Kind kind_alone(const FeedItem& item) {
  const bool is_pick = std::holds_alternative<ClubPickItem>(item.kind);
  // Asked first, so a club's post becomes a note even when it names a work. A pick goes on, to
  // become a book, or plain if it has no work.
  if (club_of(item) && !is_pick) return Kind::note;
  if (!item.work) return Kind::plain;
  if (const auto* shelved = std::get_if<ShelvedItem>(&item.kind))
    return shelved->shelf == Shelf::read      ? Kind::finished
           : shelved->shelf == Shelf::reading ? Kind::progress
                                              : Kind::book;
  if (std::holds_alternative<RatedItem>(item.kind)) return Kind::rated;
  if (std::holds_alternative<ReviewedItem>(item.kind)) return Kind::review;
  if (std::holds_alternative<QuotedItem>(item.kind)) return Kind::quote;
  return is_pick ? Kind::book : Kind::plain;
}

bool is_wish(const FeedItem& item) {
  const auto* shelved = std::get_if<ShelvedItem>(&item.kind);
  return item.work && shelved && shelved->shelf == Shelf::want_to_read;
}

// Shelving, rating and reviewing one book are one story.
bool is_step(const FeedItem& item) {
  return item.work && (std::holds_alternative<ShelvedItem>(item.kind) || std::holds_alternative<RatedItem>(item.kind) ||
                       std::holds_alternative<ReviewedItem>(item.kind));
}

// A card shows the note of the finish or progress that it is about, and no other. One of progress
// tells neither of stars nor that the book was put down.
bool hides_news(const Card& card) {
  const bool shows_one = card.kind == Kind::finished || card.kind == Kind::progress;
  // The kind of a finished or progress card comes from one of its items, so the search finds one
  // and about can be dereferenced. For other kinds shows_one is false and about is not read.
  const auto about = std::ranges::find(card.items, card.kind, [](const FeedItem* item) { return kind_alone(*item); });
  return std::ranges::any_of(card.items, [&](const FeedItem* item) {
    return (item->detail.note && !(shows_one && item == *about)) ||
           (card.kind == Kind::progress && kind_alone(*item) != Kind::progress && !is_wish(*item));
  });
}

// Whether the card has taken the item, or has no need of it.
bool fold(Card& card, const FeedItem& item) {
  const FeedItem& first = *card.items.front();
  if (first.actor.handle != item.actor.handle || !is_step(first) || !is_step(item)) return false;
  const bool is_same_book = card.is_about(item.work->id);
  if (card.kind == Kind::group) {
    // A group takes wishes only. Another wish for a book already in it counts as taken but is not
    // added.
    if (is_wish(item) && !is_same_book) card.items.push_back(&item);
    return is_wish(item);
  }
  // The change is tried on a copy, so a refusal leaves the card as it was.
  Card whole = card;
  whole.items.push_back(&item);
  if (is_same_book) {
    constexpr Kind by_weight[] = {Kind::review, Kind::finished, Kind::progress, Kind::rated, Kind::book};
    // The kind nearer the front wins: a rating at 3 and a finish at 1 make a finished card.
    whole.kind = *std::min(std::ranges::find(by_weight, card.kind), std::ranges::find(by_weight, kind_alone(item)));
  } else if (card.items.size() == 1 && is_wish(first) && is_wish(item)) {
    // Two lone wishes for different books begin a group.
    whole.kind = Kind::group;
  } else {
    return false;
  }
  if (hides_news(whole)) return false;
  card = std::move(whole);
  return true;
}

bool matches(TimelineFilter filter, const Card& card) {
  switch (filter) {
    case TimelineFilter::all: break;
    case TimelineFilter::reviews: return card.kind == Kind::review;
    case TimelineFilter::quotes: return card.kind == Kind::quote;
    case TimelineFilter::progress: return card.kind == Kind::finished || card.kind == Kind::progress;
    // The first item speaks for the card. A pick without a work is plain and so is left out.
    case TimelineFilter::clubs: return card.kind != Kind::plain && club_of(*card.items.front());
  }
  return true;
}

bool repeats(const FeedSuggestionCard& suggestion, std::span<const Card> neighbours) {
  const auto is_near = [&](const WorkSummary& work) {
    return std::ranges::any_of(neighbours, [&](const Card& card) { return card.is_about(work.id); });
  };
  return (suggestion.work && is_near(*suggestion.work)) || std::ranges::any_of(suggestion.works, is_near);
}

}  // namespace

std::span<const TimelineFilterOption> timeline_filters() {
  using enum TimelineFilter;
  // Static, because the returned span still points at this array after the call.
  static constexpr TimelineFilterOption options[] = {
      {all, "Everything"}, {reviews, "Reviews"}, {quotes, "Quotes"}, {progress, "Progress"}, {clubs, "Clubs"}};
  return options;
}

std::string slot_id(const TimelineSlot& slot) {
  const auto* entry = std::get_if<TimelineEntry>(&slot);
  return entry ? "e:" + entry->id.text() : "s:" + std::get<FeedSuggestionCard>(slot).id;
}

std::vector<TimelineSlot> timeline_layout(std::span<const TimelineRow> rows,
                                          std::span<const FeedSuggestionCard> suggestions,
                                          const std::set<std::string>& dismissed, TimelineFilter filter,
                                          std::string_view me, core::Day today) {
  std::vector<Card> cards;
  // Only the last card is tried, so another reader's post between two steps keeps them apart.
  for (const TimelineRow& row : rows)
    if (cards.empty() || !fold(cards.back(), row.item)) cards.push_back({kind_alone(row.item), {&row.item}});
  // Done after folding, so a rating told on a review card stays among the reviews.
  std::erase_if(cards, [&](const Card& card) { return !matches(filter, card); });

  std::vector<const FeedSuggestionCard*> waiting;
  for (const FeedSuggestionCard& card : suggestions)
    if (!dismissed.contains(card.id) &&
        (filter == TimelineFilter::all || (filter == TimelineFilter::clubs && card.kind == FeedSuggestionKind::club)))
      waiting.push_back(&card);

  std::vector<TimelineSlot> slots;
  slots.reserve(cards.size() + waiting.size());
  for (std::size_t placed = 0; const Card& card : cards) {
    slots.emplace_back(timeline_entry(card.kind, card.items, me, today));
    // Nothing is placed below the last card: two cards get no suggestion, while with three one may
    // follow the second.
    if (++placed % suggestion_period != first_suggestion || placed == cards.size()) continue;
    // Here placed is at least 2, so the start is not before the first card. With 8 cards and
    // placed at 7, the sixth, seventh and eighth are looked at.
    const std::span<const Card> neighbours(cards.data() + placed - 2,
                                           cards.data() + std::min(placed + 2, cards.size()));
    // A suggestion passed over for a nearby book stays in the list for a later place. If none
    // fits, this place gets none.
    const auto next = std::ranges::find_if(waiting, [&](const auto* one) { return !repeats(*one, neighbours); });
    if (next == waiting.end()) continue;
    slots.emplace_back(**next);
    waiting.erase(next);
  }
  return slots;
}

}  // namespace model
