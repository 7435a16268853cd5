/*
 * Lays what the reader has just done over what the service said about likes and comments, and
 * keeps the comment threads that were opened. A view hands shown() the review as stored, with the
 * moment it was asked for, and gets back a copy with the wishes applied. Likes go the other way:
 * each becomes a wish that also sends the request. Live events reach only the thread in the open
 * sheet.
 */
#include "app/ui/social/conversations.h"

#include "app/ui/library/leave_question.h"
#include "app/ui/social/comments_model.h"
#include "core/interface/community.h"
#include "core/interface/social.h"
#include "core/model/social/optimistic.h"

namespace app {

Conversations::Conversations(LibraryModel& library)
    : social_(library.get<SocialModel>()),
      listening_(library.onEvent([this](const model::LiveEvent& event) { hear(event); })) {
  // A thread stays in the map when its sheet closes, so unposted text is still found there. The
  // lambdas hold the thread itself, and the last one brings its sheet back.
  library.get<LeaveQuestion>().addText([this]() -> std::optional<Unsaved> {
    const auto held = std::ranges::find_if(threads_, [](const auto& one) { return one.second->holdsText(); });
    if (held == threads_.end()) return {};
    const auto& thread = held->second;  // it may have been written pages ago
    return Unsaved{"Your comment isn't posted yet.\n\n“" + thread->unpostedText() + "”",
                   [thread] { thread->discardAll(); },
                   {},
                   [=, this] { sheet = thread; }};
  });
}

void Conversations::hear(const model::LiveEvent& event) {
  const auto& open = sheet.peek();
  const auto* const post = std::get_if<model::TimelineUpdated>(&event);
  if (open &&
      (post ? post->item_id == open->reviewID
            : std::holds_alternative<model::NotificationNew>(event) || std::holds_alternative<model::LiveReset>(event)))
    open->follow();
}

model::Review Conversations::shown(model::Review said, Wishes::Moment asked) const {
  const model::LikeState like = likes(said.id, {said.liked_by_me, said.like_count}, asked);
  said.liked_by_me = like.liked;
  said.like_count = like.count;
  said.comment_count = commentCount(said.id, said.comment_count, asked);
  said.comments_enabled = social_.library.wishes.shown(commentsEnabledKey(said.id), said.comments_enabled, asked);
  return said;
}

model::LikeState Conversations::likes(const core::Id& id, model::LikeState said, Wishes::Moment asked) const {
  // A wish knows only yes or no, so a differing one toggles the whole state, not the flag alone.
  return social_.library.wishes.shown(likeKey(id), said.liked, asked) == said.liked ? said : model::like_toggled(said);
}

std::uint64_t Conversations::commentCount(const core::Id& review, std::uint64_t said, Wishes::Moment asked) const {
  // Read only to tie the calling body to it: threads_ is a plain map and tells nobody when open()
  // adds to it.
  opened_.get();
  const std::uint64_t count = social_.library.wishes.shown(commentCountKey(review), said, asked);
  const auto thread = threads_.find(review);
  return thread == threads_.end() ? count : thread->second->withOpenChanges(count);
}

template <class Send>
static void like(SocialModel& social, const core::Id& id, bool liked, Send send) {
  using enum model::OptimisticAction;
  // The callback repeats the call once there is a profile. It says app::like because the
  // enumerator `like` hides the function here.
  if (!social.requireProfile([&social, id, liked, send] { app::like(social, id, liked, send); })) return;
  social.library.wishes.want(likeKey(id), liked,
                             WishRequest(std::string(model::phrase(liked ? like : unlike)), send).withoutRetry());
}

void Conversations::setLiked(const core::Id& review, bool liked) {
  like(social_, review, liked, [=, this] { return social_.library.clients.community->setLiked(review, liked); });
}

void Conversations::setQuoteLiked(const core::Id& quote, bool liked) {
  like(social_, quote, liked, [=, this] { return social_.client.setQuoteLiked(quote, liked); });
}

void Conversations::open(const model::Review& said, Wishes::Moment asked, const core::Id& comment) {
  std::shared_ptr<CommentsModel>& thread = threads_[said.id];
  if (!thread) thread = std::make_shared<CommentsModel>(social_, said, asked);
  // Raised after the thread is in the map, so that whoever reads the count anew finds it there.
  opened_ = opened_.peek() + 1;
  thread->sought = comment;
  thread->load();
  sheet = thread;
}

}  // namespace app
