/*
 * Puts together data for the work and profile pages: a review with its excerpt, and one list of
 * books that were read or rated. It also gives these types their JSON form.
 */
#include "core/model/social/pages.h"

#include <algorithm>
#include <tuple>

#include "core/json/codec.h"
#include "core/model/social/content.h"

namespace model {

// The ProfileSection strings differ from the enumerators' names, so their order is what links
// them.
JSON_DOCUMENT(WorkPage, F(summary), F(my_rating), F(reviews), F(next_cursor))
JSON_ENUM(ProfileSection, "CurrentlyReading", "Reviews", "ReadRecently", "Quotes", "Lists")
JSON_DOCUMENT(ReviewPreview, F(review), F(excerpt))
JSON_DOCUMENT(ReadEntry, F(work_id), F(title), F(half_stars), F(finished_on), F(at))
JSON_DOCUMENT(ProfilePageData, F(profile), F(locked), F(currently_reading), F(reviews), F(more_reviews),
              F(read_recently), F(quotes), F(lists), F(more_lists), F(failed))
JSON_RECORD(QuotePolicy, F(max_chars), F(comment_max_chars), F(location_label_max_chars))

ReviewPreview preview_review(Review review) {
  // The excerpt has to be made before review is moved from.
  auto excerpt = review_excerpt(review.body, review.spoiler);
  return {std::move(review), std::move(excerpt)};
}

std::vector<ReadEntry> merge_read_and_rated(const std::vector<ReadingStatus>& reads,
                                            const std::vector<RatingView>& ratings, std::size_t limit) {
  std::vector<ReadEntry> entries;
  for (const ReadingStatus& read : reads) {
    const std::string finished_at = read.finished_on ? *read.finished_on + "T00:00:00Z" : "";
    // Times are compared as text, which needs one format throughout. A book updated on the 1st but
    // finished on the 5th stands at midnight of the 5th.
    entries.push_back({read.work.id, read.work.title, {}, read.finished_on, std::max(read.updated_at, finished_at)});
  }
  for (const RatingView& rating : ratings) {
    if (rating.moderation_state != ModerationState::visible) continue;
    auto entry = std::ranges::find(entries, rating.work.id, &ReadEntry::work_id);
    // insert may move the entries, so its result replaces the old iterator. The new entry's empty
    // time sorts below any other.
    if (entry == entries.end()) entry = entries.insert(entry, {rating.work.id, rating.work.title});
    entry->half_stars = rating.half_stars;
    entry->at = std::max(entry->at, rating.updated_at);
  }
  std::ranges::stable_sort(entries, [](const ReadEntry& a, const ReadEntry& b) {
    // The swapped at puts the newest first, while equal times go by title from A on.
    return std::tie(b.at, a.title) < std::tie(a.at, b.title);
  });
  entries.resize(std::min(entries.size(), limit));
  return entries;
}

}  // namespace model
