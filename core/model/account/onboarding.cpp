/*
 * Runs the first steps after a sign-in as a list with a cursor. The constructor picks the steps
 * for the platform and removes those that do not apply; screen() describes the step under the
 * cursor, and advance() and back() move it. Answers can shorten the list further on, so counts are
 * worked out anew for each screen. The file also derives a first handle from a name or an email.
 */
#include "core/model/account/onboarding.h"

#include <algorithm>
#include <span>

#include "core/model/social/handle.h"

namespace model {

using enum OnboardingStep;

// --- The steps

namespace {

// The defaults serve steps that give only a title and subtitle. A null secondary means that the
// screen offers no second choice.
struct Copy {
  const char *title, *subtitle, *primary = "Continue", *secondary = "Maybe later";
};

Copy copy_of(OnboardingStep step) {
  switch (step) {
    case profile:
      return {"Choose how others see you",
              "Your @handle and name appear on reviews, lists and clubs. You can change them later."};
    case passkey:
      return {"Sign in faster next time",
              "Add a passkey and sign in with your fingerprint, PIN or security key instead of a password or another "
              "account.",
              "Add a passkey"};
    case privacy:
      return {"Who can follow you?",
              "Your library and files are always private. This decides who sees the reading you choose to share."};
    case calibre:
      return {"Bring your calibre library",
              "We found calibre on this computer. Bring your books over with the titles, series, tags and ratings you "
              "set there. Nothing changes in calibre.",
              "Import"};
    case goal:
      // The trailing space is needed: screen() appends the year to this title.
      return {"Set a reading goal for ",
              "How many books would you like to finish this year? You can change it any time.", "Set goal",
              "I'll set it later"};
    case goal_set: return {"Goal set", "We'll keep count as you finish books.", "Continue", nullptr};
    case reading_now: return {"What are you reading right now?", "Add the books you're reading now."};
    case loved: return {"A few books you loved", "They'll go on your Read shelf."};
    case friends: return {"Find readers to follow", "See what friends are reading and recommending."};
    case notifications:
      return {"Stay in the loop",
              "Get a notification when someone follows you, likes your review or replies in a club. You choose which "
              "ones in Settings.",
              "Allow notifications", "Not now"};
    case done: break;
  }
  return {"You're all set", "Your library is ready on every device you sign in to.", "Start reading", nullptr};
}

// The onboarding version that brought each step. A reader who has seen version 2 is offered
// calibre at most, since the others came with 1 or 2.
std::uint32_t introduced_in(OnboardingStep step) { return step == calibre ? 3 : step == passkey ? 2 : 1; }
bool is_counted(OnboardingStep step) { return step != goal_set && step != done; }
// Steps that advance() drops when the reader skips the profile and had none before.
bool needs_profile(OnboardingStep step) {
  return step == privacy || step == reading_now || step == loved || step == friends;
}

}  // namespace

OnboardingFlow::OnboardingFlow(const OnboardingContext& context)
    : year_(context.year), has_profile_(context.has_profile) {
  if (context.platform == OnboardingPlatform::desktop)
    steps_ = {profile, passkey, privacy, calibre, goal, goal_set};
  else
    steps_ = {profile, passkey, privacy, goal, goal_set, reading_now, loved, friends, notifications};
  // Any one reason removes a step. On a desktop with seen_version 1, no passkey and calibre found,
  // passkey and calibre are left.
  std::erase_if(steps_, [&](OnboardingStep step) {
    return introduced_in(step) <= context.seen_version || (step == notifications && !context.can_ask_notifications) ||
           (step == passkey && context.has_passkey) || (step == calibre && !context.calibre_found);
  });
  // This must be read before `done` is added, as the list is never empty afterwards. That last
  // entry also gives screen() a valid step when nothing else is left.
  finished_ = steps_.empty();
  steps_.push_back(done);
}

OnboardingScreen OnboardingFlow::screen() const {
  const OnboardingStep step = steps_[index_];
  const Copy copy = copy_of(step);
  OnboardingScreen screen{.step = step,
                          .title = copy.title + (step == goal ? std::to_string(year_) : ""),
                          .subtitle = copy.subtitle,
                          .primary = copy.primary,
                          .count = std::uint32_t(std::ranges::count_if(steps_, is_counted)),
                          .can_go_back = previous().has_value(),
                          .finished = finished_};
  if (copy.secondary) screen.secondary = copy.secondary;
  // Counts the counted steps up to and including this one, so goal_set takes no number and the
  // step after it follows on from goal.
  if (is_counted(step))
    screen.position = std::uint32_t(std::ranges::count_if(std::span(steps_).first(index_ + 1), is_counted));
  return screen;
}

void OnboardingFlow::advance(StepOutcome outcome) {
  const OnboardingStep step = steps_[index_];
  // The cursor stays on `done`, so it cannot run past the end however often this is called.
  if (step == done) return skip_all();
  const bool skipped = outcome == StepOutcome::skipped;
  // A profile that existed beforehand still counts when this step is skipped, and then nothing is
  // dropped.
  if (step == profile && !skipped) has_profile_ = true;
  // All that is taken out comes later than this step.
  if (step == profile && !has_profile_) std::erase_if(steps_, needs_profile);
  // There is no goal to confirm. goal_set lies behind the cursor's step, so the increment below
  // lands on whatever follows it.
  if (step == goal && skipped) std::erase(steps_, goal_set);
  ++index_;
}

// Stays where it is when there is nothing to go back to.
void OnboardingFlow::back() { index_ = previous().value_or(index_); }

std::optional<std::size_t> OnboardingFlow::previous() const {
  // There is no way back from goal_set or `done`. From a later step the search passes over
  // goal_set and reaches goal.
  if (!is_counted(steps_[index_])) return {};
  for (std::size_t i = index_; i-- > 0;)
    if (is_counted(steps_[i])) return i;
  return {};
}

// --- A first handle

std::string handle_candidate(std::string_view name) {
  constexpr std::size_t longest = 30;
  std::string handle;
  for (const char c : name) {
    // Bytes are counted after conversion, so dropped characters do not use up the limit.
    if (handle.size() == longest) break;
    if (c >= 'A' && c <= 'Z')
      handle += char(c - 'A' + 'a');
    else if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))
      handle += c;
    else if (std::string_view(" -._").contains(c) && !handle.empty() && !handle.ends_with('_'))
      handle += '_';
  }
  // A separator at the end of the name, or one that falls on the thirtieth place, would leave an
  // underscore here.
  if (handle.ends_with('_')) handle.pop_back();
  return handle;
}

std::string suggest_handle(std::string_view display_name, std::string_view email) {
  constexpr std::size_t shortest = 3;
  const std::string named = handle_candidate(display_name), mailed = handle_candidate(email.substr(0, email.find('@')));
  // The name wins if it gives at least 3 characters, then the part of the email before the @. If
  // both are too short, "Jo" becomes "joreader".
  const std::string first = named.size() >= shortest ? named : mailed.size() >= shortest ? mailed : named + "reader";
  // The second try is for a handle that normalize_handle refuses. 24 characters and the 6 of
  // "_reads" keep it within 30.
  for (const std::string& handle : {first, first.substr(0, 24) + "_reads"})
    if (normalize_handle(handle)) return handle;
  return "new_reader";
}

}  // namespace model
