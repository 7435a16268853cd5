// What those whom a reader follows have done.
#include "core/model/timeline/feed.h"

#include "core/model/social/content.h"
#include "local/social/asked.h"
#include "local/social/social.h"

namespace local::social {
namespace {

model::FeedItem item_of(const Community& community, const Post& post) {
  model::FeedItem item{post.id, community.summary(post.reader),
                       model::WorkRef{post.work, community.work(post.work).title}, post.at};
  if (post.kind == Kind::rating) {
    const auto status = status_of(community, post.reader, post.work);
    item.kind = model::RatedItem{record_of<model::RatingView>(post.record).half_stars,
                                 status ? status->finished_on : std::nullopt};
  } else if (post.kind == Kind::review) {
    const model::Review review = review_of(community, post);
    item.kind = model::ReviewedItem{review.id, review.spoiler, model::review_excerpt(review.body, review.spoiler),
                                    review.half_stars};
  } else if (post.kind == Kind::quote) {
    const model::Quote quote = quote_of(community, post);
    item.kind = model::QuotedItem{quote.id, quote.spoiler, quote.spoiler ? std::nullopt : std::optional(quote.text),
                                  quote.location_label, quote.attribution};
  } else {
    const auto [status, note] = record_of<Announcement>(post.record);
    item.kind = model::ShelvedItem{status.shelf, status.progress_percent, status.finished_on, status.edition};
    item.detail = {.started_on = status.started_on, .note = note};
  }
  return item;
}

model::Page<model::FeedItem> feed(Asked& asked) {
  asked.my_profile();
  std::vector<Post> posts = asked.posts({});
  std::erase_if(posts, [&](const Post& post) {
    return post.kind == Kind::status || !asked.is(asked.viewer, Tie::follows, post.reader) ||
           asked.is(asked.viewer, Tie::mutes, post.reader);
  });
  return asked.page(posts, [&](const Post& post) { return item_of(asked, post); });
}

}  // namespace

void add_feed(Routes& routes) { add(routes, "GET /feed/all", feed); }

}  // namespace local::social
