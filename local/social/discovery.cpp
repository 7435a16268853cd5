// Books, readers and lists that the service suggests, each for a reason that is true.
#include <algorithm>
#include <map>
#include <ranges>
#include <set>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/social/reasons.h"
#include "core/model/timeline/feed.h"
#include "local/catalog.h"
#include "local/clubs/clubs.h"
#include "local/social/asked.h"
#include "local/social/feed.h"
#include "local/social/lists.h"
#include "local/social/social.h"

namespace local::social {
namespace {

using model::RecommendationSettings;
using model::SectionId;

// 8 half stars are four full stars.
constexpr std::uint8_t loved_from = 8;  // half stars
// several is the least number of readers behind a pick of Adviser::most or a circle, and also the
// least number of books on a suggestion card.
constexpr std::size_t several = 2, books_on_card = 4, readers_on_card = 3, most_circles = 2, works_of_list = 4;
constexpr std::uint32_t week = 7, circle_period = 30;  // days

bool is_within(const Community& community, const Post& post, std::uint32_t days) {
  // Adding the period to the post's time avoids an unsigned subtraction that could wrap below
  // zero. A week is 7 * 86,400,000 = 604,800,000 ms, reckoned in 64 bits. A time that cannot be
  // parsed counts as 0 and so as long ago.
  return core::parse_time(post.at).value_or(0) + days * 86'400'000ull >= community.now_ms;
}

std::uint8_t half_stars(const Post& rating) { return record_of<model::RatingView>(rating.record).half_stars; }

RecommendationSettings settings_of(const Community& community, const Id& reader) {
  core::Statement row =
      community.database.query("SELECT record FROM recommendation_settings WHERE reader = ?", reader.text());
  // A reader who has never chosen has recommendations switched on.
  return row.next() ? record_of<RecommendationSettings>(row.text(0)) : RecommendationSettings{true};
}

// A work that the viewer is not interested in, or a suggestion of the feed.
bool is_declined(const Community& community, const std::string& what) {
  return community.database.query("SELECT 1 FROM declined WHERE reader = ? AND what = ?", community.viewer.text(), what)
      .next();
}
// The table holds ids of works beside ids of suggestions such as "circle:...", so both are taken
// back in the same way. Repeating either call changes nothing.
void decline(const Community& community, const std::string& what, bool is_declined) {
  community.database.run(is_declined ? "INSERT OR IGNORE INTO declined VALUES (?, ?)"
                                     : "DELETE FROM declined WHERE reader = ? AND what = ?",
                         community.viewer.text(), what);
}

// Points into the catalog of the Community, which must outlive the picks.
struct Pick {
  const sample::Work* work;
  model::BookReason reason;
};
using Picks = std::vector<Pick>;

// Picks among the works that are new to the viewer, the strongest first.
class Adviser {
 public:
  // Sorts the catalog in one pass into what the viewer has read, whose authors they like, and what
  // is still unknown to them. The lists follow the catalog's order, which later settles ties.
  explicit Adviser(const Community& community)
      : personalized(settings_of(community, community.viewer).personalized), community_(community) {
    const std::map<Id, Id> library = library_books(community);
    for (const sample::Work& work : community.catalog.works) {
      const Id id = work.id();
      const auto status = status_of(community, community.viewer, id);
      const auto rating = half_stars_of(community, community.viewer, id);
      const bool is_read = status && status->shelf == model::Shelf::read;
      // A rating counts as having read the work, whatever its height, so the next volume is
      // offered even after a poor rating.
      if (is_read || rating) read_.push_back(&work);
      // The strongest evidence decides alone. With a rating, only 8 or more makes the authors
      // liked, so a finished book rated 5 does not. Without one, a status must be read; only a
      // work with neither counts by being in the library.
      if (rating ? *rating >= loved_from : status ? is_read : library.contains(id))
        liked_authors_.insert(work.authors.begin(), work.authors.end());
      // One sign of acquaintance is enough to keep a work out: a status, a rating, a place in the
      // library or a declined suggestion.
      if (!status && !rating && !library.contains(id) && !is_declined(community, id.text())) unknown.push_back(&work);
    }
  }

  Picks next_in_series() const {
    Picks picks;
    for (const sample::Work* work : unknown) {
      const auto is_before = [&](const sample::Work* read) {
        // After volume 2 this finds volume 3 of the same series and not volume 4. A work without a
        // position never equals a number, so it is not picked.
        return read->series == work->series && read->position && *read->position + 1 == work->position;
      };
      if (personalized && std::ranges::any_of(read_, is_before))
        picks.push_back({work, model::NextInSeries{sample::id_of("series", work->series), work->series}});
    }
    return picks;
  }

  Picks by_liked_authors() const {
    Picks picks;
    for (const sample::Work* work : unknown)
      if (const auto author = std::ranges::find_first_of(work->authors, liked_authors_);
          personalized && author != work->authors.end())
        picks.push_back({work, model::MoreByAuthor{author_of(community_.catalog, *author).name}});
    return picks;
  }

  Picks loved_by_followed() const {
    // Without personalization followed_ratings is empty, so no work reaches the threshold and no
    // separate test is needed.
    return most([&](const Id& work) { return std::ranges::count_if(followed_ratings(work), is_love); },
                [](std::size_t) { return model::FollowedReaders(); });
  }
  Picks most_rated() const {
    return most([&](const Id& work) { return shared(community_.counted_posts(Kind::rating, work)).size(); },
                [](std::size_t) { return model::Popular(); });
  }
  Picks trending() const {
    const auto readers_this_week = [&](const Id& work) {
      // A set, so that a reader who both rated the work and set a status this week counts once.
      std::set<Id> readers;
      for (const Kind kind : {Kind::rating, Kind::status})
        for (const Post& post : shared(community_.counted_posts(kind, work)))
          if (is_within(community_, post, week)) readers.insert(post.reader);
      return readers.size();
    };
    return most(readers_this_week, [](std::size_t readers) { return model::Trending{readers}; });
  }

  // Starts from the posts that the viewer may see, then keeps those of followed readers who are
  // not muted. Empty when the viewer has switched recommendations off.
  std::vector<Post> followed_ratings(const Id& work) const {
    if (!personalized) return {};
    std::vector<Post> ratings = shared(community_.posts({.kind = Kind::rating, .work = work}));
    std::erase_if(ratings, [&](const Post& post) {
      return !community_.is(community_.viewer, Tie::follows, post.reader) ||
             community_.is(community_.viewer, Tie::mutes, post.reader);
    });
    return ratings;
  }

  const bool personalized;
  std::vector<const sample::Work*> unknown;

 private:
  static bool is_love(const Post& rating) { return half_stars(rating) >= loved_from; }

  // Who has switched recommendations off gives none to others.
  std::vector<Post> shared(std::vector<Post> posts) const {
    std::erase_if(posts, [&](const Post& post) { return !settings_of(community_, post.reader).personalized; });
    return posts;
  }

  // Counts for each unknown work and keeps those that reach several. With counts of 1, 5 and 3 the
  // picks are the works with 5 and 3, in that order; equal counts keep the catalog's order, as a
  // multimap preserves the order of insertion.
  Picks most(const std::function<std::size_t(const Id&)>& count,
             const std::function<model::BookReason(std::size_t)>& reason) const {
    std::multimap<std::size_t, const sample::Work*, std::greater<>> ranked;
    for (const sample::Work* work : unknown)
      if (const std::size_t readers = count(work->id()); readers >= several) ranked.emplace(readers, work);
    Picks picks;
    for (const auto& [readers, work] : ranked) picks.push_back({work, reason(readers)});
    return picks;
  }

  // Held by reference, so an Adviser must not outlive the Community it was made from.
  const Community& community_;
  std::vector<const sample::Work*> read_;
  std::set<std::string> liked_authors_;
};

// The first list that has a work also gives its reason, so callers put the most telling reasons
// first. Comparing pointers is enough, as all picks point into the same catalog.
Picks each_once(std::initializer_list<Picks> lists) {
  Picks all;
  for (const Pick& pick : std::views::join(lists))
    if (!std::ranges::count(all, pick.work, &Pick::work)) all.push_back(pick);
  return all;
}

model::WorkSummary summary_of(const Community& community, const sample::Work& work) {
  return {.id = work.id(),
          .title = work.title,
          .authors = author_names(community.catalog, work),
          .first_published = work.year,
          .cover = catalog_cover(work)};
}

model::RecommendationReason told(const model::BookReason& why) {
  using model::ReasonKind;
  // Popular is the fallback kind, which a Trending reason keeps too; only the text tells them
  // apart.
  model::RecommendationReason reason{.kind = {ReasonKind::popular}, .text = model::explain(why)};
  if (const auto* next = std::get_if<model::NextInSeries>(&why))
    reason.kind = {ReasonKind::next_in_series}, reason.series = next->series;
  if (const auto* more = std::get_if<model::MoreByAuthor>(&why))
    reason.kind = {ReasonKind::more_by_author}, reason.author = more->author;
  if (std::holds_alternative<model::FollowedReaders>(why)) reason.kind = {ReasonKind::followed_readers};
  return reason;
}

// The whole ranking is made anew for each page, and the cursor is a position in it, not an id.
model::RecommendationPage recommendations(Asked& asked) {
  const Adviser adviser(asked);
  const Picks picks = each_once(
      {adviser.next_in_series(), adviser.loved_by_followed(), adviser.by_liked_authors(), adviser.most_rated()});
  // Both ends are held to the size. With 45 picks, cursor 40 and a limit of 20, the page runs from
  // 40 to 45 and has no next cursor; a cursor of 90 gives an empty page.
  const std::size_t first = std::min(number_of(asked.request, "cursor", 0), picks.size()),
                    end = std::min(first + asked.limit(), picks.size());
  model::RecommendationPage page{.personalized = adviser.personalized, .generated_at = asked.now()};
  for (std::size_t at = first; at < end; ++at)
    page.items.push_back({summary_of(asked, *picks[at].work), told(picks[at].reason)});
  if (end < picks.size()) page.next_cursor = std::to_string(end);
  return page;
}

model::BooksSection books_section(const Asked& asked, SectionId id, std::string title, const Picks& picks) {
  model::BooksSection section{id, std::move(title)};
  for (const auto& [work, reason] : picks | std::views::take(asked.limit()))
    section.books.push_back({work->id(), work->title, author_names(asked.catalog, *work), work->year,
                             catalog_cover(*work), reason, model::explain(reason)});
  return section;
}

model::ListsSection lists_section(const Asked& asked) {
  model::ListsSection section{SectionId::lists, "Lists to explore"};
  for (const auto& [number, reader, list] : seen_lists(asked)) {
    // Relies on seen_lists to return only lists whose owner has a profile, since the result of
    // profile is used without a check. A full section skips the rest, so the limit counts only
    // lists that passed.
    if (reader == asked.viewer || list.item_count == 0 || !asked.profile(reader)->discoverable ||
        asked.is(asked.viewer, Tie::mutes, reader) || section.lists.size() == asked.limit())
      continue;
    section.lists.push_back(
        {list, {}, core::counted(list.item_count, "book") + " chosen by " + list.owner.display_name});
    for (const model::ListItem& item : list_items(asked, list.id))
      if (auto& works = section.lists.back().works; works.size() < works_of_list) works.push_back(item.work);
  }
  return section;
}

model::Discover discover(Asked& asked) {
  const Adviser adviser(asked);
  // Empty both when recommendations are off and when nothing is known of the viewer's taste; the
  // title then changes, and the most rated books fill the section alone.
  const Picks personal = each_once({adviser.loved_by_followed(), adviser.by_liked_authors()});
  std::vector<model::SuggestedPerson> people = suggested_people(asked);
  // The other reasons draw on the viewer's own ties or reading. Filtering comes before the cut to
  // the limit, so that dropped people do not use up places.
  if (!adviser.personalized)
    std::erase_if(people, [](const auto& one) { return !std::holds_alternative<model::PopularReader>(one.reason); });
  people.resize(std::min(people.size(), asked.limit()));
  model::Discover page{{books_section(asked, SectionId::for_you, personal.empty() ? "Books to start with" : "For you",
                                      each_once({personal, adviser.most_rated()})),
                        books_section(asked, SectionId::continue_series, "Continue a series", adviser.next_in_series()),
                        model::PeopleSection{SectionId::readers, "Readers to follow", std::move(people)},
                        books_section(asked, SectionId::popular_this_week, "Popular this week", adviser.trending())}};
  std::vector<model::DiscoveredClub> clubs = clubs::clubs_to_join(asked);
  clubs.resize(std::min(clubs.size(), asked.limit()));
  page.sections.emplace_back(model::ClubsSection{SectionId::clubs, "Clubs to join", std::move(clubs)});
  if (adviser.personalized) page.sections.emplace_back(lists_section(asked));
  return page;
}

// Of those picks that have the reason of the first.
std::optional<model::BooksSuggestion> books_suggestion(const Community& community, const Picks& picks) {
  if (picks.empty()) return {};
  const model::RecommendationReason reason = told(picks[0].reason);
  // The id is made from the reason's text, so a dismissed card stays away while its reason reads
  // the same, even if its books change. A card for another author has another id.
  model::BooksSuggestion card{"books:" + sample::id_of("reason", reason.text).text(), reason.text, reason};
  std::set<std::string> subjects;
  for (const auto& [work, why] : picks) {
    // Compares the reason with its contents: after a first pick for one liked author, picks for
    // another author are left out as well.
    if (why != picks[0].reason || card.works.size() == books_on_card) continue;
    card.works.push_back(summary_of(community, *work));
    // Takes what follows the last slash, so "a/b" gives "b". Without a slash, rfind gives npos,
    // adding 1 wraps to 0, and the whole subject is kept.
    subjects.insert(std::string(core::trim(work->subject.substr(work->subject.rfind('/') + 1))));
  }
  // Named only when every book on the card has the same subject.
  if (subjects.size() == 1) card.traits = {*subjects.begin()};
  return card.works.size() >= several ? std::optional(card) : std::nullopt;
}

// For each unknown work, gathers the recent ratings of followed readers, high and low alike, and
// keeps the works with enough of them.
std::vector<model::CircleSuggestion> circles(const Community& community, const Adviser& adviser) {
  std::vector<model::CircleSuggestion> all;
  for (const sample::Work* work : adviser.unknown) {
    model::CircleSuggestion circle{.id = "circle:" + work->id().text(), .period_days = circle_period};
    double sum = 0;
    for (const Post& rating : adviser.followed_ratings(work->id())) {
      if (!is_within(community, rating, circle_period)) continue;
      // All are counted but only the first three are named: with five readers, reader_count is 5
      // and readers holds 3.
      if (++circle.reader_count <= readers_on_card) circle.readers.push_back(community.summary(rating.reader));
      sum += half_stars(rating);
    }
    // Declined circles go here, before the cut to most_circles, so that they do not displace
    // others. At least two readers remain, so the division below never meets 0.
    if (circle.reader_count < several || is_declined(community, circle.id)) continue;
    circle.explanation = std::to_string(circle.reader_count) + " readers you follow rated it lately";
    circle.work = summary_of(community, *work);
    circle.mean_half_stars = sum / circle.reader_count;
    all.push_back(std::move(circle));
  }
  // The sort is stable, so circles of equal size stay in the catalog's order.
  std::ranges::stable_sort(all, std::greater(), &model::CircleSuggestion::reader_count);
  all.resize(std::min(all.size(), most_circles));
  return all;
}

model::FeedSuggestions suggestions(Asked& asked) {
  const Adviser adviser(asked);
  model::FeedSuggestions answer{.generated_at = asked.now()};
  auto& items = answer.items;
  for (const auto& circle : circles(asked, adviser)) items.emplace_back(circle);
  // Inserts at the second place, or at the first if there is nothing yet, so the largest circle
  // keeps the top. Each later card goes before the earlier ones: circles A and B, then popular P
  // and author L, end as A, L, P, B.
  for (const Picks& picks : {adviser.most_rated(), adviser.by_liked_authors()})
    if (const auto books = books_suggestion(asked, picks)) items.emplace(items.begin() + !items.empty(), *books);
  if (adviser.personalized)
    for (const model::ClubSuggestion& club : clubs::suggestions(asked))
      items.emplace(items.begin() + !items.empty(), club);
  // Reads the id from the encoded form, as the items are of different types. It stands before the
  // cut to the limit, so that dismissed cards leave room for others.
  std::erase_if(items, [&](const auto& item) { return is_declined(asked, *json::to_value(item)["id"].text()); });
  items.resize(std::min(items.size(), asked.limit()));
  return answer;
}

void dismiss(Asked& asked) {
  const std::string& id = asked.request.variable("id");
  // Checks the id itself and not whether the suggestion is on offer now, so one that has since
  // dropped out can still be dismissed.
  if (!model::is_suggestion_id(id)) throw not_found("there is no such suggestion");
  decline(asked, id, true);
}

RecommendationSettings put_settings(Asked& asked) {
  const RecommendationSettings now{asked.body<model::PutRecommendationSettings>().personalized, asked.now()};
  asked.database.run("INSERT OR REPLACE INTO recommendation_settings VALUES (?, ?)", asked.viewer.text(),
                     json::encode(now));
  return now;
}

void take_feedback(Asked& asked) {
  // The lookup refuses an unknown work before anything is stored.
  decline(asked, asked.work(asked.body<model::PostRecommendationFeedback>().work_id).id().text(), true);
}
// Needs no lookup, as taking back what was never declined deletes nothing.
void drop_feedback(Asked& asked) { decline(asked, asked.request.id().text(), false); }

}  // namespace

// The writes marked not_needed work for a viewer without a social profile, since their rows are
// keyed by the reader's id alone. Reads never demand a profile in add_route.
void add_discovery(Routes& routes) {
  add(routes, "GET /feed/suggestions", suggestions);
  add(routes, "POST /feed/suggestions/{id}/dismiss", dismiss, Profile::not_needed);
  add(routes, "GET /v1/discover", discover);
  add(routes, "GET /v1/recommendations", recommendations);
  add(routes, "GET /v1/recommendations/settings", [](Asked& asked) { return settings_of(asked, asked.viewer); });
  add(routes, "PUT /v1/recommendations/settings", put_settings, Profile::not_needed);
  add(routes, "POST /v1/recommendations/feedback", take_feedback, Profile::not_needed);
  add(routes, "DELETE /v1/recommendations/feedback/{id}", drop_feedback, Profile::not_needed);
}

}  // namespace local::social
