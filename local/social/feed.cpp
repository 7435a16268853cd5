// What a reader and those whom they follow have done.
#include "local/social/feed.h"

#include <algorithm>
#include <functional>

#include "core/base/enumeration.h"
#include "core/base/words.h"
#include "core/model/highlights/place.h"
#include "core/model/live_event.h"
#include "core/model/social/content.h"
#include "core/model/timeline/feed.h"
#include "local/clubs/clubs.h"
#include "local/live.h"
#include "local/social/asked.h"
#include "local/social/comments.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local::social {
namespace {

using model::FeedItem;
using model::ReadingStatus;

// Status, private and imported posts go out first, so even the viewer's own private post is in no
// feed. The viewer's other posts then pass without a look at ties, while someone else's must come
// from a person followed and not muted, and be open to the viewer.
bool is_in_feed(const Community& community, const Post& post) {
  if (post.kind == Kind::status || post.audience == model::Audience::private_ || is_imported(community, post))
    return false;
  if (post.reader == community.viewer) return true;
  return community.is(community.viewer, Tie::follows, post.reader) &&
         !community.is(community.viewer, Tie::mutes, post.reader) && community.sees(post.reader, post.audience);
}

// One Community for the author and one for each follower, alike but for the viewer, so that
// is_in_feed and engagement answer from each person's side. The author is put in by hand, as
// nobody need follow themselves.
std::vector<Community> author_and_followers(const Community& community, const Id& author) {
  std::vector<Community> all{{community.database, community.catalog, author, community.now_ms}};
  for (const Tied& follower : community.tied_to(author, Tie::follows))
    all.push_back({community.database, community.catalog, follower.reader, community.now_ms});
  return all;
}

model::Engagement engagement(const Community& community, const Post& post) {
  const auto [count, has_mine] = community.likes(post.id);
  return {count, count_comments(community, post.id), 0, has_mine};
}

// Progress alone does not count: with neither a shelf nor a rating the item carries no state of
// the viewer at all.
std::optional<model::FeedViewerState> viewer_state(const Community& community, const Id& work) {
  model::FeedViewerState mine{.half_stars = half_stars_of(community, community.viewer, work)};
  if (const auto status = status_of(community, community.viewer, work))
    mine.shelf = status->shelf, mine.progress_percent = status->progress_percent;
  return mine.shelf || mine.half_stars ? std::optional(mine) : std::nullopt;
}

// The mean is 0 where there is none. followed_same leaves out the author of this rating: if they
// and two followed readers gave 8 half stars and a third gave 6, it is 2.
model::FeedWorkRating work_rating(const Community& community, const Post& rating, std::uint8_t half_stars) {
  const model::RatingSummary all = rating_summary(community, {rating.work});
  model::FeedWorkRating told{all.count, all.mean_half_stars.value_or(0), all.histogram};
  for (const Post& other : community.posts({.kind = Kind::rating, .work = rating.work}))
    told.followed_same += other.reader != rating.reader && community.is(community.viewer, Tie::follows, other.reader) &&
                          record_of<model::RatingView>(other.record).half_stars == half_stars;
  return told;
}

// Counts only the books that the viewer may know of, and none that was read on an unknown day.
model::FeedYearOrdinal year_ordinal(const Community& community, const Id& reader, const ReadingStatus& read) {
  // Orders by day, then by updated_at, which separates two books finished on one day. Only the
  // read being numbered can fall back on the day of updated_at, as the loop drops others without a
  // finish day.
  const auto when = [](const ReadingStatus& status) {
    return std::pair(status.finished_on.value_or(status.updated_at.substr(0, 10)), status.updated_at);
  };
  const std::string year = when(read).first.substr(0, 4);
  // Starts at 1 for the read itself. For a book finished on 2024-03-05, one finished on 2024-01-10
  // adds 1 and one of 2023-12-30 adds nothing, so n is 2.
  model::FeedYearOrdinal number{std::stoi(year), 1};
  for (const Post& post : community.posts({Kind::status, reader})) {
    const auto other = record_of<ReadingStatus>(post.record);
    number.n += other.shelf == model::Shelf::read && other.finished_on && other.work.id != read.work.id &&
                when(other).first.starts_with(year) && when(other) < when(read);
  }
  return number;
}

// save_quote writes this key and is_saved looks for it, so a change of its form would make saved
// quotes look unsaved.
std::string source_key(const Id& quote) { return "quote:" + quote.text(); }

bool is_saved(const Community& community, const Id& quote) {
  return SyncLog(community.database, community.viewer).has_highlight(source_key(quote));
}

// Everything is looked up at the moment of the call. The last branch reads the record as an
// Announcement without a check of the kind, so it counts on is_in_feed having kept status posts
// out.
FeedItem item_of(const Community& community, const Post& post) {
  const sample::Work work = community.work(post.work);
  FeedItem item{post.id, community.summary(post.reader), model::WorkRef{post.work, work.title}, post.at};
  item.engagement = engagement(community, post);
  model::FeedItemDetail& detail = item.detail;
  detail.mine = viewer_state(community, post.work);
  if (post.kind == Kind::rating) {
    const auto status = status_of(community, post.reader, post.work);
    const std::uint8_t half_stars = record_of<model::RatingView>(post.record).half_stars;
    item.kind = model::RatedItem{half_stars, status ? status->finished_on : std::nullopt};
    detail.work_rating = work_rating(community, post, half_stars);
  } else if (post.kind == Kind::review) {
    const model::Review review = review_of(community, post);
    item.kind = model::ReviewedItem{review.id, review.spoiler, model::review_excerpt(review.body, review.spoiler),
                                    review.half_stars};
    // What is said beneath a spoiler is likely one too.
    if (const auto first = first_comment(community, post.id); first && !review.spoiler)
      if (const auto excerpt = model::review_excerpt(first->body, false))
        detail.top_comment = {first->id, first->author, *excerpt, first->created_at};
  } else if (post.kind == Kind::quote) {
    const model::Quote quote = quote_of(community, post);
    item.kind = model::QuotedItem{quote.id, quote.spoiler, quote.spoiler ? std::nullopt : std::optional(quote.text),
                                  quote.location_label, quote.attribution};
    detail.saved = is_saved(community, quote.id);
  } else {
    const auto [status, note] = record_of<Announcement>(post.record);
    item.kind = model::ShelvedItem{status.shelf, status.progress_percent, status.finished_on, status.edition};
    detail.started_on = status.started_on, detail.note = note, detail.page_count = sample::page_count(work);
    if (status.shelf == model::Shelf::read) detail.year_ordinal = year_ordinal(community, post.reader, status);
  }
  return item;
}

// A key begins with the item's time. A cursor is the last key given out, so what comes meanwhile shifts nothing.
struct Entry {
  // For a post, its number follows, padded to ten digits so that text order is number order:
  // _0000000009 comes before _0000000010, where _9 would come after _10.
  std::string key;
  // An item of a post takes several lookups, so it is built only once the page has been cut.
  std::function<FeedItem()> item;
};

// The functions for posts hold the community by reference and a copy of the post, so the entries
// must not outlive the community. Club items arrive complete and are only handed on.
std::vector<Entry> entries(const Community& community) {
  std::vector<Entry> all;
  for (const Post& post : community.posts({}))
    if (is_in_feed(community, post))
      all.push_back(
          {post.at + '_' + core::padded(post.number, 10), [&community, post] { return item_of(community, post); }});
  for (const FeedItem& item : clubs::feed_items(community))
    all.push_back({item.created_at + '_' + item.id.text(), [item] { return item; }});
  std::ranges::sort(all, std::greater(), &Entry::key);
  return all;
}

model::Page<FeedItem> feed(Asked& asked) {
  asked.my_profile();
  std::vector<Entry> all = entries(asked);
  // The entry with the cursor's own key goes too, since it was the last one of the page before.
  if (const std::string& cursor = asked.request.query["cursor"]; !cursor.empty())
    std::erase_if(all, [&](const Entry& entry) { return entry.key >= cursor; });
  model::Page<FeedItem> page;
  // With a limit of 20, 21 entries give 20 items and a cursor, while exactly 20 give no cursor.
  // The key is read after the cut, so it is that of the last item given out.
  if (const std::size_t most = asked.limit(); all.size() > most) {
    all.resize(most);
    page.next_cursor = all.back().key;
  }
  for (const Entry& entry : all) page.items.push_back(entry.item());
  return page;
}

// Serves both the like and its withdrawal. A review or a quote is answered here as if there were
// no such post.
void like_activity(Asked& asked, bool is_liked) {
  const auto post = asked.post({.id = asked.request.id()});
  if (!post || (post->kind != Kind::rating && post->kind != Kind::announcement))
    throw not_found("there is no such activity");
  like_post(asked, *post, is_liked);
}

void save_quote(Asked& asked) {
  const auto post = asked.post({.kind = Kind::quote, .id = asked.request.id()});
  if (!post) throw not_found("there is no such quote");
  // Asking again is no error and makes no second highlight.
  if (is_saved(asked, post->id)) return;
  const model::Quote quote = quote_of(asked, *post);
  json::Value::Object fields{{"source", "manual"},
                             {"source_key", source_key(quote.id)},
                             {"kind", "highlight"},
                             {"text", quote.text},
                             {"source_title", quote.work.title},
                             {"source_authors", json::Value::List(quote.authors.begin(), quote.authors.end())},
                             {"highlighted_at", asked.now()}};
  // Location and book are added only where known: the one needs a label on the quote, the other a
  // book for this work in the viewer's library.
  if (quote.location_label)
    fields["location"] = json::to_value(model::Location{.scheme = "label", .start = *quote.location_label});
  if (const auto books = library_books(asked); books.contains(post->work))
    fields["book_id"] = books.at(post->work).text();
  SyncLog(asked.database, asked.viewer)
      .say(Id::at(asked.now_ms), model::OpKind::create, {}, std::move(fields), asked.now_ms, "highlight");
}

}  // namespace

// Compares each person's feed before and after, and tells only of a difference. A new post has no
// before and a deleted one no after; with neither, value() throws. A post made private is removed
// for those who had it, and an edit that leaves it visible sends nothing.
void tell_change(const Community& community, const std::optional<Post>& before, const std::optional<Post>& after) {
  constexpr const char* kinds[] = {"rated", "reviewed", "", "shelved", "quoted"};
  const Post& post = after ? *after : before.value();
  if (post.kind == Kind::status) return;
  const model::TimelineNew news{post.id, community.summary(post.reader).handle, post.at,
                                core::row_of(kinds, post.kind)};
  for (const Community& theirs : author_and_followers(community, post.reader)) {
    const bool was_there = before && is_in_feed(theirs, *before), is_there = after && is_in_feed(theirs, *after);
    if (is_there && !was_there) Live::store(theirs.database, theirs.viewer, "timeline.new", json::encode(news));
    if (was_there && !is_there)
      Live::store(theirs.database, theirs.viewer, "timeline.removed", json::encode(model::TimelineRemoved{post.id}));
  }
}

void tell_counts(const Community& community, const Post& post) {
  // Shelving sets this while it brings in a history, and then nobody is told of counts.
  if (community.is_quiet) return;
  for (const Community& theirs : author_and_followers(community, post.reader)) {
    if (!is_in_feed(theirs, post)) continue;
    const model::Engagement counts = engagement(theirs, post);
    Live::store(theirs.database, theirs.viewer, "timeline.updated",
                json::encode(model::TimelineUpdated{post.id, counts.likes, counts.comments}));
  }
}

void add_feed(Routes& routes) {
  add(routes, "GET /feed/all", feed);
  add(routes, "PUT /activities/{id}/like", [](Asked& asked) { like_activity(asked, true); });
  add(routes, "DELETE /activities/{id}/like", [](Asked& asked) { like_activity(asked, false); });
  add(routes, "POST /quotes/{id}/save", save_quote);
}

}  // namespace local::social
