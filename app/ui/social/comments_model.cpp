/*
 * Holds the thread beneath one review: the pages that were read, the reader's own comments that
 * are under way or failed, and the text in the field. A comment goes from post() through send() to
 * answered(), and on an error to failed(), from where retry() can send it again. Attempts with the
 * same text and parent share one id in keys_ until the comment is known to have arrived.
 * Deletions, the count and the comments switch go through the library's wishes, and the values
 * read are kept with the moment they were asked for.
 */
#include "app/ui/social/comments_model.h"

#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "app/ui/social/work_model.h"
#include "core/base/text.h"
#include "core/interface/community.h"
#include "core/interface/social.h"
#include "core/json/codec.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::Comment;
using model::OptimisticAction;

static std::optional<core::Id> idOf(const std::optional<Comment>& comment) {
  return comment.transform([](const Comment& one) { return one.id; });
}

CommentsModel::CommentsModel(SocialModel& owner, model::Review said, Wishes::Moment asked)
    : social(owner),
      reviewID(said.id),
      client_(*owner.library.clients.community),
      wishes_(owner.library.wishes),
      said_({std::move(said), asked}),
      review_(
          [this] {
            asking_review_ = wishes_.now();
            return social.client.review(reviewID);
          },
          [this](core::Result<model::Review> fresh) { take(std::move(fresh)); }),
      comments(
          [this](const model::Cursor& cursor) {
            // Only the first page, which has no cursor, sets the moment. Later pages belong to the
            // same reading, and refreshed() must compare with the time at which that reading
            // began.
            if (!cursor) asking_ = wishes_.now();
            return client_.comments(reviewID, cursor);
          },
          [](const Comment& comment) { return comment.id.text(); }, [this] { refreshed(); }) {
  draft.react([this] { check = model::check_comment(draft.peek()); });
  check = model::check_comment(draft.peek());
  keeper_.keep(
      social.library, "comments/" + reviewID.text(), [this] { return unposted(); },
      [this](const Unposted& left) { restore(left); });
}

// --- What isn't posted. The text in the field has the review's id, unless it was sent before and may have arrived.

std::string CommentsModel::unpostedText() const {
  const Unposted all = unposted();
  return all.empty() ? "" : std::string(core::cut(all.front().front().body, 200));
}

// Each entry is a comment, followed by its parent if it answers one. The field comes first, then
// what is sending or failed: a reply to X in the field and one failed top-level comment give
// {{typed, X}, {failed}}.
CommentsModel::Unposted CommentsModel::unposted() const {
  Unposted all;
  const auto add = [&](const Comment& comment, const std::optional<Comment>& parent) {
    all.push_back({comment});
    if (parent) all.back().push_back(*parent);
  };
  if (hasInput()) {
    Comment one = typed();
    // typed() carries the review's id. If the same words were sent before, their earlier id
    // replaces it, so restore() brings them back as a failed row with its key and not as a fresh
    // draft.
    if (const auto sent = keys_.find(wordsOf(one)); sent != keys_.end()) one.id = sent->second;
    add(one, replyingTo);
  }
  for (const Own& own : *own_)
    if (own.delivery != Delivery::posted) add(own.comment, own.parent);
  return all;
}

void CommentsModel::restore(const Unposted& left) {
  for (const std::vector<Comment>& one : left) {
    if (one.empty()) continue;
    const Comment& comment = one.front();
    const auto parent = one.size() > 1 ? std::optional(one[1]) : std::nullopt;
    if (comment.id == reviewID) {
      draft = comment.body, replyingTo = parent;
    } else {
      keys_[wordsOf(comment)] = comment.id;  // it may have arrived
      own_.edit([&](std::vector<Own>& own) { own.push_back({{comment, Delivery::failed}, parent}); });
    }
  }
}

// --- What is shown

model::Review CommentsModel::review() const {
  return social.library.get<Conversations>().shown(said_->review, said_->asked);
}

// Lays the reader's own comments over a copy of the pages, then filters the result, so that
// deletions and hidden authors count for both kinds of rows.
std::vector<ThreadRow> CommentsModel::rows() const {
  std::vector<Comment> thread = isGone ? std::vector<Comment>() : *comments.rows;
  std::map<core::Id, Delivery> deliveries;
  for (const Own& own : *own_) {
    // An answered comment has the id from its answer. Once a page brings that id, the page's copy
    // is shown and this one is skipped, or the comment would stand there twice.
    if (std::ranges::count(thread, own.comment.id, &Comment::id)) continue;
    // The slot is looked up in the thread as it has grown so far, so own comments inserted in
    // earlier rounds are taken into account and the index still fits.
    const model::CommentSlot slot = model::pending_comment_slot(thread, own.comment.parent_id);
    thread.insert(thread.begin() + static_cast<std::ptrdiff_t>(slot.index), own.comment)->depth = slot.depth;
    deliveries[own.comment.id] = own.delivery;
  }
  std::vector<ThreadRow> shown;
  for (Comment& comment : thread) {
    if (!wishes_.stands(commentKey(comment.id)) || social.hides(comment.author.handle, 0)) continue;
    const auto own = deliveries.find(comment.id);
    shown.push_back({std::move(comment), own == deliveries.end() ? Delivery::posted : own->second});
  }
  return shown;
}

// With a count of 5, one comment being sent and two deletions open, this gives 5 + 1 - 2 = 4. The
// min keeps the unsigned result at 0 when more deletions are open than the count holds.
std::uint64_t CommentsModel::withOpenChanges(std::uint64_t count) const {
  count += std::ranges::count(*own_, Delivery::sending, &Own::delivery);
  const std::uint64_t going =
      std::ranges::count_if(*removed_, [&](const core::Id& id) { return wishes_.isOpen(commentKey(id)); });
  return count - std::min(count, going);
}

bool CommentsModel::canDelete(const Comment& comment) const {
  return model::can_delete_comment(comment.author.handle, said_->review.author.handle, social.myHandle());
}

// One comment goes out at a time: while a row is sending, the next has to wait. Failed rows don't
// block.
bool CommentsModel::canPost() const {
  return review().comments_enabled && check->issues.empty() &&
         !std::ranges::count(*own_, Delivery::sending, &Own::delivery);
}

bool CommentsModel::hasInput() const { return !core::trim(*draft).empty(); }

bool CommentsModel::holdsText() const {
  return hasInput() || std::ranges::count(*own_, Delivery::failed, &Own::delivery);
}

// --- Reading

void CommentsModel::load() {
  review_.changing()();
  comments.refresh();
}

// The news may be of the comment that is being sent, which would stand there twice. Its answer leads here too.
void CommentsModel::follow() {
  if (!std::ranges::count(own_.peek(), Delivery::sending, &Own::delivery)) load();
}

void CommentsModel::take(core::Result<model::Review> fresh) {
  // An answer clears the mark and a refusal sets it. Other errors leave it as it was, so rows()
  // doesn't drop the pages it already has for them.
  if (fresh || fresh.error().is_refusal()) isGone = !fresh;
  if (!fresh) return;  // the comments will tell
  wishes_.settle(commentCountKey(reviewID), fresh->comment_count);
  wishes_.settle(commentsEnabledKey(reviewID), fresh->comments_enabled);
  // Stamped with the moment of asking, not of arrival. review() and counted() pass it on together
  // with the value.
  said_ = Said{std::move(*fresh), asking_review_};
}

// A comment of the reader's stays until it has been read back, which may be pages later.
void CommentsModel::refreshed() {
  // Matched by text and parent, not by id, since a comment whose answer was lost is known here
  // only by its words.
  for (const Comment& comment : comments.rows.peek())
    if (social.isMe(comment.author.handle)) arrived(wordsOf(comment));
  // The exchange empties sought, so later refreshes don't scroll to the same row again.
  if (sought) reveal = std::exchange(sought, {}).text();
  own_.edit([&](std::vector<Own>& all) {
    std::erase_if(all, [&](const Own& own) {
      // Posted at moment 7, a comment outlasts a reading asked for at 5, which may not have it
      // yet. One asked for at 9 lets it go, but only when no pages are left in which it could
      // still turn up.
      return own.delivery == Delivery::posted && own.postedAt <= asking_ && !comments.hasMore.peek();
    });
  });
}

// It was sent, only the answer was lost.
void CommentsModel::arrived(const Words& words) {
  const auto sent = keys_.find(words);
  // While it is sending, its own answer will clear the row and the key.
  if (sent == keys_.end() || isSending(sent->second)) return;
  // The row goes before the key, because the id passed here lives in the map entry that is erased
  // next.
  discard(sent->second);
  keys_.erase(sent);
  // The field is emptied only if it still holds those words. Anything typed since stays.
  if (words == wordsOf(typed())) discardDraft();
}

void CommentsModel::counted(int change) {
  const std::uint64_t count = wishes_.shown(commentCountKey(reviewID), said_->review.comment_count, said_->asked);
  // The count is unsigned: without the check, 0 and a change of -1 would wrap round to a huge
  // number.
  wishes_.settle(commentCountKey(reviewID), count == 0 && change < 0 ? 0 : count + change);
}

// --- Posting

CommentsModel::Words CommentsModel::wordsOf(const Comment& comment) {
  // The parent belongs to the key, so the same text beneath two different comments counts as two
  // comments. Texts that are equal once normalized count as one.
  return {model::normalize_post(comment.body), comment.parent_id};
}

Comment CommentsModel::typed() const {
  return {.id = reviewID,
          .review_id = reviewID,
          .parent_id = idOf(replyingTo),
          .author = social.myProfileSummary().value_or(model::ProfileSummary()),
          .body = draft};
}

bool CommentsModel::isSending(const core::Id& id) const {
  return std::ranges::any_of(*own_,
                             [&](const Own& one) { return one.comment.id == id && one.delivery == Delivery::sending; });
}

void CommentsModel::post() {
  // Holds the model weakly, so running it after the model has gone does nothing.
  const Action again = [weak = weak_from_this()] {
    if (const auto self = weak.lock()) self->post();
  };
  if (!canPost() || !social.requireProfile(again)) return;
  Own own{{typed()}, replyingTo};
  // try_emplace leaves an existing entry alone: the same words sent again get the id of their
  // first attempt, and new words get a random one. The service receives it as the idempotency key.
  own.comment.id = keys_.try_emplace(wordsOf(own.comment), core::Id::random()).first->second;
  discardDraft();
  send(std::move(own));
}

void CommentsModel::send(Own own) {
  const Comment& comment = own.comment;
  own.delivery = Delivery::sending;
  // A failed row with this id must go before the sending one is added, or rows() would have both.
  discard(comment.id);
  own_.edit([&](std::vector<Own>& all) { all.push_back(own); });
  reveal = comment.id.text();
  social.library.get<Posts>().run(weak_from_this(),
                                  client_.postComment(reviewID, comment.body, comment.parent_id, comment.id.text()),
                                  [own](CommentsModel* self, const core::Result<Comment>& answer) {
                                    // The answer can come after the model has gone, and self is
                                    // null then.
                                    if (self) self->answered(own, answer);
                                  });
}

void CommentsModel::answered(Own own, const core::Result<Comment>& answer) {
  discard(own.comment.id);
  if (!answer) return failed(std::move(own), answer.error());
  // The words are done with: typing the same text again makes a new comment with a new id. After a
  // failure the key stays, for retry() to use.
  keys_.erase(wordsOf(own.comment));
  counted(+1);
  social.sayPosted();
  // Takes the place of the row discarded above, now with the id from the answer. It is stamped
  // before load() asks for the pages, so that reading is able to release it in refreshed().
  own_.edit([&](std::vector<Own>& all) { all.push_back({{*answer}, {}, wishes_.now()}); });
  load();
}

void CommentsModel::failed(Own own, const core::CoreError& error) {
  own.delivery = Delivery::failed;
  // The text returns to the field only if nothing has been typed there and no other comment is
  // being answered. Otherwise it becomes a failed row, so the newer input isn't overwritten. This
  // comes before the early return below, which would lose the text.
  if (draft->empty() && (!*replyingTo || replyingTo->id == own.comment.parent_id))
    draft = own.comment.body, replyingTo = own.parent;
  else
    own_.edit([&](std::vector<Own>& all) { all.push_back(own); });

  if (error.is_cancelled() || error.is_profile_required()) return social.handle(error);
  model::OptimisticFailure failure = model::optimistic_failure(OptimisticAction::post_comment, error);
  if (error.category == core::ErrorCategory::forbidden) {
    failure.message = "Couldn't post your comment. " + readable(error);
    // Reads the review again, since canPost() goes by its comments_enabled.
    review_.run();
  }
  social.library.toasts.failure(failure, [weak = weak_from_this(), own] {
    if (const auto self = weak.lock()) self->retry(own);
  });
}

// Sends that text, wherever it is by now and whatever has been typed since.
void CommentsModel::retry(const Own& own) {
  // A retry offered earlier may be pressed late. If the key is gone the comment has arrived, and
  // if it is sending another retry was quicker. Both end here, so the text isn't posted twice.
  const auto key = keys_.find(wordsOf(own.comment));
  if (key == keys_.end() || key->second != own.comment.id || isSending(own.comment.id)) return;
  // The same words may be back in the field, and would stay there beside the row that send() adds.
  if (key->first == wordsOf(typed())) discardDraft();
  send(own);
}

void CommentsModel::tryAgain(const core::Id& id) {
  const auto own = std::ranges::find(*own_, id, [](const Own& one) { return one.comment.id; });
  if (own != own_->end()) retry(Own(*own));
}

void CommentsModel::discard(const core::Id& id) {
  own_.edit([&](std::vector<Own>& all) { std::erase_if(all, [&](const Own& one) { return one.comment.id == id; }); });
}

void CommentsModel::discardDraft() {
  draft = "";
  replyingTo = std::nullopt;
}

// Rows that are sending or posted stay, since only failed ones hold text that would still have to
// be sent.
void CommentsModel::discardAll() {
  discardDraft();
  own_.edit([](std::vector<Own>& all) {
    std::erase_if(all, [](const Own& one) { return one.delivery == Delivery::failed; });
  });
}

// --- Other changes. Their requests capture this: it lives as long as the account.

void CommentsModel::remove(const Comment& comment) {
  if (!canDelete(comment)) return;
  // Remembered for withOpenChanges(), which asks the wishes which of these deletions are still
  // open. The ids can therefore stay in the set afterwards.
  removed_.edit([&](std::set<core::Id>& all) { all.insert(comment.id); });
  wishes_.hold(commentKey(comment.id), false, "Comment deleted",
               {"delete the comment", [this, id = comment.id] { return client_.deleteComment(id); },
                [this](const core::Result<void>& done) {
                  // The count drops only when the deletion went through, but the thread is read
                  // again either way.
                  if (done) counted(-1);
                  load();
                }});
}

void CommentsModel::setCommentsEnabled(bool enabled) {
  if (!isMyReview()) return;
  const auto ended = [this](const core::Result<model::Review>& saved) {
    if (!saved) return;
    review_.changing()();
    social.library.get<Reviews>().reloadPage(saved->work.id);  // an edit there must name the new version
  };
  wishes_.want(commentsEnabledKey(reviewID), enabled,
               WishRequest(
                   std::string(model::phrase(OptimisticAction::comments_setting)),
                   [this, enabled] { return client_.setCommentsEnabled(reviewID, enabled); }, ended)
                   .withoutRetry());
}

}  // namespace app
