// What the reader does with the cards of the timeline.
#include "app/ui/social/conversations.h"
#include "app/ui/timeline/discover_model.h"
#include "app/ui/timeline/model.h"
#include "core/interface/social.h"
#include "core/interface/timeline.h"
#include "core/model/social/optimistic.h"
#include "core/model/social/share_card.h"

namespace app {

using core::Id;
using model::OptimisticAction;
using model::ReportTargetType;
using model::TimelineEntry;
using model::TimelineRow;

// Adding an id twice or removing an absent one changes nothing. The casts to void are there
// because insert and erase return different types, which the conditional can't join.
static void put(Prop<TimelineModel::Ids>& ids, const Id& id, bool isIn = true) {
  ids.edit([&](TimelineModel::Ids& all) { isIn ? void(all.insert(id)) : void(all.erase(id)); });
}

template <class Kind>
static const Kind* kindOf(const TimelineRow* row) {
  // An unknown row and a row of another kind both give null, so callers need a single test. The
  // pointer leads into the row and must not be kept past it.
  return row ? std::get_if<Kind>(&row->item.kind) : nullptr;
}

// --- Likes and comments

// A review's is the one that its comments and the book's page use.
WishKey<bool> TimelineModel::likeKeyOf(const model::FeedItem& item) {
  if (const auto* review = std::get_if<model::ReviewedItem>(&item.kind)) return likeKey(review->review_id);
  if (const auto* quote = std::get_if<model::QuotedItem>(&item.kind)) return likeKey(quote->quote_id);
  return likeKey(item.id);
}

void TimelineModel::toggleLike(const Id& id) {
  const TimelineRow* const known = row(id);
  if (!known || !model::timeline_actions(known->item).can_like) return;
  // The new state is the opposite of the one shown. It is fixed here and sent as such, so the
  // request says "liked" or "not liked" rather than "switch".
  const bool liked = !counts(id).liked_by_me;
  library.wishes.want(likeKeyOf(known->item), liked,
                      {std::string(phrase(liked ? OptimisticAction::like : OptimisticAction::unlike)),
                       [&client = client_, item = known->item, liked] { return client.setLiked(item, liked); },
                       [this, id](const core::Result<void>&) {
                         // The count of an event may hold a like that was given elsewhere, or whose answer was lost.
                         if (likes_told_.erase(id)) askFirst(likes);
                       }});
}

void TimelineModel::toggleLike(const TimelineEntry& entry) {
  if (entry.like_row_id) toggleLike(*entry.like_row_id);
}

void TimelineModel::openComments(const Id& item) {
  if (!library.clients.community) return;
  // Remembers the last item whose comments were asked for. If the reader taps A and then B while A
  // is loading, A's answer finds B here and opens nothing.
  commenting_ = item;
  withFullReview(item, [this, item](model::Review review) {
    const TimelineRow* const said = row(item);
    if (!said || commenting_ != item) return;
    commenting_ = {};
    // The full review may have been kept for a while, so its counts are replaced by those of the
    // row. The moment at which the row was asked for goes along with them.
    review.like_count = said->counts.likes;
    review.liked_by_me = said->counts.liked_by_me;
    review.comment_count = said->counts.comments;
    library.get<Conversations>().open(review, said->asked);
  });
}

// --- Whole reviews

void TimelineModel::withFullReview(const Id& item, const TakeReview& then) {
  const auto* const excerpt = kindOf<model::ReviewedItem>(row(item));
  if (!excerpt) return;
  // A review that is already here is passed on at once, before this call returns. Callers can't
  // count on the answer coming later.
  if (const auto known = fullReviews.peek().find(item); known != fullReviews.peek().end()) return then(known->second);
  // The caller joins the queue before the test for a running request, so two callers for one
  // review share one request and both get the answer.
  awaiting_[item].push_back(then);
  if (loadingReview.peek().contains(item)) return;
  put(loadingReview, item);
  job_.run(social.client.review(excerpt->review_id), [this, item](const core::Result<model::Review>& review) {
    put(loadingReview, item, false);
    // The queue is taken out of the map before anything is called, so a callback that asks for a
    // review again can't disturb the loop. On failure the waiting callers are dropped with it, and
    // a later call starts afresh.
    const auto awaiting = awaiting_.extract(item);
    if (!review) return social.handle(review.error());
    fullReviews.edit([&](auto& all) { all[item] = *review; });
    for (const TakeReview& then : awaiting.mapped()) then(*review);
  });
}

void TimelineModel::forgetReview(const Id& item) {
  put(expanded, item, false), put(revealed, item, false);
  fullReviews.edit([&](auto& all) { all.erase(item); });
}

void TimelineModel::forgetReviews() {
  // The loop walks a copy because `forgetReview` erases from the map itself. The ids passed on
  // belong to the copy and stay valid.
  for (const auto& [item, review] : std::map(fullReviews.peek())) forgetReview(item);
}

// Anything but a review opens at once. A review is opened, and its spoilers revealed, only when
// the whole text is there; if it can't be loaded, the card stays as it was.
void TimelineModel::expand(const Id& item, bool revealSpoilers) {
  if (!kindOf<model::ReviewedItem>(row(item))) return put(expanded, item);
  withFullReview(item, [this, item, revealSpoilers](const model::Review&) {
    put(expanded, item);
    if (revealSpoilers) put(revealed, item);
  });
}

void TimelineModel::toggleSpoilers(const Id& item) {
  revealed.peek().contains(item) ? put(revealed, item, false) : expand(item, true);
}

void TimelineModel::loadQuoteComment(const Id& quote) {
  if (quoteComments.peek().contains(quote)) return;
  job_.run(social.client.quote(quote), [this, quote](const core::Result<model::Quote>& whole) {
    // An absent comment is stored as an empty string, so the quote counts as loaded and isn't
    // asked for again. A failure stores nothing, and the next call tries once more.
    if (whole) quoteComments.edit([&](auto& all) { all[quote] = whole->comment.value_or(""); });
  });
}

// --- Keeping and passing on

bool TimelineModel::canWantToRead(const Id& work) const { return discover.canWantToRead(work); }
bool TimelineModel::isWanted(const Id& work) const { return discover.isWanted(work); }
void TimelineModel::wantToRead(const Id& work) { discover.wantToRead(work); }

static WishKey<bool> savedKey(const model::QuotedItem& quote) { return {"saved/" + quote.quote_id.text()}; }

bool TimelineModel::isSaved(const TimelineEntry& entry) const {
  const TimelineRow* const said = row(entry.main_id);
  const auto* const quote = kindOf<model::QuotedItem>(said);
  // The wish is laid over the entry's own flag. `said` can't be null where it is read, since a
  // quote is only found in a row that exists.
  return quote ? library.wishes.shown(savedKey(*quote), entry.saved, said->read) : entry.saved;
}

void TimelineModel::saveQuote(const TimelineEntry& entry) {
  const auto* const quote = kindOf<model::QuotedItem>(row(entry.main_id));
  // `isSaved` knows of wishes too, so a second tap before the answer sends nothing. Saving goes
  // one way: nothing here takes it back.
  if (!quote || isSaved(entry)) return;
  library.wishes.want(
      savedKey(*quote), true,
      {"save the quote", [&client = client_, id = quote->quote_id] { return client.saveQuoteToHighlights(id); },
       [&sync = library.sync](const core::Result<void>& saved) {
         if (saved) sync.settle();
       }});
}

std::string TimelineModel::shareURL(const model::FeedItem& item) const {
  return model::public_page(model::timeline_actions(item).share_path);
}

// --- Taking away

void TimelineModel::hide(const TimelineEntry& entry) {
  // An entry can stand for several items, and all are hidden before the one new layout, so that
  // none of them comes back as an entry of its own.
  for (const Id& item : entry.item_ids) state_.hide(item);
  relayout();
}

void TimelineModel::deleteQuote(const Id& item) {
  const auto* const quote = kindOf<model::QuotedItem>(row(item));
  if (quote)
    library.wishes.hold(
        quoteKey(quote->quote_id), false, "Quote deleted",
        {"delete your quote", [&client = social.client, id = quote->quote_id] { return client.deleteQuote(id); }});
}

// What is reported is the review or quote itself. A post of any other kind falls back to the
// profile of its author.
void TimelineModel::report(const TimelineRow& post) {
  const std::string& handle = post.item.actor.handle;
  if (const auto* review = kindOf<model::ReviewedItem>(&post))
    social.report(ReportTargetType::review, review->review_id.text(), "@" + handle + "'s review");
  else if (const auto* quote = kindOf<model::QuotedItem>(&post))
    social.report(ReportTargetType::quote, quote->quote_id.text(), "@" + handle + "'s quote");
  else
    social.report(ReportTargetType::profile, handle, "@" + handle);
}

void TimelineModel::report(const TimelineEntry& entry) {
  // A note goes before the post that it belongs to, so the report concerns the words of the
  // entry's actor.
  if (entry.note_row_id)
    social.report(ReportTargetType::activity, entry.note_row_id->text(), "@" + entry.actor.handle + "'s note");
  else if (const TimelineRow* post = row(entry.main_id))
    report(*post);
}

void TimelineModel::dismiss(const model::FeedSuggestionCard& card) {
  // The id is copied because both closures run after the card's reference may have ended.
  const std::string id = card.id;
  // The card disappears as the request is sent, without waiting for the answer. If that is an
  // error, `ended` takes the id out again and the next layout can show the card.
  const auto send = [this, id] {
    dismissed_.insert(id);
    relayout();
    return client_.dismissFeedSuggestion(id);
  };
  const auto ended = [this, id](const core::Result<void>& done) {
    if (done) return;
    dismissed_.erase(id);
    relayout();
  };
  library.wishes.want(WishKey<bool>{"suggestion/" + id}, true,
                      {std::string(phrase(OptimisticAction::dismiss_suggestion)), send, ended});
}

}  // namespace app
