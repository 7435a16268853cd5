/*
 * Keeps what a work's page shows: its summary, the reader's own rating and the reviews, read page
 * by page. A refresh gathers the new summary and rating aside and puts them in place when it ends,
 * while wishes that the service may not know yet are laid over the stored values whenever they are
 * read. Reviews shares one model among the views of a work and remembers which review was opened,
 * and changes made here find their way back to a page through its reloadPage.
 */
#include "app/ui/social/work_model.h"

#include <algorithm>

#include "app/ui/social/composer.h"
#include "app/ui/social/conversations.h"
#include "app/ui/social/report.h"
#include "app/ui/social/share_quote.h"
#include "core/interface/social.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::Review;

static HalfStars ratingOf(const model::WorkPage& page) {
  return page.my_rating.transform([](const model::RatingView& mine) { return mine.half_stars; });
}

static std::optional<model::Audience> audienceOf(const model::WorkPage& page) {
  return page.my_rating.transform([](const model::RatingView& mine) { return mine.audience; });
}

WorkPageModel::WorkPageModel(SocialModel& owner, core::Id work)
    : social(owner),
      workID(std::move(work)),
      reviews_(
          [this](Job& job, const model::Cursor& cursor, Paged<Review>::Take take) {
            // The search for the reader's own review comes after `take`, so that it looks at the
            // rows that have just arrived.
            ask(job, cursor, [this, take](auto page) { take(std::move(page)), seekMine(); });
          },
          [](const Review& review) { return review.id.text(); }, [this] { refreshed(); }) {
  if (auto stored = social.client.cachedWorkPage(workID)) {
    summary = stored->summary;
    // No moment of asking is given, so it stays 0. The stored values go straight into the shown
    // ones, without waiting for a refresh.
    own_ = Own{ratingOf(*stored), audienceOf(*stored)};
    reviews_.rows = std::move(stored->reviews);
  }
}

void WorkPageModel::ask(Job& job, const model::Cursor& cursor, Paged<Review>::Take take) {
  if (cursor)
    return job.run(social.client.moreReviews(workID, *cursor),
                   [this, take, isMore = !reviews_.isRefreshing.peek()](core::Result<model::Page<Review>> page) {
                     // Later pages are also read again during a refresh. An error is handed on
                     // here only if the reader asked for more, and `isMore` keeps what was true at
                     // the time of asking, since the flag may have changed by the answer.
                     if (!page && isMore) social.handle(page.error());
                     take(std::move(page));
                   });
  job.run(social.client.workPage(workID),
          [this, take, asked = social.library.wishes.now()](core::Result<model::WorkPage> page) {
            if (page) {
              fresh_own_ = {ratingOf(*page), audienceOf(*page), asked};
              fresh_summary_ = std::move(page->summary);
              return take(model::Page<Review>{std::move(page->reviews), page->next_cursor});
            }
            // A refusal takes away even what was stored. Other errors leave the old summary and
            // rows standing.
            if (page.error().is_refusal()) {
              summary = std::nullopt;
              reviews_.rows.set({});
              reviews_.hasMore = false;
            }
            // This must follow the clearing above: after a refusal the summary is gone, so the
            // error shows. A lost connection with a stored summary sets nothing, and a cancelled
            // request is no failure.
            if (!summary.peek() && !page.error().is_cancelled()) failed = page.error();
            take(std::unexpected(page.error()));
          });
}

void WorkPageModel::refreshed() {
  summary = fresh_summary_;
  own_ = fresh_own_;
  failed = std::nullopt;
}

void WorkPageModel::load() {
  reviews_.refresh();
  // The opened review is asked for by itself, because it may lie many pages down the list.
  const core::Id opened = social.library.get<Reviews>().openedOf(workID);
  if (!opened) return opened_.set({});
  // Reading the flag also clears it, so the page scrolls to the review once and not at each later
  // load. It is read only after the work has matched, or the page of another work could use it up.
  const bool leadsThere = social.library.get<Reviews>().leadsThere();
  job_.run(social.client.review(opened), [this, leadsThere](core::Result<Review> review) {
    if (leadsThere && review) jump = top;
    // A refusal removes the opened review; any other error keeps the one that was there.
    if (review || review.error().is_refusal()) opened_ = review ? std::optional(std::move(*review)) : std::nullopt;
  });
}

void WorkPageModel::loadUpToMine() {
  seeks_mine_ = true;
  load();
}

// Runs after each page that arrives. If the reader's review is on the third page, the first two
// each ask for the next, and the third ends the search. It also ends when the pages run out or one
// fails, and does nothing while a refresh is under way.
void WorkPageModel::seekMine() {
  if (!seeks_mine_ || reviews_.isRefreshing.peek()) return;
  const auto mine = myReview();
  seeks_mine_ = !mine && hasMore() && !reviews_.error.peek();
  if (seeks_mine_) return loadMore();
  if (const auto composer = composer_.lock(); composer && mine) composer->follow(*mine);
}

bool WorkPageModel::isShown(const Review& review) const {
  // Reviews don't tell whether their author is muted, so none of them ends what the reader has wished.
  if (!social.isMe(review.author.handle)) return !social.hides(review.author.handle, 0);
  return social.library.wishes.shown(reviewKey(workID), true, own_->asked);
}

std::vector<Review> WorkPageModel::all() const {
  std::vector<Review> all = reviews_.rows;
  if (!*opened_) return all;
  // The opened review is taken out of its place before it goes to the front, so it appears once:
  // with C opened, A, C, B becomes C, A, B.
  std::erase_if(all, [this](const Review& one) { return one.id == opened_->id; });
  all.insert(all.begin(), **opened_);
  return all;
}

std::vector<Review> WorkPageModel::reviews() const {
  std::vector<Review> shown;
  bool hasMine = false;  // one that was just saved may come again with a later page
  for (const Review& review : all()) {
    const bool isMine = social.isMe(review.author.handle);
    // The order of the tests matters: a hidden review of the reader's own doesn't count as the
    // first, so `hasMine` is set only by one that is shown.
    if (!isShown(review) || (isMine && std::exchange(hasMine, true))) continue;
    shown.push_back(review);
    // The stars come from the wish, not the review, so the list agrees with the rating form before
    // the service has answered.
    if (isMine) shown.back().half_stars = myRating();
  }
  return shown;
}

std::optional<Review> WorkPageModel::myReview() const {
  for (const Review& review : all())
    if (social.isMe(review.author.handle) && isShown(review)) return review;
  return {};
}

HalfStars WorkPageModel::myRating() const {
  return social.library.wishes.shown(ratingKey(workID), own_->rating, own_->asked);
}

// The version is part of the key, so spoilers revealed in one version are covered again once the
// review is edited.
Binding<Spans> WorkPageModel::revealed(const Review& review) { return revealed_[{review.id, review.version}].bind(); }

// The closures hold the work's id and longer-lived objects, not this page, which may be closed
// before the answer. The reload goes through Reviews, which skips a page that is gone.
WishRequest WorkPageModel::rating(std::string what, HalfStars halfStars,
                                  std::optional<model::Audience> audience) const {
  return {std::move(what),
          [=, &client = social.client, work = workID] { return client.rate(work, halfStars, audience); },
          [&reviews = social.library.get<Reviews>(), work = workID](const auto& done) {
            if (done) reviews.reloadPage(work);
          }};
}

void WorkPageModel::rate(HalfStars halfStars, std::optional<model::Audience> audience) {
  social.library.wishes.want(ratingKey(workID), halfStars,
                             rating(std::string(phrase(model::OptimisticAction::rate)), halfStars, audience));
}

// The key is that of `rate`, so `myRating` finds the latest wish for either in one place.
void WorkPageModel::removeRating() {
  social.library.wishes.hold(ratingKey(workID), std::nullopt, "Rating removed", rating("remove your rating", {}, {}));
}

// The page is read again whether or not the deletion succeeded, unlike after a rating, which
// reloads only on success.
void WorkPageModel::remove(const Review& mine) {
  social.library.wishes.hold(
      reviewKey(workID), false, "Review deleted",
      {"delete your review", [&client = social.client, id = mine.id] { return client.deleteReview(id); },
       [&reviews = social.library.get<Reviews>(), work = workID](const auto&) { reviews.reloadPage(work); }});
}

void WorkPageModel::compose(HalfStars chosen) {
  auto composer = composer_.lock();
  // A composer that is posting is kept, and the chosen stars are then ignored. Otherwise a new one
  // begins. This page holds it only weakly; Reviews is what keeps it alive.
  if (!composer || !composer->isPosting.peek()) {
    composer = std::make_shared<ReviewComposerModel>(shared_from_this());
    if (chosen) composer->halfStars = chosen;
  }
  composer_ = composer;
  social.library.get<Reviews>().composer = composer;
}

void WorkPageModel::saved(const Review& mine) {
  // This has to be asked before the list changes, or the review just put in would make every save
  // look like an edit.
  const bool isEdit = myReview().has_value();
  // An opened review stands in front of the rows, so a stale copy of it would hide the new text.
  if (opened_.peek() && social.isMe(opened_.peek()->author.handle)) opened_ = mine;
  reviews_.rows.edit([&](std::vector<Review>& all) {
    // The match is by author, not by id. A review found this way is replaced where it stands, and
    // a first one goes to the top.
    const auto old = std::ranges::find(all, mine.author.handle, [](const Review& one) { return one.author.handle; });
    if (old == all.end())
      all.insert(all.begin(), mine);
    else
      *old = mine;
  });
  if (isEdit && social.onChange) social.onChange(SocialModel::Change::edited, mine.author.handle);
  load();
}

Reviews::Reviews(LibraryModel& library)
    : composer(library, "Your review isn't posted yet."),
      quote(library, "Your quote isn't shared yet."),
      social_(library.get<SocialModel>()) {}

std::shared_ptr<WorkPageModel> Reviews::page(const core::Id& work) {
  // Closed pages leave expired entries behind, and each call sweeps them out so that the map
  // doesn't grow with every work visited.
  std::erase_if(pages_, [](const auto& one) { return one.second.expired(); });
  std::shared_ptr<WorkPageModel> shown = pages_[work].lock();
  if (!shown) pages_[work] = shown = std::make_shared<WorkPageModel>(social_, work);
  return shown;
}

// The review and the flag are set before the reload because `load` reads both. If the page is
// already shown it uses them at once; otherwise they wait for the new page's first load.
void Reviews::open(const core::Id& review, const model::WorkRef& work) {
  opened_ = {work.id, review};
  leads_there_ = true;
  reloadPage(work.id);
  social_.library.navigation.openWork(work.id, work.title);
}

void Reviews::reloadPage(const core::Id& work) {
  if (const auto found = pages_.find(work); found != pages_.end())
    if (const auto shown = found->second.lock()) shown->load();
}

View ReviewRow(const std::shared_ptr<WorkPageModel>& page, Review review) {
  // The handle is copied, and the menu and actions are built, before the review is moved into its
  // card at the end.
  const std::string handle = review.author.handle;
  const View menu = page->social.isMe(handle)
                        ? Group({Button(Label("Edit Review", "pencil"), [page] { page->compose(); }),
                                 Button(
                                     Label("Delete Review", "trash"), [page, review] { page->remove(review); },
                                     ButtonRole::destructive)})
                        : AuthorMenuItems(page->social, handle,
                                          {"Report Review…", model::ReportTargetType::review, review.id.text(),
                                           "@" + handle + "'s review"});
  const Binding<Spans> revealed = page->revealed(review);
  const View actions = ReviewActionsBar(page->social.library, review, page->asked());
  return ReviewCard{std::move(review), [page, handle] { page->social.library.navigation.openProfile(handle); }, menu,
                    revealed, actions};
}

View ComposeButton(const std::shared_ptr<WorkPageModel>& page) {
  return Button(Label(page->myReview() ? "Edit Your Review" : "Write a Review", "square.and.pencil"),
                [page] { page->compose(); });
}

}  // namespace app
