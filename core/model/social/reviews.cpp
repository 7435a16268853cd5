/*
 * Lists the fields that make up the JSON form of reviews, quotes, comments, ratings, shelves and
 * book lists, and of the requests that create or change them. Nothing is computed here: the header
 * holds the structs and declares them to the codec, and these entries name their members. A member
 * added to a struct has to be added to its entry too, or the codec does not know of it.
 */
#include "core/model/social/reviews.h"

#include "core/json/codec.h"

namespace model {

// Some fields carry a mark after their name, which belongs to the field in that one type. Review
// marks its two counts and liked_by_me with dflt, while Quote lists the same three without a mark,
// so an entry can't simply be copied from one type to another. The items of each page are marked
// tolerant. CreateComment is the one type listed through JSON_DOCUMENT.
JSON_RECORD(Review, F(id), F(work), F(author), F(edition_id), F(body), F(spoiler), F(spoiler_spans), F(half_stars),
            F(audience), F(comments_enabled), F(moderation_state), F(version), F(created_at), F(edited_at),
            F(like_count, dflt), F(comment_count, dflt), F(liked_by_me, dflt))
JSON_RECORD(Quote, F(id), F(work), F(authors), F(author), F(edition_id), F(text), F(comment), F(comment_spoiler_spans),
            F(location_label), F(attribution), F(spoiler), F(audience), F(comments_enabled), F(moderation_state),
            F(created_at), F(like_count), F(comment_count), F(liked_by_me))
JSON_RECORD(Comment, F(id), F(review_id), F(parent_id), F(depth), F(author), F(body), F(moderation_state),
            F(created_at))
JSON_RECORD(RatingView, F(id), F(work), F(edition_id), F(half_stars), F(audience), F(moderation_state), F(created_at),
            F(updated_at))
JSON_RECORD(RatingSummary, F(work_id), F(count), F(mean_half_stars), F(histogram), F(computed_at), F(withheld, omit))
JSON_RECORD(ReadingStatus, F(work), F(shelf), F(progress_percent), F(finished_on), F(started_on), F(audience),
            F(updated_at), F(edition))
JSON_RECORD(CustomShelf, F(id), F(owner), F(name), F(description), F(audience), F(moderation_state), F(work_count),
            F(covers, dflt), F(updated_at))
JSON_RECORD(CustomShelfWork, F(work), F(authors, dflt), F(cover), F(added_at))
JSON_RECORD(BookList, F(id), F(owner), F(title), F(description), F(audience), F(moderation_state), F(item_count),
            F(created_at), F(updated_at))
JSON_RECORD(ListItem, F(work), F(position), F(note), F(added_at))
JSON_RECORD(Page<Review>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<Quote>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<RatingView>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ReadingStatus>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<Comment>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<CustomShelf>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<CustomShelfWork>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<BookList>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<ListItem>, F(items, tolerant), F(next_cursor))
JSON_RECORD(CreateReview, F(body), F(spoiler), F(audience), F(edition_id), F(half_stars), F(comments_enabled))
JSON_RECORD(UpdateReview, F(body), F(spoiler), F(audience), F(comments_enabled))
JSON_RECORD(PutRating, F(half_stars), F(audience), F(edition_id))
JSON_RECORD(PutReadingStatus, F(shelf), F(progress_percent), F(finished_on), F(audience), F(announce), F(edition_id),
            F(started_on), F(note))
JSON_DOCUMENT(CreateComment, F(body), F(parent_id))
JSON_RECORD(CreateQuote, F(text), F(comment), F(location_label), F(spoiler), F(audience), F(edition_id),
            F(comments_enabled))
JSON_RECORD(CreateList, F(title), F(description), F(audience))
JSON_RECORD(UpdateList, F(title), F(description), F(audience))
JSON_RECORD(PutListItem, F(position), F(note))

}  // namespace model
