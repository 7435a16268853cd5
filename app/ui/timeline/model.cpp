/*
 * Keeps the list of posts current and lays it out as slots. Requests for the first page gather as
 * reason bits in `wanted_`; firstPage moves them to `asking_`, goesOn may read further pages, and
 * takeFirst or failFirst ends the run. Live events and changes heard from SocialModel either alter
 * `state_` directly or ask for that page again. Changed rows go through relayout, which also
 * updates the pending posts and may start the timer that merges them. `asking_`, `asked_` and
 * `mark_` describe the request under way, so its answer must be judged by them and not by
 * `wanted_`.
 */
#include "app/ui/timeline/model.h"

#include <algorithm>

#include "app/ui/social/conversations.h"
#include "app/ui/social/people_model.h"
#include "app/ui/social/profile_model.h"
#include "app/ui/timeline/discover_model.h"
#include "core/interface/social.h"
#include "core/interface/timeline.h"

namespace app {

using core::Id;
using model::LiveState;
using model::TimelineEntry;
using model::TimelineRow;

static constexpr std::uint32_t suggestedReaders = 10;
static constexpr std::size_t pillFaces = 3, rowsAboveWhoToFollow = 5;

bool hasTimeline(const interface::Clients& clients) { return clients.social && clients.timeline; }

TimelineModel::TimelineModel(LibraryModel& owner)
    : library(owner),
      social(library.get<SocialModel>()),
      people(library.get<PeopleModel>()),
      discover(library.get<DiscoverModel>()),
      client_(*library.clients.timeline),
      profile_(social.profileState.peek()),
      merging_(library.surroundings.after),
      highlighting_(library.surroundings.after),
      events_(library.onEvent([this](const model::LiveEvent& event) { hear(event); })),
      first_([this] { return firstPage(); },
             [this](const core::Result<model::FeedPage>& page) {
               // Runs again for the next page of the head. As `head_pages_` is then above 0,
               // firstPage goes on from the cursor and leaves the reasons alone.
               if (page && goesOn(*page)) return first_.run();
               // The head is emptied before it is used, so the next run starts afresh. If a later
               // page fails, what the earlier ones brought is dropped with it.
               model::TimelinePage whole = std::exchange(head_, {});
               head_pages_ = 0;
               page ? takeFirst(std::move(whole)) : failFirst(page.error());
               // Reasons that came during the request are still in `wanted_`, and one more run
               // serves them together. The refresh sign stays on if a refresh is among them.
               if (wanted_) first_.run();
               isRefreshing = bool(wanted_ & refresh);
             }),
      suggesting_([this] { return client_.feedSuggestions(); },
                  [this](core::Result<std::vector<model::FeedSuggestionCard>> cards) {
                    // A failure keeps the earlier suggestions and is not reported.
                    if (!cards) return;
                    suggestions_ = std::move(*cards);
                    if (!library.clients.clubs) std::erase_if(suggestions_, [](const auto& card) { return card.club; });
                    relayout();
                  }) {
  social.onChange = [this](SocialModel::Change change, const std::string& handle) { hear(change, handle); };
  filter.react([this] { relayout(); });
  // Catching up checks for itself whether the list is at its top, so leaving the top only ends the
  // picking.
  isAtTop.react([this] {
    discover.isPicking = false;
    catchUp();
  });
  if (library.clients.live)
    states_ = library.clients.live->onState([this](LiveState now) {
      connection_ = now;
      if (now != LiveState::live) return;
      was_live_ = true;
      // Asks anew only if the last failure still stands, so a line that merely came back costs no
      // request.
      reload();
    });
  // Blocked handles are removed first, so that the stored page is never laid out with them.
  for (const std::string& handle : social.client.blockedHere()) state_.remove_actor(handle);
  if (const auto stored = social.client.cachedFeed()) {
    state_.replace(model::timeline_rows(*stored));
    phase_ = Phase::loaded;
    tookPage();
  }
}

// The callback holds `this`, so it must not outlive the model.
TimelineModel::~TimelineModel() { social.onChange = nullptr; }

// --- The first page

// Without rows, what is suggested takes their place, so the page waits for it.
TimelineModel::Phase TimelineModel::phase() const {
  const bool waits = phase_ == Phase::loaded && isEmpty && !hasMore && discover.isFirstLoad();
  return waits ? Phase::loading : *phase_;
}

// A phase of `loaded` is kept, so the rows stay on screen while the request runs. The reader's
// profile is asked for again on a refresh, or if the last attempt failed.
void TimelineModel::loadAll(Reason why) {
  if (phase_.peek() != Phase::loaded) phase_ = Phase::loading;
  if (why == refresh) isRefreshing = true;
  if (why == refresh || social.meError.peek()) social.loadMe();
  askFirst(why);
  discover.load();
  people.loadSuggestions(suggestedReaders);
  suggesting_.run();
}

// The service may be back: a sync has ended, or the live line stands again.
void TimelineModel::reload() {
  if (refreshFailed.peek() && !first_.isLoading.peek()) loadAll(stale);
}

void TimelineModel::askFirst(Reason why) {
  // Reasons add up: a pill (2) on top of a follow (4) gives 6, and the answer is treated as both.
  wanted_ |= why;
  first_.run();
}

core::Call<model::FeedPage> TimelineModel::firstPage() {
  if (head_pages_ > 0) return social.client.feed(head_.next_cursor);
  asking_ = std::exchange(wanted_, 0);
  // The flag outlasts this request. It falls only when the rows are replaced, so a failure, or a
  // reader far down the list, leaves the replacement still to be done.
  if (asking_ & (refresh | follow | stale)) is_stale_ = true;
  // Moment and mark are taken before the request goes out, so that what happens while it is under
  // way can be told from what the answer already knows.
  asked_ = library.wishes.now();
  mark_ = state_.mark();
  // This request brings what the timer would have asked for.
  merging_.cancel();
  return social.client.feed(std::nullopt);
}

// New posts may lie behind a first page with nothing to show, so the next one counts as part of it.
bool TimelineModel::goesOn(const model::FeedPage& answer) {
  constexpr int mostPages = 10;
  model::TimelinePage page = model::timeline_rows(answer, asked_);
  // Must be worked out before the rows are moved into the head. An empty page counts as showing
  // nothing too.
  const bool showsNothing = std::ranges::all_of(
      page.items, [this](const TimelineRow& row) { return state_.removed_actors().contains(row.item.actor.handle); });
  std::ranges::move(page.items, std::back_inserter(head_.items));
  head_.next_cursor = std::move(page.next_cursor);
  // The counter rises only if the page shows nothing and has a cursor. After the tenth such page
  // it reads 10, the test fails, and the head is taken as it is.
  return showsNothing && head_.next_cursor && ++head_pages_ < mostPages;
}

// Decides by the reasons and the reader's position whether rows may be replaced, merged or have to
// wait. A follow jumps to the top only if it brought a post that was not known.
void TimelineModel::takeFirst(model::TimelinePage page) {
  Ids fresh;
  for (const TimelineRow& row : page.items) {
    const TimelineRow* const known = state_.row(row.item.id);
    if (!known) fresh.insert(row.item.id);
    // The same item with another kind of content makes the full review that was loaded for it out
    // of date.
    if (known && known->item.kind != row.item.kind) forgetReview(row.item.id);
  }
  const auto isFresh = [&](const TimelineRow& row) { return fresh.contains(row.item.id); };
  const bool jumps = (asking_ & pill) || ((asking_ & follow) && !fresh.empty());
  const bool mayMove = jumps || (asking_ & refresh) || isAtTop.peek() || isEmpty.peek();
  // Equality, not a bit test: with a second reason the page must be taken in the normal way.
  if (asking_ == likes && !mayMove) {  // the posts that wait go on waiting
    for (const TimelineRow& row : page.items) state_.set_counts(row.item.id, row.counts, row.asked);
    return relayout();
  }
  // An empty page that has a cursor says nothing about the rows shown, so it must not wipe them
  // out.
  const bool tellsNothing = page.items.empty() && page.next_cursor && !isEmpty.peek();
  // A post that came while the head was read may stand in it twice, so this counts no rows.
  const bool leavesGap = !fresh.empty() && std::ranges::all_of(page.items, isFresh) && page.next_cursor;
  // The very first fill is not news, so nothing is highlighted then.
  const bool isNews = (asking_ & (announced | pill | follow)) && phase_.peek() == Phase::loaded;

  // Stale or missing rows are replaced if the list may move. Otherwise the page is merged, unless
  // that would leave a hole in a list being read: if twenty posts are all new and more follow, the
  // posts between them and the known ones are missing, so nothing is merged.
  if (mayMove && !tellsNothing && (is_stale_ || isEmpty.peek())) {
    state_.replace(std::move(page), mark_);
    forgetOlderPages();
    forgetReviews();
    is_stale_ = false;
    // Walks over a copy, because restore_actor changes the set.
    for (const std::string& handle : std::set(state_.removed_actors()))
      if (!social.hides(handle, asked_)) state_.restore_actor(handle);  // may have been unmuted on another device
  } else if (mayMove || !leavesGap) {                                   // else the announced posts go on waiting
    if (state_.merge_head(std::move(page), mark_).replaced) forgetOlderPages();
  }
  phase_ = Phase::loaded;
  refreshFailed = std::nullopt;
  merge_failed_ = false;
  if (profile_ == SocialModel::ProfileState::missing) social.loadMe();  // it was made on another computer
  tookPage();
  if (isNews && mayMove) arrived(std::move(fresh));
  if (jumps || (isNews && isAtTop.peek())) scrollTo = top;
}

void TimelineModel::failFirst(const core::CoreError& error) {
  // Stops the automatic merge from trying over and over; the pill takes its place. A page that is
  // taken, or the next pending event, lifts this.
  merge_failed_ = true;
  // A missing profile is a state of its own, not a failure, so an earlier error is cleared.
  if (error.is_profile_required()) {
    phase_ = Phase::needsProfile;
    refreshFailed = std::nullopt;
    if (profile_ == SocialModel::ProfileState::present) social.loadMe();
    return;
  }
  // Who follows a first reader keeps the suggestions from which to pick the next.
  if (asking_ == follow && isEmpty.peek() && phase_.peek() == Phase::loaded) return social.handle(error);
  // Read before `refreshFailed` is written below; afterwards this very error would pass for one
  // already told, and its alert would be lost.
  const bool isTold = refreshFailed.peek().has_value();
  if (is_stale_ || isEmpty.peek()) refreshFailed = error;
  const bool isAsked = asking_ != stale;  // else the stored page stands, also one without posts
  if (isEmpty.peek() && (isAsked || phase_.peek() != Phase::loaded)) phase_ = Phase::failed;
  // What the reader has not asked for fails without an alert.
  const bool alerts = (asking_ & (refresh | pill | follow)) && !isEmpty.peek() && !isTold;
  if (alerts || error.category == core::ErrorCategory::unauthenticated) social.handle(error);
}

// --- Older pages

void TimelineModel::loadMore() {
  // The exchange sets the flag and tests it in one step, so a second call during a request does
  // nothing. Without a further page the flag is not touched.
  if (!hasMore.peek() || std::exchange(is_loading_more_, true)) return;
  moreError = std::nullopt;
  const std::string cursor = *state_.cursor();
  more_.run(social.client.feed(cursor),
            [this, cursor, list = lists_, asked = library.wishes.now()](const core::Result<model::FeedPage>& page) {
              // The list was replaced meanwhile. The flag is left alone as well, since it may by
              // now belong to a newer request.
              if (list != lists_) return;
              is_loading_more_ = false;
              if (!page) return moreError.set(page.error());
              // Noted only on success. After a failure the same cursor must still count as new, or
              // the reader could not try again.
              cursors_.insert(cursor);
              state_.append(model::timeline_rows(*page, asked));
              tookPage();
            });
}

// Raising `lists_` makes an answer that still arrives recognisable as one for the former list.
void TimelineModel::forgetOlderPages() {
  ++lists_;
  more_.cancel();
  is_loading_more_ = false;
  moreError = std::nullopt;
  cursors_.clear();
}

// A cursor that comes a second time would lead in a circle, so it is an end too.
void TimelineModel::tookPage() {
  const model::Cursor& next = state_.cursor();
  hasMore = next && !next->empty() && !cursors_.contains(*next);
  pages = pages.peek() + 1;
  relayout();
}

// --- What happens meanwhile

void TimelineModel::hear(const model::LiveEvent& event) {
  if (const auto* post = std::get_if<model::TimelineUpdated>(&event)) return recount(*post);
  if (std::holds_alternative<model::LiveReset>(event))
    for (const std::string& handle : hidden_) askAgain(social, job_, handle);
  // Count updates have left above; the other events, resets included, go to the state, which says
  // how much has to follow.
  switch (state_.apply(event)) {
    case model::TimelineChange::none: break;
    // The failure is lifted first, because syncPending starts no timer while it stands.
    case model::TimelineChange::pending: merge_failed_ = false, syncPending(); break;
    case model::TimelineChange::rows: relayout(); break;
    case model::TimelineChange::reload: loadAll(stale);
  }
}

void TimelineModel::hear(SocialModel::Change change, const std::string& handle) {
  using enum SocialModel::ProfileState;
  switch (change) {
    case SocialModel::Change::profile: {
      const auto before = std::exchange(profile_, social.profileState.peek());
      if (profile_ == present && before != present) {
        // A profile that was missing needs a full load. One that merely became known at the start
        // only has its follows counted.
        const bool isNew = before == missing || phase_.peek() == Phase::needsProfile;
        isNew ? loadAll(stale) : discover.countFollows();
      }
      return relayout();
    }
    case SocialModel::Change::hiding:
      hidden_.insert(handle);
      // Asks how things stand now, so the same branch serves muting, blocking and undoing either.
      social.hides(handle, 0) ? state_.remove_actor(handle) : state_.restore_actor(handle);
      return relayout();
    case SocialModel::Change::followed:
      // An accepted follow in sight only notes the handle, and the pill then offers the posts. One
      // not yet accepted goes to `discover` alone, and out of sight the page is asked for at once.
      if (is_in_sight_ && social.following(handle, model::FollowStatus::none, 0) == model::FollowStatus::accepted)
        return followed_.edit([&](auto& handles) { handles.insert(handle); });
      discover.followed(handle);
      return is_in_sight_ ? void() : askFirst(follow);
    case SocialModel::Change::related: discover.countFollows(); return askFirst(stale);
    case SocialModel::Change::edited:
      // Goes through a copy, so forgetReview is free to change the map.
      for (const auto& [item, review] : std::map(fullReviews.peek()))
        if (review.author.handle == handle) forgetReview(item);
      return askFirst(announced);
  }
}

// Coming into sight lays out again, as the day may have changed. Leaving drops the comments that
// were to open and takes in what waited on follows or on picking.
void TimelineModel::setInSight(bool isInSight) {
  is_in_sight_ = isInSight;
  if (isInSight) return relayout();
  commenting_ = {};
  takeFollowed();
  if (std::exchange(discover.isPicking, false)) catchUp();
}

void TimelineModel::takeFollowed() {
  people.dropFollowed();
  discover.dropFollowed(people);
  if (followed_.peek().empty()) return;
  for (const std::string& handle : followed_.peek()) discover.followed(handle);
  followed_ = std::set<std::string>();
  askFirst(follow);
}

// An event does not tell whether its count holds the reader's own like. While that is on its way, the likes stay.
void TimelineModel::recount(const model::TimelineUpdated& post) {
  // Posts that are not in the list are ignored.
  const TimelineRow* const known = state_.row(post.item_id);
  if (!known) return;
  const Wishes::Moment now = library.wishes.now();
  if (library.wishes.isOpen(likeKeyOf(known->item))) {
    // The likes and their moment stay as they were, so this event's newer comment count needs a
    // moment of its own, which `counts` compares later. With 5 likes known and 6 in the event, 5
    // remains.
    comments_told_[post.item_id] = now;
    state_.set_counts(post.item_id, {known->counts.likes, post.comments, post.reshares, known->counts.liked_by_me},
                      known->asked);
  } else {
    likes_told_.insert(post.item_id);
    // Whether the reader likes the post is taken from what is shown now, since the event does not
    // say.
    state_.set_counts(post.item_id, {post.likes, post.comments, post.reshares, counts(post.item_id).liked_by_me}, now);
  }
  counts_changed_ = counts_changed_.peek() + 1;
}

// Any of them still.
static bool isFollowed(const SocialModel& social, const std::set<std::string>& handles) {
  return std::ranges::any_of(handles, [&](const std::string& handle) {
    return social.following(handle, model::FollowStatus::none, 0) != model::FollowStatus::none;
  });
}

void TimelineModel::syncPending() {
  pendingCount = state_.pending_count();
  pendingActors = state_.pending_actors(pillFaces);
  // A running timer is not started anew, so posts that keep coming cannot put the merge off: it
  // comes 600 ms after the first.
  if (pendingCount.peek() == 0 || !isAtTop.peek() || merge_failed_.peek() || merging_.isRunning()) return;
  merging_.start(autoMergeDelay, [this] {
    // The posts may have gone while the timer ran.
    if (pendingCount.peek() > 0) catchUp();
  });
}

// What a follow brings has its places among the posts that are shown, so it comes with them, and not on top of them.
void TimelineModel::catchUp() {
  if (!isAtTop.peek() || isFollowed(social, followed_.peek())) return;
  const auto isMine = [this](const std::string& handle) { return social.isMe(handle); };
  // While readers are being picked, posts that are only the reader's own do not move the list.
  if (discover.isPicking && pendingCount.peek() > 0 && std::ranges::all_of(pendingActors.peek(), isMine)) return;
  if (pendingCount.peek() > 0)
    askFirst(announced);
  else if (is_stale_ && !first_.isLoading.peek())
    askFirst(stale);
}

bool TimelineModel::showsPill() const {
  // At the top, pending posts merge by themselves, so the pill appears there only after a failed
  // merge or for follows that wait.
  return isFollowed(social, followed_) || (pendingCount > 0u && (!isAtTop || merge_failed_));
}

void TimelineModel::showPending() { followed_.peek().empty() ? askFirst(pill) : takeFollowed(); }

void TimelineModel::arrived(Ids items) {
  justArrived = std::move(items);
  highlighting_.start(highlightTime, [this] { justArrived = Ids(); });
}

std::optional<std::string> TimelineModel::connectionNote() const {
  if (connection_ == LiveState::offline) return "Offline";
  // The first connection is not mentioned, only one that had been live before.
  if (connection_ == LiveState::connecting && was_live_) return "Reconnecting…";
  return {};
}

// --- What is shown

bool TimelineModel::isDeletedQuote(const TimelineRow& row) const {
  const auto* const quote = std::get_if<model::QuotedItem>(&row.item.kind);
  // The row stays in the state and is only left out of the layout, so undoing the deletion brings
  // it back.
  return quote && !library.wishes.stands(quoteKey(quote->quote_id));
}

std::size_t TimelineModel::deletedQuotes() const {
  rows_changed_.get();
  return std::ranges::count_if(state_.rows(), [this](const TimelineRow& row) { return isDeletedQuote(row); });
}

// Works on a copy of the rows. Has to run after whatever changes the rows, the suggestions, the
// filter or the day.
void TimelineModel::relayout() {
  std::vector<TimelineRow> rows = state_.rows();
  std::erase_if(rows, [this](const TimelineRow& row) { return isDeletedQuote(row); });
  Slots laid = model::timeline_layout(rows, suggestions_, dismissed_, filter.peek(), social.myHandle().value_or(""),
                                      core::local_day(library.surroundings.clock.unix_ms()));
  // The pointer is exchanged only for a different layout, so readers of `slots` are not woken for
  // nothing.
  if (laid != *slots.peek()) slots = std::make_shared<const Slots>(std::move(laid));
  isEmpty = rows.empty();
  discoverPlacement = model::discover_placement(model::timeline_groups(rows).size(), hasMore.peek());
  // The fifth row, or the last of a shorter list: three rows give index 2, twenty give index 4.
  whoToFollowID = rows.empty() ? Id() : rows[std::min(rows.size(), rowsAboveWhoToFollow) - 1].item.id;
  if (!focusedEntry()) focusedID = Id();
  rows_changed_ = rows_changed_.peek() + 1;
  syncPending();
}

const TimelineRow* TimelineModel::row(const Id& item) const {
  rows_changed_.get();
  return state_.row(item);
}

// Lays the reader's own like over the stored counts, which are themselves left as they are. An
// item that is gone gives empty counts.
model::Engagement TimelineModel::counts(const Id& item) const {
  counts_changed_.get();
  const TimelineRow* const said = row(item);
  if (!said) return {};
  model::Engagement shown = model::with_like(
      said->counts, library.wishes.shown(likeKeyOf(said->item), said->counts.liked_by_me, said->asked));
  if (const auto* review = std::get_if<model::ReviewedItem>(&said->item.kind); review && library.clients.community) {
    const auto told = comments_told_.find(item);
    // The later of the two moments decides how recent the stored comment count is when it is
    // weighed against the open conversations.
    const Wishes::Moment asked = std::max(said->asked, told == comments_told_.end() ? 0 : told->second);
    shown.comments = library.get<Conversations>().commentCount(review->review_id, shown.comments, asked);
  }
  return shown;
}

std::vector<TimelineRow> TimelineModel::friends(const Id& work) const {
  rows_changed_.get();
  std::vector<TimelineRow> rows = state_.rows_for_work(work);
  std::erase_if(rows, [this](const TimelineRow& row) { return social.isMe(row.item.actor.handle); });
  return rows;
}

std::optional<std::string> TimelineModel::displayName(const std::string& handle) const {
  rows_changed_.get();
  for (const TimelineRow& row : state_.rows())
    if (row.item.actor.handle == handle) return row.item.actor.display_name;
  return {};
}

const TimelineEntry* TimelineModel::focusedEntry() const {
  for (const model::TimelineSlot& slot : **slots)
    if (const auto* entry = std::get_if<TimelineEntry>(&slot); entry && entry->id == *focusedID) return entry;
  return nullptr;
}

void TimelineModel::moveFocus(int step) {
  std::vector<const TimelineEntry*> entries;
  for (const model::TimelineSlot& slot : *slots.peek())
    if (const auto* entry = std::get_if<TimelineEntry>(&slot)) entries.push_back(entry);
  if (entries.empty()) return;
  const long count = long(entries.size());
  // Comparing pointers works because focusedEntry looks into the same slots. Without a focus the
  // result is `count`.
  long from = std::ranges::find(entries, focusedEntry()) - entries.begin();
  // With five entries and no focus, a step of 1 goes from -1 to the first, and a step of -1 from 5
  // to the last. At either end the clamp keeps the focus where it is.
  if (from == count && step > 0) from = -1;
  const TimelineEntry& to = *entries[std::size_t(std::clamp(from + step, 0L, count - 1))];
  focusedID = to.id;
  scrollTo = model::slot_id(to);
}

}  // namespace app
