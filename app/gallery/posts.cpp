/*
 * Fills the sample social and timeline services with posts, reviews and suggestions, and builds
 * the timeline view. Posts, reviews and suggestions name books by index, and ids are computed from
 * fixed numbers, so entries about one book or club agree. The view reads through the models in the
 * gallery's library, not from these functions.
 */
#include "app/gallery/gallery.h"
#include "app/ui/timeline/views.h"

namespace gallery {

using namespace model;

static const ProfileSummary maren{"maren", "Maren Lindqvist"}, tomas{"tomas", "Tomás Rey"}, ines{"ines", "Ines Okafor"},
    hugo{"hugo", "Hugo Berg"}, kavita{"kavita", "Kavita Nielsen"}, jonas{"jonas", "Jonas Marlowe"};

// The index must lie within books(). The id follows from it, so work(4) has fakes::id(9004) on
// each call, whether a post, a review or a suggestion asks.
static WorkSummary work(int book) {
  return {.id = fakes::id(9000 + book), .title = books()[book].title, .authors = {books()[book].author}};
}

static void addSuggestions(fakes::FakeTimelineClient& service, const ClubRef& club, const std::string& meeting) {
  const FeedSuggestion all[] = {
      BooksSuggestion{.id = "books",
                      .explanation = "Because you loved Middlemarch",
                      .works = {work(21), work(20), work(15), work(19)},
                      .traits = {"Nineteenth century", "Provincial life"}},
      CircleSuggestion{.id = "circle",
                       .explanation = "Four people you follow read this lately",
                       .work = work(9),
                       .readers = {maren, hugo, ines},
                       .reader_count = 4,
                       .mean_half_stars = 8.6},
      ClubSuggestion{.id = "club",
                     .explanation = "A club is reading a book that you want to read",
                     .club = {.id = club.id, .name = club.name, .emoji = club.emoji, .member_count = 12},
                     .work = {work(3).id, work(3).title},
                     .sections = 5,
                     .sections_due = 2,
                     .next_meeting_at = meeting}};
  // The result is dereferenced at once, so an added example must be one for which suggestion_card
  // gives a card.
  for (const FeedSuggestion& one : all) service.suggestions.push_back(*suggestion_card(one));
}

void addPosts(fakes::FakeClients& fakes) {
  // Seconds, not milliseconds, so that hours and days can be subtracted directly.
  const std::uint64_t now = core::SystemClock().unix_ms() / 1000, hour = 3600;
  // Keeps the first ten characters, the date without the time. The year_ordinal below runs
  // std::stoi on such a date, which stops at the first dash and so yields the year.
  const auto daysAgo = [&](int days) { return core::utc_text(now - days * 24 * hour).substr(0, 10); };
  std::vector<FeedItem>& feed = fakes.social.feed_items;
  // Times step back two hours per entry: the first post of an empty feed is 2 hours old, the
  // second 4. Call order is therefore newest first. Ids count up from 8001, and the quote, reviews
  // and club start at 8101, which leaves room for 100 posts.
  const auto post = [&](const ProfileSummary& who, int book, FeedItemKind kind, std::optional<Engagement> counts = {},
                        FeedItemDetail detail = {}) {
    const int number = int(feed.size()) + 1;
    feed.push_back({fakes::id(8000 + number), who, WorkRef{work(book).id, work(book).title},
                    core::utc_text(now - number * 2 * hour), std::move(kind), counts, std::move(detail)});
  };

  post(maren, 4, ShelvedItem{.shelf = Shelf::read, .finished_on = daysAgo(0)}, Engagement{12},
       {.started_on = daysAgo(16),
        .note = "I was sure it was the doctor. I was sure it was the doctor twice.",
        .page_count = 528,
        .year_ordinal = FeedYearOrdinal{std::stoi(daysAgo(0)), 23},
        .mine = FeedViewerState{.shelf = Shelf::read, .half_stars = 7}});
  post(maren, 4, RatedItem{9});
  post(tomas, 0,
       QuotedItem{.quote_id = fakes::id(8101),
                  .text = "If we had a keen vision and feeling of all ordinary human life, it would be like hearing "
                          "the grass grow and the squirrel’s heart beat.",
                  .location_label = "Chapter 20",
                  .attribution = "George Eliot"},
       Engagement{48, 5});
  post(ines, 12, ShelvedItem{.shelf = Shelf::reading, .progress_percent = 64}, Engagement{3},
       {.started_on = daysAgo(5),
        .note = "Forty pages of fish, and I would not miss one.",
        .page_count = 470,
        .mine = FeedViewerState{Shelf::reading, 31}});

  // Shared by the review and its feed excerpt. The review marks the hidden words with bars, while
  // the excerpt has "[spoiler]" in their place.
  const std::string opening =
      "It starts as gossip about a new neighbour and ends as one of the angriest books of its century. The diary in "
      "the middle is the heart of it, where ";
  // The reference is used up before the next emplace_back, which could move the reviews.
  const Review& review = fakes.social.reviews.emplace_back(
      Review{.id = fakes::id(8102),
             .work = {work(1).id, work(1).title},
             .author = hugo,
             .body = opening + "||she plans her flight||.\n\nThe frame is a little stiff. Read it **all the same**.",
             .spoiler_spans = 1});
  post(
      hugo, 1, ReviewedItem{review.id, false, opening + "[spoiler].", 8}, Engagement{21, 1},
      {.top_comment = FeedCommentPreview{fakes::id(8103), maren, "And read the preface to the second edition first."}});

  // The nine counts in the inner braces add up to 812, the first field. Change them together.
  post(kavita, 8, RatedItem{7}, Engagement{1},
       {.work_rating = FeedWorkRating{812, 8.2, {9, 4, 20, 31, 90, 120, 260, 140, 138}, 2}});
  // With the loop below this makes three shelf posts in a row by one reader. The first also
  // carries the viewer's own shelf.
  post(jonas, 13, ShelvedItem{}, {}, {.mine = FeedViewerState{Shelf::want_to_read}});
  for (const int book : {23, 6}) post(jonas, book, ShelvedItem{});
  // Engagement{} is a present value with default counts, unlike the {} above, which leaves the
  // optional empty.
  post(tomas, 2, ShelvedItem{Shelf::abandoned}, Engagement{});

  const Review& telling = fakes.social.reviews.emplace_back(Review{.id = fakes::id(8104),
                                                                   .work = {work(18).id, work(18).title},
                                                                   .author = ines,
                                                                   .body = "It is Mr Knightley.",
                                                                   .spoiler = true});
  // The whole review is marked as a spoiler, so the feed item carries an empty excerpt instead of
  // its text.
  post(ines, 18, ReviewedItem{telling.id, true, {}, 10}, Engagement{});

  // One club for both posts and the suggestion, so that their ids agree.
  const ClubRef club{fakes::id(8105), "The Long Victorians", {}};
  post(hugo, 3, ClubPostsItem{.club = club, .post_count = 3, .thread_count = 2, .authors = {hugo, kavita}});
  post(hugo, 3, ClubDeadlineItem{.club = club, .section = 2, .sections = 5, .due_on = daysAgo(0)});
  // The meeting is 72 hours ahead, so it is still to come whenever the gallery starts.
  addSuggestions(fakes.timeline, club, core::utc_text(now + 72 * hour));
}

View Timeline(Gallery& gallery) {
  TimelineModel& timeline = gallery.library->get<TimelineModel>();
  return SocialSheets{timeline.social, View(TimelineView{timeline}).background(QvlColor::paper)};
}

}  // namespace gallery
