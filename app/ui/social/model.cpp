/*
 * Keeps who the reader is to others and how they stand to them, and sends their changes to the
 * service. The profile comes in through `take` or a save and is set in `setMe`, which also runs
 * the actions that waited in `wanted_` for a profile. Follows, mutes and blocks are wishes in the
 * library's store: they are laid over what the service said, then settled or dropped with its
 * answer. `tell` passes each kind of change on to `onChange`, and errors go through `handle`.
 */
#include "app/ui/social/model.h"

#include "app/ui/library/posts.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/report.h"
#include "core/interface/social.h"
#include "core/model/social/optimistic.h"

namespace app {

using model::FollowStatus;
using model::OptimisticAction;

SocialModel::SocialModel(LibraryModel& library)
    : library(library),
      client(*library.clients.social),
      avatars([this](const std::string& handle, std::uint32_t pixels) { return client.avatarURL(handle, pixels); },
              [this](std::string address) { return client.avatar(std::move(address)); }, library.surroundings),
      profileForm(library, "Your reader profile isn't saved yet."),
      reportForm(library, "Your report isn't sent yet."),
      me_([this] { return client.myProfile(); },
          [this](core::Result<std::optional<model::MyProfile>> mine) { take(std::move(mine)); }) {
  // Blocks stored here are laid in as settled wishes, so `isBlocked` knows them before the service
  // has been asked anything.
  for (const std::string& handle : client.blockedHere()) library.wishes.settle(blockKey(handle), true);
  library.wishes.profileRequired = [this](Action again) {
    // Queued before `handle` clears the profile and opens the form, so that `setMe` can call it
    // once there is a profile.
    if (again) wanted_.push_back(std::move(again));
    handle(core::CoreError::profile_required());
  };
  profileForm.onClosed = [this] {
    // A form closed without a profile gives up what waited for one. During a save the queue stays,
    // since the answer may still bring the profile.
    if (!me.peek() && !is_saving_) wanted_.clear();
  };
  library.sync.returns.react([this] { loadMe(); });  // until then the profile is the one that was last seen
  unlisten_ = library.surroundings.desktop.onEvent([this](Desktop::Event event) {
    if (event == Desktop::Event::wake && profileState.peek() != ProfileState::unknown) loadMe();
  });
  listening_ = library.onEvent([this](const model::LiveEvent& event) {
    if (std::holds_alternative<model::LiveReset>(event)) loadMe();
  });
}

SocialModel::~SocialModel() { unlisten_(); }

// --- The reader's own profile

std::optional<std::string> SocialModel::myHandle() const { return *me ? std::optional(me->handle) : std::nullopt; }

std::optional<model::ProfileSummary> SocialModel::myProfileSummary() const {
  if (!*me) return {};
  return model::ProfileSummary{me->handle, me->display_name};
}

void SocialModel::reload() {
  if (meError.peek()) loadMe();  // a sync has ended, so the service may be back
}

void SocialModel::take(core::Result<std::optional<model::MyProfile>> mine) {
  // Holds for one answer: whatever comes back, a later load doesn't open the form by itself.
  const bool opensForm = std::exchange(opens_form_, false);
  if (!mine && !mine.error().is_profile_required()) {
    const core::CoreError& error = mine.error();
    const bool passes =
        error.category == core::ErrorCategory::unavailable || error.category == core::ErrorCategory::rate_limited;
    // Compared before `meError` is overwritten. The same error on the next load is no news, so
    // repeated loads don't raise the same alert again.
    const bool isNews = meError.peek() != error && !passes;
    meError = error;
    // The queue is emptied only if no form is open, as `&&` stops before the `exchange`. With a
    // form open, the waiting actions can still run after a save.
    const bool isWaitedFor = !profileForm.peek() && !std::exchange(wanted_, {}).empty();  // else the form goes on
    if (opensForm || isNews || isWaitedFor) handle(error);  // that the service is out of reach, the sync tells
    return;
  }
  // An empty answer and the error "profile required" both end up here as no profile.
  setMe(std::move(mine).value_or(std::nullopt));
  if (opensForm || !wanted_.empty()) openProfileForm();
}

void SocialModel::setMe(std::optional<model::MyProfile> mine) {
  // Has to be worked out before `me` is replaced. A first profile is no renaming, as there is no
  // old handle to compare.
  const bool isRenamed = mine && me.peek() && mine->handle != me.peek()->handle;
  profileState = mine ? ProfileState::present : ProfileState::missing;
  me = std::move(mine);
  meError = std::nullopt;
  if (const auto form = profileForm.peek(); form && me.peek()) form->follow(*me.peek());
  tell(Change::profile);
  if (isRenamed) related(me.peek()->handle);  // what is shown has the old handle, and would be another reader's
  // The queue is swapped out before the first wish runs, so one that queues something again adds
  // to a new list and not to the one being walked.
  if (me.peek())
    for (const Action& wish : std::exchange(wanted_, {})) wish();
}

void SocialModel::editProfile() {
  // A known profile opens the form at once, and the load then updates it through `setMe`.
  // Otherwise the flag leaves the opening to `take`, when the answer is in.
  me.peek() ? openProfileForm() : void(opens_form_ = true);
  loadMe();
}

void SocialModel::openProfileForm() {
  if (!profileForm.peek()) profileForm = std::make_shared<ProfileFormModel>(library, me.peek());
}

void SocialModel::saveProfile(const std::shared_ptr<ProfileFormModel>& form) {
  if (!form->beginSave()) return;
  is_saving_ = true;
  // A copy of what goes out. The form can be typed in while the save is under way, and the two are
  // compared when it ends.
  const model::ProfileInput sent = form->input();
  const auto ended = [this, sent, changed = me_.changing()](ProfileFormModel* form,
                                                            core::Result<model::MyProfile> saved) {
    changed();
    form->isSaving = is_saving_ = false;
    if (!saved) {
      if (saved.error().is_cancelled()) return;
      // The form is given back before the error is shown, so what was typed isn't lost. Issues
      // with the input go into the form itself, all other errors to `handle`.
      profileForm.giveBack(form->shared_from_this());
      return saved.error().issues.empty() ? handle(saved.error()) : form->issues.set(saved.error().issues);
    }
    // Asked before `setMe`, which makes an open form follow the saved profile.
    const bool isDone = form->holds(sent);  // else it stays for what was typed meanwhile
    setMe(std::move(*saved));
    if (isDone) profileForm.close(form);
  };
  library.get<Posts>().run(std::weak_ptr(form), client.saveProfile(sent, form->seen()), ended);
}

bool SocialModel::requireProfile(Action again) {
  if (profileState.peek() != ProfileState::missing) return true;
  // Doesn't open the form itself: the action is queued and the service asked once more, and `take`
  // opens the form only if there is still no profile.
  afterProfile(std::move(again));
  return false;
}

void SocialModel::afterProfile(Action wish) {
  if (me.peek()) return wish();
  wanted_.push_back(std::move(wish));
  loadMe();
}

// --- Telling the reader

void SocialModel::handle(const core::CoreError& error) {
  if (error.is_cancelled()) return;
  if (error.is_profile_required()) {
    // Clears the old profile first, so that the form opened next starts without it.
    setMe(std::nullopt);
    openProfileForm();
  } else if (error.category == core::ErrorCategory::unauthenticated) {
    library.account.presentError(error);  // ends the sign-in
  } else {
    lastError = error;
  }
}

void SocialModel::inform(std::string message) {
  // Built before `message` is moved from. The same words give the same id.
  const std::string id = "social-" + message;
  library.toasts.info(std::move(message), id);
}

void SocialModel::report(model::ReportTargetType target, std::string id, std::string subject) {
  reportForm = std::make_shared<ReportModel>(*this, target, std::move(id), std::move(subject));
}

// --- Other readers

static std::string called(OptimisticAction action) { return std::string(model::phrase(action)); }

void SocialModel::tell(Change change, const std::string& handle) const {
  if (onChange) onChange(change, handle);
}

void SocialModel::related(const std::string& handle, Change change) {
  relations = relations.peek() + 1;
  tell(change, handle);
}

FollowStatus SocialModel::following(const std::string& handle, FollowStatus said, Wishes::Moment asked) const {
  // A block outranks a follow: whoever is blocked shows as not followed, whatever the service
  // said.
  return isBlocked(handle) ? FollowStatus::none : library.wishes.shown(followKey(handle), said, asked);
}

bool SocialModel::isBlocked(const std::string& handle) const {
  return library.wishes.shown(blockKey(handle), guessed_->contains(handle), 0);
}

void SocialModel::guessBlocked(const std::string& handle, bool blocked) {
  // Taken before the edit, so that a change is told only if it can be seen. For a muted reader the
  // guess may flip, yet they were hidden before and still are, and nothing is told.
  const bool wasHidden = hides(handle, 0);
  guessed_.edit([&](auto& handles) { blocked ? void(handles.insert(handle)) : void(handles.erase(handle)); });
  if (hides(handle, 0) != wasHidden) tell(Change::hiding, handle);
}

void SocialModel::askIfBlocked(const std::string& handle, Job& job) {
  job.run(client.profilePeople(handle, true, {}), [this, handle](const auto& followers) {
    using enum core::ErrorCategory;
    // Even a refusal shows that the service finds this reader, so it clears the guess as a success
    // does. Other failures, such as an unavailable service, prove nothing and leave the guess as
    // it was.
    if (followers || followers.error().category == forbidden)
      guessBlocked(handle, false);
    else if (followers.error().category == not_found)
      guessBlocked(handle, true);
  });
}

bool SocialModel::hides(const std::string& handle, Wishes::Moment asked) const {
  // The fallback is false, so a mute counts here only through a wish made in this app.
  return isBlocked(handle) || library.wishes.shown(muteKey(handle), false, asked);
}

void SocialModel::toggleFollow(const std::string& handle, FollowStatus shown, model::AccountVisibility visibility) {
  if (followsUnderWay.peek().contains(handle)) return;
  shown == FollowStatus::none ? follow(handle, visibility) : unfollow(handle);
}

void SocialModel::follow(const std::string& handle, model::AccountVisibility visibility) {
  // The retry holds copies of its arguments, since it may run long after the caller's string is
  // gone.
  if (!requireProfile([=, this] { follow(handle, visibility); })) return;
  const auto send = [this, handle] {
    // Marked when the request goes out, and unmarked first thing in `ended`, whether it failed or
    // not. Otherwise `toggleFollow` would ignore this reader from then on.
    followsUnderWay.edit([&](auto& handles) { handles.insert(handle); });
    return client.follow(handle);
  };
  const auto ended = [this, handle](const core::Result<FollowStatus>& status) {
    followsUnderWay.edit([&](auto& handles) { handles.erase(handle); });
    if (!status) {
      // Who is there and can't be followed may have been blocked on another computer.
      if (status.error().category == core::ErrorCategory::not_found)
        job_.run(client.profile(handle), [this, handle](const core::Result<model::Profile>& there) {
          // Only for a profile that exists does a missing follower list hint at a block. If the
          // profile isn't found either, the handle may simply be gone.
          if (there) askIfBlocked(handle, job_);
        });
      return;
    }
    // The status from the service replaces the one that was assumed from the account's visibility.
    library.wishes.settle(followKey(handle), *status);
    related(handle, Change::followed);
  };
  library.wishes.want(followKey(handle), model::optimistic_follow(visibility),
                      {called(OptimisticAction::follow), send, ended});
}

void SocialModel::unfollow(const std::string& handle) {
  library.wishes.hold(followKey(handle), FollowStatus::none, "Unfollowed @" + handle,
                      {"unfollow @" + handle, [this, handle] { return client.unfollow(handle); },
                       [this, handle](const core::Result<void>& done) {
                         if (done) related(handle);
                       }});
}

void SocialModel::setMuted(const std::string& handle, bool muted) {
  library.wishes.want(muteKey(handle), muted,
                      WishRequest(
                          called(muted ? OptimisticAction::mute : OptimisticAction::unmute),
                          [this, handle, muted] { return client.setMuted(handle, muted); },
                          [this, handle](const core::Result<void>& done) {
                            // Told after a failure too, because `hides` may then go back to its
                            // earlier answer.
                            tell(Change::hiding, handle);
                            if (done) related(handle);
                          })
                          .withoutRetry());
  tell(Change::hiding, handle);
}

void SocialModel::setBlocked(const std::string& handle, bool blocked) {
  const auto ended = [this, handle, blocked](const core::Result<void>& done) {
    tell(Change::hiding, handle);
    if (!done) return;
    // Otherwise an earlier follow made here could show again once the block is lifted, as
    // `following` covers it only while the block stands.
    if (blocked) library.wishes.settle(followKey(handle), FollowStatus::none);
    related(handle);
  };
  library.wishes.want(blockKey(handle), blocked,
                      WishRequest(
                          called(blocked ? OptimisticAction::block : OptimisticAction::unblock),
                          [this, handle, blocked] { return client.setBlocked(handle, blocked); }, ended)
                          .withoutRetry());
  // Comes after `want`, so that a listener who now asks `hides` gets the new answer.
  tell(Change::hiding, handle);
}

}  // namespace app
