/*
 * Keeps where a work stands with the reader, and sends changes of shelf and rating. A change first
 * waits while the shelf is read afresh; take() receives the answer and passes the change on as a
 * wish, whose end comes back through changed(). RateRead holds one model per work and delays
 * sending everything until none of them is waiting. RatingPromptModel gathers stars and a date and
 * hands them to rate().
 */
#include "app/ui/social/rate_read.h"

#include <algorithm>

#include "app/ui/library/posts.h"
#include "core/interface/social.h"
#include "core/model/social/rating.h"

namespace app {

using model::OptimisticAction;
using model::Shelf;

RateReadModel::RateReadModel(LibraryModel& owner, core::Id work)
    : library(owner),
      workID(std::move(work)),
      shelf_([this] { return library.clients.rate_read->myWorkShelf(workID); },
             [this](const core::Result<std::optional<model::WorkShelf>>& answer) { take(answer); }) {}

bool RateReadModel::isRating() const { return *wanted_ && (is_waiting_ || library.wishes.isOpen(ratingKey(workID))); }

// stands_ is a cache that said() empties. Reading looks_ first, even when the cache is full, makes
// the caller depend on it and so notice the next change.
std::optional<model::WorkShelf> RateReadModel::stands() const {
  if (*looks_, !stands_) stands_ = library.clients.rate_read->whereItStands(workID, said_);
  return *stands_;
}

void RateReadModel::said(std::optional<model::WorkShelf> now) {
  said_ = std::move(now);
  stands_.reset();
  looks_ = looks_.peek() + 1;
}

// A shelf still waiting comes before open wishes, and those before what stands. An open rating
// then shows the work as read, unless it is abandoned.
std::optional<Shelf> RateReadModel::shelf() const {
  // What stands follows every change, so only open wishes lie over it.
  const auto now = stands().transform([](const model::WorkShelf& one) { return one.shelf; });
  const std::optional<Shelf> shown =
      *waiting_shelf_ ? *waiting_shelf_ : library.wishes.shown(shelfKey(workID), now, library.wishes.now());
  return isRating() && shown != Shelf::abandoned ? Shelf::read : shown;
}

HalfStars RateReadModel::waitingRating() const { return is_waiting_ ? HalfStars(wanted_->halfStars) : std::nullopt; }

core::Day RateReadModel::today() const { return core::local_day(library.surroundings.clock.unix_ms()); }

// An empty result means read on an unknown day, which differs from today: a work not yet read
// gives today, one on the read shelf without finished_on gives nothing.
ReadDay RateReadModel::readDay() const {
  if (isRating() && wanted_->day) return *wanted_->day;
  const auto now = stands();
  if (!now || (now->shelf != Shelf::read && !now->finished_on)) return today();
  return now->finished_on ? core::parse_day(*now->finished_on) : std::nullopt;
}

void RateReadModel::setShelf(Shelf to) {
  if (isSaving() || shelf() == to) return;
  hold();
  waiting_shelf_ = to;
  only_adds_ = false;
  shelf_.changing()();
}

// The flag is set after setShelf(), which clears it. With it, take() sends nothing if the fresh
// answer shows the work already on a shelf.
void RateReadModel::wantToRead() {
  if (shelf()) return;
  setShelf(Shelf::want_to_read);
  only_adds_ = true;
}

void RateReadModel::send(Shelf to) {
  const auto send = [this, to] {
    shelved_ = shelf_.changing();
    return library.clients.rate_read->setWorkShelf(workID, to, said_, core::day_text(today()));
  };
  // What was saved is taken in before the change is ended, and the exchange empties shelved_ so
  // that it is ended once.
  const auto ended = [this](const core::Result<model::WorkShelf>& now) {
    if (now) changed(*now);
    std::exchange(shelved_, {})();
  };
  library.wishes.want(shelfKey(workID), to, {std::string(phrase(OptimisticAction::shelve)), send, ended});
}

void RateReadModel::hold() {
  if (!isWaiting()) library.get<Posts>().hold({std::shared_ptr<void>(), this});
}

void RateReadModel::rate(Rating rating) {
  hold();
  // A second rating without a day keeps the day of the open one: changing 7 half stars to 8
  // doesn't lose a chosen date. This must precede the assignment to wanted_.
  if (!rating.day && isRating()) rating.day = wanted_->day;
  wanted_ = std::move(rating);
  is_waiting_ = true;
  shelf_.changing()();  // an answer that is on its way may be older than a change on another device
}

void RateReadModel::take(const core::Result<std::optional<model::WorkShelf>>& answer) {
  // Not found is an answer too: the work is on no shelf. Other errors leave said_ untouched.
  const bool isKnown = answer || answer.error().category == core::ErrorCategory::not_found;
  if (isKnown) said(answer.value_or(std::nullopt));
  if (const std::optional<Shelf> to = waiting_shelf_.peek()) {
    waiting_shelf_ = std::nullopt;
    if (!isKnown)
      fail(OptimisticAction::shelve, answer.error(), [this, to = *to] { setShelf(to); });
    else if (!only_adds_ || !stands())
      send(*to);
    // Shelf and rating go one at a time; the rating waits for another answer, which follows the
    // change of shelf.
    if (is_waiting_.peek()) shelf_.run();
  } else if (is_waiting_.peek()) {
    is_waiting_ = false;
    const Rating rating = *wanted_.peek();
    if (isKnown)
      send(rating);
    else
      wanted_ = std::nullopt, fail(OptimisticAction::rate, answer.error(), [this, rating] { rate(rating); });
  }
  if (!isWaiting()) library.get<Posts>().drop(this);
  library.get<RateRead>().goOn();
}

void RateReadModel::fail(OptimisticAction action, const core::CoreError& error, Action again) {
  if (error.is_profile_required()) return library.wishes.profileRequired(std::move(again));
  library.toasts.failure(optimistic_failure(action, error));
}

void RateReadModel::send(const Rating& rating) {
  const auto send = [this, rating] {
    rated_ = shelf_.changing();
    look();  // a read may just have been removed
    // An unchosen day is settled only now, at sending, from what stands after look(). A day chosen
    // as unknown is sent as none.
    const ReadDay day = rating.day ? *rating.day : readDay();
    return library.clients.rate_read->rateAndMarkRead(workID, rating.book, rating.halfStars,
                                                      day.transform(core::day_text), core::day_text(today()));
  };
  const auto ended = [this, rating](const core::Result<model::RatedAndRead>& now) {
    // A newer rating may have been made meanwhile, and must not be cleared by the end of this one.
    if (!is_waiting_.peek() && wanted_.peek() == rating) wanted_ = std::nullopt;
    if (now) changed(now->shelf);
    library.get<Reviews>().reloadPage(workID);
    std::exchange(rated_, {})();
  };
  library.wishes.want(ratingKey(workID), rating.halfStars,
                      WishRequest(std::string(phrase(OptimisticAction::rate)), send, ended).withoutRetry());
}

void RateReadModel::changed(const model::WorkShelf& now) {
  said(now);
  library.wishes.settle(shelfKey(workID), now.shelf);
  library.reload();
}

// The model is made on first use and held by pointer, so the reference stays good as works_ grows.
RateReadModel& RateRead::of(const core::Id& work) {
  auto& model = works_[work];
  if (!model) model = std::make_unique<RateReadModel>(library_, work);
  return *model;
}

void RateRead::reload() {
  for (const auto& [id, work] : works_) work->look();
}

void RateRead::send(const Action& sent) {
  sent_ = sent;
  goOn();
}

// take() calls this after each answer. The action is taken out before it is passed on, so it goes
// to sendAll() once.
void RateRead::goOn() {
  if (sent_ && std::ranges::none_of(works_, [](const auto& one) { return one.second->isWaiting(); }))
    library_.wishes.sendAll(std::exchange(sent_, {}));
}

RatingPromptModel::RatingPromptModel(RateReadModel& of, std::optional<core::Id> book, int first, bool hasRating)
    : work(of), hasRating(hasRating), book_(std::move(book)) {
  adjust(first);
}

// Keeps to 2 to 10 half stars: one up from 10 stays 10. The sum is made as an int, so stepping
// below zero can't wrap round.
void RatingPromptModel::adjust(int by) { halfStars = std::uint8_t(std::clamp(halfStars.peek() + by, 2, 10)); }

// With an unknown day this still gives today, as a date to show; isDateUnknown() tells the two
// apart.
core::Day RatingPromptModel::date() const { return *chosen_ ? chosen_->first : work.readDay().value_or(work.today()); }

bool RatingPromptModel::isDateUnknown() const { return *chosen_ ? chosen_->second : !work.readDay(); }

void RatingPromptModel::choose(core::Day date, bool isUnknown) { chosen_ = std::pair(date, isUnknown); }

std::optional<std::string_view> RatingPromptModel::problem() const {
  if (isDateUnknown()) return {};
  const auto day = model::check_read_on(core::day_text(date()), work.today());
  return day ? std::nullopt : std::optional(day.error());
}

bool RatingPromptModel::save() {
  if (problem()) return false;
  RateReadModel::Rating rating{halfStars, book_};
  // Without a choice the day is left unset, so rate() and send() can settle it.
  if (*chosen_) rating.day.emplace(isDateUnknown() ? ReadDay() : date());
  work.rate(std::move(rating));
  return true;
}

}  // namespace app
