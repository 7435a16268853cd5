/*
 * Turns feed rows and suggestions into the finished wording of timeline cards. timeline_entry
 * builds an EntryWriter, whose constructor fills in what all kinds share. Its write then runs the
 * method for the kind, which may move main_ to the row that the card is about, and last come
 * main_id and the spoken label. suggestion_card picks a builder by the type that the suggestion
 * holds.
 */
#include "core/model/timeline/cards.h"

#include <algorithm>
#include <cmath>

#include "core/base/words.h"
#include "core/model/social/markdown.h"
#include "core/model/social/texts.h"
#include "core/model/timeline/texts.h"

namespace model {
namespace {

using Text = std::optional<std::string>;

// Empty parts are dropped before joining, so callers may pass missing texts as "" and no stray
// separator appears.
std::string sentences(std::vector<std::string> parts, std::string_view between = ". ") {
  std::erase(parts, "");
  return core::joined(parts, between);
}

// "Jane Austen · Chapter 43". The service's attribution is "— Emma, Jane Austen (Chapter 43)", and the card has the
// title already.
std::string source_line(const QuotedItem& quote, const std::string& title) {
  const std::string place = quote.location_label.value_or(""), bracketed = " (" + place + ")";
  // With the title Emma, the example loses " (Chapter 43)" and then "— Emma, ", which leaves Jane
  // Austen to go before the place.
  std::string_view by = quote.attribution;
  if (by.ends_with(bracketed)) by.remove_suffix(bracketed.size());
  if (by == "— " + title) return place;
  // The longer start must be tried first: once the dash is gone, the title would no longer match.
  // An attribution that does not begin with the title loses only its dash.
  for (const std::string& start : {"— " + title + ", ", std::string("— ")})
    if (by.starts_with(start)) by.remove_prefix(start.size());
  return sentences({std::string(by), place}, " · ");
}

// Fills one entry from its rows.
class EntryWriter {
 public:
  // Needs at least one row, as main_ starts at the front. The id of the entry stays that of this
  // first row even when main_ moves later.
  EntryWriter(std::span<const FeedItem* const> items, std::string_view me, core::Day today)
      : items_(items), signed_in_(!me.empty()), today_(today), main_(items.front()), rated_(first<RatedItem>()) {
    entry_.id = main_->id;
    for (const FeedItem* item : items) entry_.item_ids.push_back(item->id);
    entry_.actor = main_->actor;
    entry_.is_mine = signed_in_ && me == main_->actor.handle;
    entry_.actor_name = entry_.is_mine ? "You" : actor_label(main_->actor);
    entry_.work_id = work_id(*main_), entry_.work_title = work_title(*main_);
    // The first row with viewer data speaks for the whole card. On the reader's own card viewer_
    // stays empty, so readers are not compared with themselves.
    const auto known = std::ranges::find_if(items, [](const FeedItem* item) { return item->detail.mine.has_value(); });
    if (known != items.end() && !entry_.is_mine) viewer_ = *(*known)->detail.mine;
    entry_.my_half_stars = viewer_.half_stars;
  }

  // Moves entry_ out, so it can be called only on an expiring writer, and once.
  TimelineEntry write(TimelineCardKind kind) && {
    using enum TimelineCardKind;
    switch (entry_.kind = kind) {
      case finished: write_finished(); break;
      case review: write_review(); break;
      case progress: write_progress(); break;
      case quote: write_quote(); break;
      case rated: write_rated(); break;
      case book: write_book(); break;
      case group: write_group(); break;
      case note:
      case plain: break;
    }
    // Has to follow the switch, because the methods called there change main_.
    entry_.main_id = main_->id;
    // Rests on the order of the enumerators: the six kinds before group are about one work.
    // write_group makes its own label, and note and plain get none.
    if (kind < group) entry_.accessibility_label = spoken();
    return std::move(entry_);
  }

 private:
  // Null if no row is of that kind. Several writers use the result at once, so the kind of card
  // must fit the rows.
  template <class Kind>
  const FeedItem* first() const {
    for (const FeedItem* item : items_)
      if (std::holds_alternative<Kind>(item->kind)) return item;
    return nullptr;
  }
  const FeedItem* first_on(Shelf shelf) const {
    for (const FeedItem* item : items_)
      if (const auto* shelved = std::get_if<ShelvedItem>(&item->kind); shelved && shelved->shelf == shelf) return item;
    return nullptr;
  }
  std::optional<std::uint8_t> rating() const {
    return rated_ ? std::optional(std::get<RatedItem>(rated_->kind).half_stars) : std::nullopt;
  }
  // The first row offered that has engagement wins, so callers offer the best fitting row first.
  // Null is allowed.
  void offer_like(const FeedItem* item) {
    if (!entry_.like_row_id && item && item->engagement) entry_.like_row_id = item->id;
  }
  void take_note() {
    entry_.note = main_->detail.note;
    if (entry_.note) entry_.note_row_id = main_->id;
  }

  void write_finished() {
    main_ = first_on(Shelf::read);
    entry_.badge = TimelineBadge::finished;
    entry_.verb = rated_ ? "finished and rated" : "finished";
    entry_.half_stars = rating();
    const FeedItemDetail& detail = main_->detail;
    if (const auto days = days_to_finish(detail.started_on, finished_on(*main_)))
      entry_.stats.push_back({core::counted(*days, "day"), "to finish"});
    else
      entry_.read_on = finished_label(finished_on(*main_) || !rated_ ? *main_ : *rated_);
    if (detail.page_count) entry_.stats.push_back({core::grouped(*detail.page_count), "pages"});
    if (const auto& number = detail.year_ordinal)
      entry_.stats.push_back({ordinal(number->n), "book of " + std::to_string(number->year)});
    offer_like(main_), offer_like(rated_);
    take_note();
  }

  void write_review() {
    main_ = first<ReviewedItem>();
    const auto& review = std::get<ReviewedItem>(main_->kind);
    entry_.badge = TimelineBadge::reviewed;
    entry_.verb = first_on(Shelf::read) ? "finished and reviewed" : "reviewed";
    // A rating inside the review goes before one from a separate row.
    entry_.half_stars = review.half_stars ? review.half_stars : rating();
    // Unlike offer_like, this does not ask for engagement.
    entry_.like_row_id = main_->id;
    if (!review.spoiler) entry_.top_comment = main_->detail.top_comment;  // it may well be one too
    // Held back when viewer_ already has a shelf for the work, whichever shelf it is.
    entry_.offers_want_to_read = signed_in_ && !entry_.is_mine && !viewer_.shelf;
    words_ = review.spoiler ? "Contains spoilers" : hide_spoilers(review.excerpt.value_or(""));
  }

  void write_progress() {
    main_ = first_on(Shelf::reading);
    TimelineJourney& journey = entry_.journey.emplace();
    // A missing percent counts as 0 and a larger one is cut, so 130 becomes 100.
    journey.percent = std::min<std::uint8_t>(std::get<ShelvedItem>(main_->kind).progress_percent.value_or(0), 100);
    if (viewer_.shelf == Shelf::reading) journey.my_percent = viewer_.progress_percent;
    journey.initials = initials(actor_label(entry_.actor));
    const std::string percent = std::to_string(journey.percent) + "%";
    // A known start takes the leading place and moves the percent to the trailing one, where
    // page_of still goes before it. At 40% without a start, leading is "40% read"; at 0% neither
    // place falls back to the percent.
    const Text started = started_ago(main_->detail.started_on, today_);
    journey.leading = started.value_or(journey.percent ? percent + " read" : "");
    journey.trailing =
        page_of(journey.percent, main_->detail.page_count).value_or(started && journey.percent ? percent : "");
    journey.accessibility_label = entry_.actor_name + (entry_.is_mine ? " are " : " is ") + percent + " through";
    if (journey.my_percent)
      journey.accessibility_label += "; you are " + std::to_string(*journey.my_percent) + "% through";

    entry_.badge = TimelineBadge::progress;
    entry_.verb = !journey.percent ? "started reading" : entry_.is_mine ? "are making progress" : "is making progress";
    entry_.together = together_line(viewer_);
    if (signed_in_ && entry_.together) entry_.buddy_read = "Buddy-read with " + first_name(entry_.actor);
    offer_like(main_);
    take_note();
  }

  void write_quote() {
    main_ = first<QuotedItem>();
    const auto& quote = std::get<QuotedItem>(main_->kind);
    entry_.badge = TimelineBadge::quote;
    entry_.verb = "shared a quote";
    entry_.like_row_id = main_->id;
    if (!quote.spoiler) entry_.top_comment = main_->detail.top_comment;
    entry_.saved = main_->detail.saved.value_or(false);
    const std::string source = source_line(quote, entry_.work_title);
    if (!source.empty()) entry_.source_line = source;
    // Goes only into the spoken label, which must not give away a hidden quote.
    words_ = quote.spoiler ? "Quote hidden, contains spoilers" : quote.text.value_or("");
  }

  void write_rated() {
    // Without a rating row main_ stays on the first row, and no stars or bars are filled in.
    if (rated_) main_ = rated_;
    entry_.badge = TimelineBadge::rated;
    entry_.verb = "rated";
    entry_.half_stars = rating();
    // Cleared, so spoken() does not add "You rated it" to this card.
    entry_.my_half_stars.reset();
    entry_.read_on = finished_label(*main_);
    if (const auto& all = main_->detail.work_rating; all && entry_.half_stars) {
      entry_.rating_line = rating_line(*all, *entry_.half_stars);
      entry_.star_bars = star_bars(all->histogram, *entry_.half_stars);
    }
    entry_.offers_review = entry_.is_mine;
    if (!entry_.is_mine) offer_like(main_);
  }

  void write_book() {
    entry_.my_half_stars.reset();
    // A club's pick ends here, with no badge, date or like, and with main_ still on the first row.
    if (const ClubRef* club = club_of(*main_)) {
      entry_.verb = "picked it for " + club->name;
      return;
    }
    main_ = first<ShelvedItem>();
    const Shelf shelf = std::get<ShelvedItem>(main_->kind).shelf;
    if (shelf == Shelf::want_to_read) entry_.badge = TimelineBadge::shelf;
    entry_.verb = shelf_verb(shelf, entry_.is_mine);
    entry_.read_on = finished_label(*main_);
    offer_like(main_);
  }

  void write_group() {
    entry_.badge = TimelineBadge::shelf;
    entry_.verb = "added " + core::counted(items_.size(), "book") + " to Want to read";
    entry_.my_half_stars.reset();
    std::vector<std::string> titles, shared;
    for (const FeedItem* item : items_) {
      // On the reader's own card no book counts as in common.
      const bool wanted = !entry_.is_mine && item->detail.mine && item->detail.mine->shelf == Shelf::want_to_read;
      titles.push_back(work_title(*item));
      if (wanted) shared.push_back(titles.back());
      entry_.group_books.push_back({item->id, work_id(*item), titles.back(), wanted});
    }
    // With three rows, two of them also wanted by the reader, this gives "2 in common".
    if (!shared.empty()) {
      entry_.in_common = std::to_string(shared.size()) + " in common";
      entry_.in_common_line = "You also want " + names_line(shared, shared.size(), 3);
    }
    // spoken() names a single work, so the group lists its titles here instead.
    entry_.accessibility_label = sentences(
        {entry_.actor_name + " " + entry_.verb + ": " + core::listed(titles), entry_.in_common_line.value_or("")});
  }

  // Parts go in a fixed order, and missing ones are passed as empty texts for sentences to drop.
  // The writer of a review or quote has already put a notice into words_ in place of a spoiler;
  // the comment goes through hide_spoilers here.
  std::string spoken() const {
    std::vector<std::string> parts{entry_.actor_name + " " + entry_.verb + " " + entry_.work_title};
    if (entry_.half_stars) parts.push_back(stars_label(*entry_.half_stars));
    for (const TimelineStat& stat : entry_.stats) parts.push_back(stat.value + " " + stat.label);
    parts.push_back(entry_.read_on.value_or(""));
    if (const auto& journey = entry_.journey)
      parts.insert(parts.end(), {journey->accessibility_label, journey->leading, journey->trailing});
    parts.push_back(words_);
    for (const Text* line : {&entry_.source_line, &entry_.note, &entry_.together, &entry_.rating_line})
      parts.push_back(line->value_or(""));
    if (const auto& comment = entry_.top_comment)
      parts.push_back("Comment from " + actor_label(comment->author) + ": " + hide_spoilers(comment->excerpt));
    if (entry_.my_half_stars) parts.push_back("You rated it " + stars_label(*entry_.my_half_stars));
    return sentences(std::move(parts));
  }

  // Members are initialised in this order, and rated_ is found by searching items_, so items_ has
  // to stay above it. The span owns nothing: the rows must outlive the writer.
  const std::span<const FeedItem* const> items_;
  const bool signed_in_;
  const core::Day today_;
  const FeedItem* main_;
  const FeedItem* const rated_;
  FeedViewerState viewer_;  // empty on the reader's own card
  std::string words_;       // of the review or quote, as they are spoken
  TimelineEntry entry_;
};

std::vector<std::string> first_names(const std::vector<ProfileSummary>& people) {
  std::vector<std::string> names;
  for (const ProfileSummary& person : people) names.push_back(first_name(person));
  return names;
}

FeedSuggestionCard club_card(const ClubSuggestion& club) {
  // Missing friends act like an empty group, which saves tests below. The total used is never less
  // than the people listed: 3 people with a total of 2 count as 3.
  const ClubFriends friends = club.friends.value_or(ClubFriends());
  const std::string& about = club.club.description;
  // If the description does not parse as a post, its raw text is used.
  const auto document = parse_post(about);
  return {.id = club.id,
          .kind = FeedSuggestionKind::club,
          .explanation = club.explanation,
          .club = club.club,
          .members_line = club_members_line(club.club.member_count, document ? document->plain_text(true) : about),
          .join_title = club.club.join_policy == JoinPolicy::open ? "Join club" : "Ask to join",
          .parts_line = club.sections ? Text(club_parts_line(*club.sections, club.sections_due)) : Text(),
          .sections = club.sections,
          .sections_due = club.sections_due,
          .next_meeting_at = club.next_meeting_at,
          .people = friends.people,
          .people_line = club_friends_line(first_names(friends.people),
                                           std::max<std::size_t>(friends.people.size(), friends.total)),
          .work = WorkSummary{.id = club.work.id, .title = club.work.title}};
}

FeedSuggestionCard circle_card(const CircleSuggestion& circle) {
  FeedSuggestionCard card{circle.id, FeedSuggestionKind::circle, circle.explanation};
  card.people = circle.readers, card.work = circle.work;
  const std::size_t total = std::max<std::size_t>(circle.readers.size(), circle.reader_count);
  if (!circle.readers.empty()) card.people_line = names_line(first_names(circle.readers), total, 2);
  // Held between 2 and 10 half stars, then rounded: 1.3 gives 2 and 7.4 gives 7.
  if (circle.mean_half_stars) card.mean_half_stars = std::lround(std::clamp(*circle.mean_half_stars, 2.0, 10.0));
  return card;
}

}  // namespace

TimelineEntry timeline_entry(TimelineCardKind kind, std::span<const FeedItem* const> items, std::string_view me,
                             core::Day today) {
  return EntryWriter(items, me, today).write(kind);
}

std::optional<FeedSuggestionCard> suggestion_card(const FeedSuggestion& suggestion) {
  if (const auto* club = std::get_if<ClubSuggestion>(&suggestion)) return club_card(*club);
  if (const auto* circle = std::get_if<CircleSuggestion>(&suggestion)) return circle_card(*circle);
  const auto* books = std::get_if<BooksSuggestion>(&suggestion);
  if (!books) return {};
  return FeedSuggestionCard{.id = books->id,
                            .kind = FeedSuggestionKind::books,
                            .explanation = books->explanation,
                            .works = books->works,
                            .traits = books->traits};
}

}  // namespace model
