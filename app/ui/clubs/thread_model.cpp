/*
 * Runs one club thread's page: it reads the posts, follows live events, merges in the reader's own
 * unsent posts and carries out likes, deletions and moderation. `list` reads the thread from the
 * start, page after page, while `end_` rereads just the last page when a new post is announced.
 * Own posts pass from the composer or queue to `outbox.sent` and leave there once a whole read has
 * ended. watch() must be called to begin and rest() to stop. Wishes are laid over what the service
 * said, so likes and deletions show before it answers.
 */
#include "app/ui/clubs/thread_model.h"

#include <algorithm>

#include "app/ui/social/conversations.h"
#include "core/base/time.h"
#include "core/interface/clubs.h"
#include "core/interface/highlights.h"
#include "core/model/clubs/texts.h"
#include "core/model/social/optimistic.h"

namespace app {

using core::Id;
using core::Result;

ClubThreadModel::ClubThreadModel(LibraryModel& library, Id club, Id thread, std::string title)
    : outbox(library.get<ClubOutbox>()),
      social(outbox.clubs.social),
      composer(outbox.composer(club, thread)),
      first_title_(std::move(title)),
      end_(
          [this] {
            expect();
            // The event count is noted as the request starts. Events heard while it is under way
            // add to `news_` but not to `told_`, so this page isn't expected to show them.
            asking_ = social.library.wishes.now(), told_ = news_;
            return outbox.clubs.client.clubThread(composer.clubID, composer.threadID, last_cursor_);
          },
          [this](Result<model::ClubThreadData> page) { takeEnd(std::move(page)); }),
      list([this](Job& job, const model::Cursor& cursor, List::Take take) { ask(job, cursor, std::move(take)); },
           [](const auto& post) { return post->key(); }) {}

std::string ClubThreadModel::title() const {
  return isGated() ? "Hidden thread" : *thread ? thread->title : first_title_;
}

// --- Reading

void ClubThreadModel::watch() {
  // Both subscriptions stand before flush() and load(), so that an answer to a flushed post is not
  // missed.
  events_ = social.library.onEvent([this](const model::LiveEvent& event) { hear(event); });
  answers_ = outbox.onAnswer([this](const Id& answered) {
    if (answered == composer.threadID) follow(0);
  });
  outbox.flush();
  load();
}

// Dropping the subscriptions ends the updates; the draft is stored so that it is kept for the next
// visit.
void ClubThreadModel::rest() {
  events_ = {}, answers_ = {};
  composer.store();
}

void ClubThreadModel::load() {
  end_.cancel();
  news_ = 0;
  staysAtEnd = true;
  composer.open();
  // Begun anew at each of many changes, a long one would never be read to its end.
  reads_again_ = list.isLoadingMore.peek() && !list.isRefreshing.peek();
  // A read that is already past its first page is left to finish; goOn() then sees `reads_again_`
  // and starts the next.
  if (!reads_again_) list.refresh();
}

void ClubThreadModel::loadMore() {
  staysAtEnd = false;  // the reader goes on where the last page ended
  list.more();
}

// Notes which own posts were sent before the read began. When the read is complete they are
// dropped from `outbox.sent`, as the rows now speak for them. A post sent during the read is not
// in this list and stays.
void ClubThreadModel::expect() {
  expected_ = outbox.sent.peek();
  std::erase_if(expected_, [this](const auto& post) { return post->thread_id != composer.threadID; });
}

void ClubThreadModel::ask(Job& job, const model::Cursor& cursor, List::Take take) {
  if (!cursor) expect();
  job.run(outbox.clubs.client.clubThread(composer.clubID, composer.threadID, cursor),
          [this, take, cursor, asked = social.library.wishes.now()](Result<model::ClubThreadData> page) {
            if (!page) {
              ClubsModel& clubs = outbox.clubs;
              const core::CoreError error = page.error();
              // A first load that fails is shown by the list itself. After that there is something
              // on screen, so the error has to be told separately.
              const bool isNews = list.isLoaded.peek();
              if (isNews && !error.is_refusal()) clubs.failed("load the thread", error);
              take(std::unexpected(error));
              isOpen = list.isLoaded.peek();
              if (isNews && error.is_refusal()) lost(error);  // may end this
              return;
            }
            // Remembers where the latest page began, so that `end_` can ask for the same page
            // again.
            last_cursor_ = cursor;
            take(model::Page<ShownPosts::value_type>{read(*page, asked), page->next_cursor});
            // In a long thread the ending is fetched alongside the first page, so the newest posts
            // can be shown while the pages between are still loading.
            if (!isOpen.peek() && !cursor && list.hasMore.peek() && !isGated()) seekEnd(page->end_cursor);
            goOn();
          });
}

// It may have moved on since.
void ClubThreadModel::seekEnd(const model::Cursor& cursor, const ShownPosts& before) {
  // Follows the cursors from the supposed end, gathering posts on the way, and gives up as soon as
  // the full read has opened the thread.
  if (!cursor || isOpen.peek()) return;
  job_.run(
      outbox.clubs.client.clubThread(composer.clubID, composer.threadID, cursor),
      [this, cursor, posts = before, asked = social.library.wishes.now()](Result<model::ClubThreadData> page) mutable {
        if (!page || isOpen.peek()) return;
        std::ranges::move(read(*page, asked), std::back_inserter(posts));
        // A next cursor equal to the one just asked for ends the chain, which would otherwise
        // repeat the same page without end.
        if (page->next_cursor && page->next_cursor != cursor) return seekEnd(page->next_cursor, posts);
        if (posts.empty()) return;  // deleted since: the whole will tell
        ending = std::move(posts);
        isOpen = true;
      });
}

// The club may be gone, or only this thread, with its part of the schedule.
void ClubThreadModel::lost(const core::CoreError& refusal) {
  ClubsModel& clubs = outbox.clubs;
  if (refusal.category != core::ErrorCategory::not_found) return clubs.lost(Id(composer.clubID), refusal);
  job_.run(clubs.client.clubThreads(composer.clubID),
           [&clubs, refusal, &composer = composer](const Result<std::vector<model::ClubThreadRow>>& threads) {
             // Only a list that was read and lacks this thread shows that the thread alone is
             // gone. If the list fails, or still has the thread, an empty id is passed instead.
             const bool hasClub = threads && !std::ranges::count(*threads, composer.threadID, &model::ClubThread::id);
             clubs.lost(composer.clubID, refusal, hasClub ? composer.threadID : Id());
           });
}

ShownPosts ClubThreadModel::read(model::ClubThreadData& page, Wishes::Moment asked) {
  thread = page.thread, bookID = page.local_book_id;
  canPost = page.can_post, canModerate = page.can_moderate;
  // While an own post is on its way, one that appears here may be that very post. Marking it as
  // known would keep hasArrived() from matching it, and it would show twice.
  const bool isQuiet = !composer.sending.peek() && !outbox.hasWaiting(composer.threadID);
  const model::Handle me = social.myHandle();
  ShownPosts posts;
  for (model::ClubPostView& post : page.posts) {
    if (isQuiet && post.can_delete(me)) known_.insert(post.id);
    posts.push_back(std::make_shared<const ShownPost>(std::move(post), asked));
  }
  return posts;
}

void ClubThreadModel::goOn() {
  if (list.isRefreshing.peek()) return;
  // Reads on until there are no more pages. A gated thread stops at the page it has.
  if (list.hasMore.peek() && !isGated()) return list.more();
  // The rows now reach the end by themselves, so the separately fetched ending is no longer
  // needed.
  ending = ShownPosts();
  isOpen = true;
  if (reads_again_) return load();
  if (list.hasMore.peek()) return;
  // `expected_` is emptied first, so each own post is settled once. Its id is kept in `known_`, so
  // a later post with the same words isn't taken for it.
  for (const auto& post : std::exchange(expected_, {})) {
    known_.insert(post->id);
    outbox.sent.edit([&](ShownPosts& all) { std::erase(all, post); });
  }
}

// Reads the last page again: mostly that is enough, however long the thread is.
void ClubThreadModel::follow(int events) {
  // Rereading the last page makes sense only when everything before it is loaded; otherwise the
  // whole is read.
  if (!list.isLoaded.peek() || list.hasMore.peek() || list.isRefreshing.peek()) return load();
  news_ += events;
  staysAtEnd = true;
  end_.run();
}

// An event tells of one change. When more were heard than the last page shows, an earlier one has changed.
void ClubThreadModel::takeEnd(Result<model::ClubThreadData> page) {
  // A further cursor means that the thread has outgrown its last page, and a failed read leaves
  // its state unknown. Both lead to a full load.
  if (!page || !page->next_cursor.value_or("").empty()) return load();
  const ShownPosts posts = read(*page, asking_);
  int added = 0, changed = 0;
  list.rows.edit([&](ShownPosts& all) {
    for (const auto& post : posts) {
      // Searched from the back, because the posts of the last page are the latest rows.
      const auto known = std::find_if(all.rbegin(), all.rend(), [&](const auto& one) { return one->id == post->id; });
      if (known == all.rend()) {
        all.push_back(post), ++added;
      } else {
        const model::ClubPost &before = **known, &now = *post;
        changed += before != now;
        *known = post;
      }
    }
  });
  // Added posts account for events first, then changed ones for those left over. With two events
  // told, one added and three changed give 1 + 1 = 2, and all is explained. One added and none
  // changed give 1, so the whole is loaded.
  const int seen = added + std::clamp(told_ - added, 0, changed);
  // After follow(0) for an own post, told is 0 and added is 1, which leaves `news_` at -1. The
  // event that comes later brings it back to 0 without a reload.
  news_ -= seen;  // below zero when the event of a post is still on its way
  told_ > seen ? load() : goOn();
}

void ClubThreadModel::hear(const model::LiveEvent& event) {
  if (const auto* news = std::get_if<model::ClubUpdated>(&event)) {
    if (news->club_id != composer.clubID) return;
    // News of another thread is ignored. News without a thread concerns the club and counts here,
    // except for progress.
    if (news->thread_id ? news->thread_id != composer.threadID : news->what == model::ClubChange::progress) return;
    // The service is there, and this may be the news of a post whose answer was lost.
    if (composer.sending.peek() || !outbox.queued.peek().empty()) outbox.flush();
    if (news->thread_id && news->what == model::ClubChange::post) return follow(1);
  } else if (!std::holds_alternative<model::LiveReset>(event)) {
    return;
  }
  load();
}

// The service tells of a post before it answers its author, who does not know its id until then.
bool ClubThreadModel::hasArrived(const ShownPost& pending) const {
  // Allows the service's clock to run up to a minute behind the reader's. For a post queued at
  // 10:00:00, one created at 9:59:30 may be the same, while one from the day before is not. A time
  // that can't be parsed counts as recent enough.
  constexpr std::uint64_t clocksApart = 60'000;
  const auto isOlder = [&](const ShownPost& post) {  // the same words, said on another day
    return core::parse_time(post.created_at).value_or(pending.queuedMs) + clocksApart < pending.queuedMs;
  };
  // A refused post never counts as arrived. Ids in `known_` or `outbox.sent` belong to earlier
  // posts, so saying the same words twice still shows both.
  return !pending.refusal && std::ranges::any_of(said(), [&](const auto& post) {
    return !isOlder(*post) && post->body == pending.body && post->author.handle == pending.author.handle &&
           post->parent_id == pending.parent_id && !known_.contains(post->id) &&
           std::ranges::none_of(*outbox.sent, [&](const auto& own) { return own->id == post->id; });
  });
}

ShownPosts ClubThreadModel::posts() const {
  const ShownPosts& rows = said();
  ShownPosts all = rows;
  for (const auto& own : *outbox.sent)
    if (own->thread_id == composer.threadID &&
        std::ranges::none_of(rows, [&](const auto& post) { return post->id == own->id; }))
      all.push_back(own);
  // Done before the pending posts are added, so muting and deletion apply to posts that the
  // service has, while the reader's own unsent ones always remain.
  std::erase_if(all, [this](const auto& post) {
    return social.hides(post->author.handle, post->asked) || !social.library.wishes.stands(clubPostKey(post->id));
  });
  for (const auto& own : *outbox.queued)
    if (own->thread_id == composer.threadID && !hasArrived(*own)) all.push_back(own);
  // The post being sent comes last, after those that wait in the queue.
  if (const auto& own = *composer.sending; own && !hasArrived(*own)) all.push_back(own);
  return all;
}

std::optional<std::string> ClubThreadModel::authorOf(const Id& id) const {
  for (const ShownPosts* posts : {&said(), &*outbox.sent})
    for (const auto& post : *posts)
      if (post->id == id) return post->author.display_name;
  return {};
}

void ClubThreadModel::reveal() {
  outbox.clubs.client.revealClubThread(composer.threadID);
  // The thread must be loaded, since the edit writes through the optional row. load() has to
  // follow, because goOn() read no further while the thread was gated.
  thread.edit([](std::optional<model::ClubThreadRow>& row) { row->revealed = true, row->gated = false; });
  outbox.clubs.changed(composer.clubID);
  load();
}

// --- Writing

void ClubThreadModel::send() {
  if (!canPost) return;
  composer.send();
  // The page jumps to the end only if the composer did take up a post.
  if (composer.sending.peek()) staysAtEnd = true, jump = end;
}

void ClubThreadModel::reply(const Id& post) {
  composer.replyingTo = post;
  // A counter rather than a flag, so that asking for the focus again is a change each time.
  focusRequest = focusRequest.peek() + 1;
}

void ClubThreadModel::chooseQuote() {
  // Has to come before `*bookID` is read below. If the highlights can't be loaded, the choice is
  // shown with an empty list.
  if (!canQuote()) return;
  choosingQuote = true;
  job_.run(social.library.clients.highlights->highlights({.book_id = *bookID}),
           [this](Result<std::vector<model::Highlight>> found) {
             bookHighlights = std::move(found).value_or(std::vector<model::Highlight>());
           });
}

void ClubThreadModel::quote(const Id& highlight) {
  composer.quoteHighlight(highlight);
  focusRequest = focusRequest.peek() + 1;
}

// --- What is done to posts

model::LikeState ClubThreadModel::likes(const ShownPost& post) const {
  // Starts from what the service said and toggles it once if the reader's wish differs, so a wish
  // that the service has already met isn't counted twice.
  const model::LikeState said{post.liked_by_me, post.like_count};
  return social.library.wishes.shown(likeKey(post.id), said.liked, post.asked) == said.liked ? said
                                                                                             : like_toggled(said);
}

void ClubThreadModel::toggleLike(const ShownPost& post) {
  if (post.pending()) return;
  // Toggles what is shown, not what the post says, so a second press takes back the first even
  // before an answer has come.
  const bool liked = !likes(post).liked;
  using enum model::OptimisticAction;
  social.library.wishes.want(
      likeKey(post.id), liked,
      {std::string(phrase(liked ? like : unlike)),
       [&client = outbox.clubs.client, id = post.id, liked] { return client.setClubPostLiked(id, liked); }});
}

void ClubThreadModel::deletePost(const ShownPost& post) {
  if (!post.can_delete(social.myHandle())) return;
  ClubsModel& clubs = outbox.clubs;
  // The wish is held under the key that posts() checks, which hides the post at once and brings it
  // back if the wish is undone. The closures don't refer to this page, which may be closed by the
  // time the request is sent.
  social.library.wishes.hold(clubPostKey(post.id), false, "Post deleted",
                             {"delete the post", [&clubs, id = post.id] { return clubs.client.deleteClubPost(id); },
                              [&clubs, club = composer.clubID](const Result<void>& done) {
                                if (done) clubs.changed(club);
                              }});
}

void ClubThreadModel::setHidden(const ShownPost& post, bool hidden) {
  using enum model::ClubModAction;
  if (post.can_hide(social.myHandle(), canModerate)) moderate(hidden ? hide_post : restore_post, post.id);
}

void ClubThreadModel::setLocked(bool locked) {
  using enum model::ClubModAction;
  if (canModerate) moderate(locked ? lock_thread : unlock_thread, composer.threadID);
}

void ClubThreadModel::moderate(model::ClubModAction action, const Id& target) {
  ClubsModel& clubs = outbox.clubs;
  clubs.write(clubs.client.moderateClub(composer.clubID, action, target.text(), ""),
              [&clubs, club = composer.clubID, action, self = weak_from_this()](const Result<void>& done) {
                if (!done) return clubs.social.handle(done.error());
                clubs.social.inform(std::string(model::club_mod_action_label(action)));
                clubs.changed(club);
                if (const auto page = self.lock()) page->load();
              });
}

void ClubThreadModel::reportThread() {
  social.report(model::ReportTargetType::club_thread, composer.threadID.text(), title());
}

// Clears the reply target if it is a post by this reader, who is about to be muted or blocked. The
// text of the draft stays.
void ClubThreadModel::dropReplyTo(const std::string& handle) {
  for (const auto& post : said())
    if (post->id == composer.replyingTo.peek() && model::is_same_reader(post->author.handle, handle))
      composer.replyingTo = std::nullopt;
}

void ClubThreadModel::mute(const std::string& handle) {
  dropReplyTo(handle);
  social.setMuted(handle, true);
}

void ClubThreadModel::block(const std::string& handle) {
  dropReplyTo(handle);
  social.setBlocked(handle, true);
}

}  // namespace app
