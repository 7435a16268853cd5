/*
 * Maps the timeline's types to JSON, one macro line for each type. In the two open unions the
 * words after the key follow the order of the variant's alternatives, with unknown last, so a new
 * alternative needs its word at the same place. The plain page of feed items marks its items
 * tolerant and FeedPage does not, which sets the cached page apart: there one damaged item must
 * spoil the whole.
 */
#include "core/model/timeline/feed.h"

#include "core/json/codec.h"

namespace model {

// The mark dflt stands only on fields that are not optional and start out zero, false or empty,
// here reshares and liked_by_me. The likes and comments go without it, although they start at zero
// too.
JSON_RECORD(Engagement, F(likes), F(comments), F(reshares, dflt), F(liked_by_me, dflt))
JSON_RECORD(FeedYearOrdinal, F(year), F(n))
JSON_RECORD(FeedWorkRating, F(count), F(mean_half_stars), F(histogram), F(followed_same))
JSON_RECORD(FeedCommentPreview, F(id), F(author), F(excerpt), F(created_at))
JSON_RECORD(FeedViewerState, F(shelf), F(progress_percent), F(half_stars))
JSON_RECORD(FeedItemDetail, F(started_on), F(note), F(page_count), F(year_ordinal), F(work_rating), F(top_comment),
            F(saved), F(mine))

JSON_RECORD(RatedItem, F(half_stars), F(finished_on))
JSON_RECORD(ReviewedItem, F(review_id), F(spoiler), F(excerpt), F(half_stars))
JSON_RECORD(ShelvedItem, F(shelf), F(progress_percent), F(finished_on), F(edition))
JSON_RECORD(QuotedItem, F(quote_id), F(spoiler), F(text), F(location_label), F(attribution))
JSON_RECORD(ClubPickItem, F(club))
JSON_RECORD(ClubMeetingItem, F(club), F(meeting_id), F(starts_at))
JSON_RECORD(ClubPostsItem, F(club), F(post_count), F(thread_count), F(thread_id), F(authors), F(other_authors, dflt))
JSON_RECORD(ClubDeadlineItem, F(club), F(pick_id), F(section), F(sections), F(due_on))
JSON_RECORD(ClubMeetingSoonItem, F(club), F(meeting_id), F(starts_at))
JSON_RECORD(ClubPollItem, F(club), F(poll_id), F(open))
JSON_EMPTY(UnknownItem)
JSON_OPEN_UNION(FeedItemKind, "type", "rated", "reviewed", "shelved", "quoted", "club_pick", "club_meeting",
                "club_posts", "club_deadline", "club_meeting_soon", "club_poll", "unknown")
JSON_RECORD(FeedItem, F(id), F(actor), F(work), F(created_at), F(kind, flat), F(engagement), F(detail, flat))
JSON_RECORD(Page<FeedItem>, F(items, tolerant), F(next_cursor))
JSON_RECORD(FeedPage, F(items), F(next_cursor))

JSON_RECORD(ClubSuggestion, F(id), F(explanation), F(club), F(friends), F(work), F(sections), F(sections_due),
            F(next_meeting_at))
JSON_RECORD(BooksSuggestion, F(id), F(explanation), F(reason), F(works), F(traits, dflt))
JSON_RECORD(CircleSuggestion, F(id), F(explanation), F(work), F(readers), F(reader_count), F(period_days),
            F(mean_half_stars))
JSON_EMPTY(UnknownSuggestion)
JSON_OPEN_UNION(FeedSuggestion, "type", "club", "books", "circle", "unknown")
JSON_RECORD(FeedSuggestions, F(items, tolerant), F(generated_at))

}  // namespace model
