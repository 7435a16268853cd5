/*
 * Loads and holds a reader's page, the lists of followers and following, and a public shelf. What
 * the service said is stored as it came, and the reader's own wishes (follows, mutes, blocks) are
 * laid over it only when it is read. For that the page and the people lists note the moment they
 * asked, and take it over with the answer, so a wish is weighed against the data on show and not
 * against a request still under way.
 */
#include "app/ui/social/profile_model.h"

#include <algorithm>

#include "core/interface/social.h"

namespace app {

using model::FollowStatus;

// Asks the service whether a mute still holds, for it may have been changed elsewhere. The handle
// is copied into the handler, as the caller's may have changed by the time the answer comes.
void askAgain(SocialModel& social, Job& job, const std::string& handle) {
  job.run(social.client.profile(handle),
          [=, &social, asked = social.library.wishes.now()](const core::Result<model::Profile>& profile) {
            Wishes& wishes = social.library.wishes;
            const auto key = muteKey(handle);
            const bool said = profile && profile->relationship.muted;
            // Nothing is done if the call failed, if the wish already agrees with the answer, or
            // if a wish made after asking outweighs it. Say a mute is held and the service says
            // no: the mute is dropped, unless the reader muted again while the call was under way.
            if (!profile || wishes.shown(key, false, 0) == said || wishes.shown(key, said, asked) != said) return;
            wishes.settle(key, said);
            if (social.onChange) social.onChange(SocialModel::Change::hiding, handle);
          });
  if (social.isBlocked(handle)) social.askIfBlocked(handle, job);
}

// --- A reader's page

ProfilePageModel::ProfilePageModel(SocialModel& social, std::string of)
    : social(social),
      handle(std::move(of)),
      page(social.client.cachedProfilePage(handle)),
      page_(
          [this] {
            // Kept apart from `asked_` until the answer is taken, because the old page stays on
            // show meanwhile and must be judged by its own moment.
            asking_ = this->social.library.wishes.now();
            return this->social.client.profilePage(handle);
          },
          [this](core::Result<model::ProfilePageData> answer) { take(std::move(answer)); }),
      shelves_([this] { return this->social.library.clients.public_shelves->userCustomShelves(handle, {}); },
               [this](core::Result<model::Page<model::CustomShelf>> answer) { take(std::move(answer)); }) {}

// A reader who is hidden by a wish is asked about again, so an outdated mute or block can go. The
// shelves are loaded only where there is a client for them, since their call uses it unchecked.
void ProfilePageModel::load() {
  if (social.hides(handle, 0)) askAgain(social, job_, handle);
  page_.run();
  if (social.library.clients.public_shelves) shelves_.run();
}

// Moves the reader's own page to their present handle after a rename. If that is not known, the
// old handle is kept.
void ProfilePageModel::followOwnProfile() {
  if (!page.peek() || !page.peek()->profile.relationship.is_self) return;
  handle = social.myHandle().value_or(handle.peek());
  load();
}

void ProfilePageModel::take(core::Result<model::ProfilePageData> answer) {
  if (answer) {
    const model::Profile& said = answer->profile;
    const auto& me = social.me.peek();
    // The page may be newer than the stored own profile, which is then loaded again. This has to
    // be worked out before the move below, since `said` points into the answer.
    const bool isOld = me && said.relationship.is_self &&
                       (me->handle != said.handle || me->display_name != said.display_name || me->bio != said.bio ||
                        me->account_visibility != said.account_visibility);
    // isEmpty() below looks at the new page, so the page must be in place by then. An empty page
    // may be the sign of a block, hence the question that follows.
    page = std::move(*answer);
    asked_ = asking_;
    loadError = std::nullopt;
    if (isOld) social.loadMe();
    // Of a private reader the service finds no more either way.
    if (isEmpty() && !page.peek()->locked && !page.peek()->profile.relationship.is_self)
      social.askIfBlocked(handle, job_);
    return;
  }
  const core::CoreError& error = answer.error();
  if (error.is_profile_required()) social.handle(error);
  if (error.is_refusal() && isBlocked()) return;  // the page stays, for its "Unblock"
  // Not finding one's own handle keeps the page and loads the own profile again. Any other refusal
  // removes the page, while an ordinary failure leaves it on show with the error set.
  const bool isRenamed = error.category == core::ErrorCategory::not_found && social.isMe(handle);  // or was deleted
  if (isRenamed) social.loadMe();
  if (error.is_refusal() && !isRenamed) page = std::nullopt;
  loadError = error;
}

void ProfilePageModel::take(core::Result<model::Page<model::CustomShelf>> answer) {
  if (answer) {
    shelves = std::move(answer->items);
    moreShelves = answer->next_cursor.has_value();
  } else if (answer.error().is_refusal()) {
    shelves.set({});
  }
  // True only when there is nothing to show: a failed call with three shelves from before gives
  // false, and so does a refusal, which counts as an answer of none.
  shelvesFailed = !answer && !answer.error().is_refusal() && shelves.peek().empty();
}

std::optional<model::Profile> ProfilePageModel::profile() const {
  // A blocked reader still gets a profile, built from the handle, so that the page can offer
  // "Unblock".
  if (!*page) return isBlocked() ? std::optional(model::Profile{handle, "@" + *handle}) : std::nullopt;
  model::Profile shown = page->profile;
  model::RelationshipView& between = shown.relationship;
  // The service's count includes the reader if their follow was accepted. They are taken out first
  // and added back if they follow now: 10 becomes 9 after unfollowing, and 10 again if nothing
  // changed. A pending request is not counted.
  if (between.following == FollowStatus::accepted && shown.follower_count > 0) --shown.follower_count;
  between.following = social.following(handle, between.following, asked_);
  if (between.following == FollowStatus::accepted) ++shown.follower_count;
  between.muted = social.library.wishes.shown(muteKey(handle), between.muted, asked_);
  if (isBlocked()) between.followed_by = false;
  return shown;
}

// A part that failed to load may well have something in it, so it keeps the page from counting as
// empty.
bool ProfilePageModel::isEmpty() const {
  return *page && page->currently_reading.empty() && page->reviews.empty() && page->read_recently.empty() &&
         page->quotes.empty() && page->lists.empty() && page->failed.empty() && shelves->empty() && !shelvesFailed;
}

// Starts from the status on show and not the one the service sent, so a second press undoes the
// first.
void ProfilePageModel::toggleFollow() {
  const auto shown = profile();
  if (shown && !shown->relationship.is_self)
    social.toggleFollow(handle, shown->relationship.following, shown->account_visibility);
}

// --- Followers and following

FollowListModel::FollowListModel(SocialModel& social, std::string of, bool followers)
    : social(social),
      handle(std::move(of)),
      followers(followers),
      list(
          [this](const model::Cursor& cursor) {
            // Only the first page sets the moment. Later pages join the same list and are judged
            // by its start.
            if (!cursor) asking_ = this->social.library.wishes.now();
            return this->social.client.profilePeople(handle, this->followers, cursor);
          },
          &model::ProfileSummary::handle, [this] { asked_ = asking_; }) {
  list.error.react([this] {
    if (const auto& error = list.error.peek()) failed(*error);
  });
  if (auto stored = social.client.cachedProfilePeople(handle, followers)) {
    list.rows = std::move(stored->items);
    list.isLoaded = true;
  }
}

// A failure while loading more is passed on and the rows stay. On a refresh only a refusal empties
// the list.
void FollowListModel::failed(const core::CoreError& error) {
  if (!list.isRefreshing.peek()) return social.handle(error);
  if (!error.is_refusal()) return;
  list.rows.set({});
  list.isLoaded = false, list.hasMore = false;
}

void FollowListModel::loadMore() {
  list.error = std::nullopt;  // so that the same one is told again
  list.more();
}

std::vector<model::ProfileSummary> FollowListModel::people() const {
  const auto isLeft = [this](const std::string& other) {
    return social.following(other, FollowStatus::accepted, asked_) != FollowStatus::accepted;
  };
  const bool isMine = canUnfollow();
  // In the followers of someone the reader has just unfollowed, the reader's own row goes too.
  // Otherwise `me` is empty and matches nobody.
  const auto me = followers && isLeft(handle) ? social.myHandle() : std::nullopt;
  std::vector<model::ProfileSummary> shown = list.rows;
  std::erase_if(shown, [&](const model::ProfileSummary& person) {
    return person.handle == me || (isMine ? isLeft(person.handle) : social.isBlocked(person.handle));
  });
  return shown;
}

// --- A shelf

PublicShelfModel::PublicShelfModel(SocialModel& social, std::string handle, model::CustomShelf shelf)
    : social(social), handle(std::move(handle)), shelf(std::move(shelf)) {}

// Cancels first, so that a late answer to an older call cannot mix with the new first page.
void PublicShelfModel::load() {
  job_.cancel();
  ask({});
}

void PublicShelfModel::loadMore() {
  if (nextCursor.peek() && !isLoading.peek()) ask(nextCursor.peek());
}

void PublicShelfModel::ask(model::Cursor cursor) {
  isLoading = true;
  job_.run(social.library.clients.public_shelves->customShelfPage(handle, shelf.peek().id, cursor),
           [this, isFirst = !cursor](core::Result<model::PublicShelfPage> page) {
             // Returns before `isLoading` is cleared, because the newer call has already set it
             // and is still running.
             if (!page && page.error().is_cancelled()) return;  // for a newer one
             isLoading = false;
             // The works and the cursor stay as they are, so the same page can be asked for again.
             if (!page && !isFirst) return social.handle(page.error());
             if (!page) {
               if (page.error().is_refusal()) works.set({}), nextCursor.set({});
               loadError = page.error();
               return;
             }
             // The old works are cleared only now, with the new ones at hand, so the shelf does
             // not go blank while it reloads.
             if (isFirst) shelf = std::move(page->shelf), works.set({}), loadError = std::nullopt;
             // If the shelf changes between two calls, a work can come in both pages; the one
             // already held is kept.
             works.edit([&](std::vector<model::CustomShelfWork>& all) {
               for (model::CustomShelfWork& one : page->works.items)
                 if (std::ranges::none_of(all, [&](const auto& had) { return had.work.id == one.work.id; }))
                   all.push_back(std::move(one));
             });
             nextCursor = page->works.next_cursor;
           });
}

}  // namespace app
