/*
 * Walks an onboarding flow from its first screen to its end and compares the steps met with those
 * expected for a given reader. The flow holds the state: a test reads the current screen, calls
 * advance or back, and reads again to see the effect. A last test checks the handle suggested from
 * a name, with the email as the next source.
 */
#include "core/model/account/onboarding.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace model {
namespace {

using enum OnboardingStep;
using Steps = std::vector<OnboardingStep>;
constexpr auto phone = OnboardingPlatform::phone;

TEST(OnboardingFlow, ShowsTheStepsThatFitTheReader) {
  // The steps in skipped are answered with skipped, the others with done. Skipping goal drops
  // goal_set; skipping profile drops privacy too, unless the reader has a profile already. With
  // seen_version 2 and no calibre nothing is left, so the flow is finished before the first
  // advance.
  const struct {
    OnboardingContext context;
    Steps skipped, shown;
  } cases[] = {
      {{.can_ask_notifications = true, .calibre_found = true},
       {},
       {profile, passkey, privacy, calibre, goal, goal_set, done}},
      {{.has_passkey = true}, {}, {profile, privacy, goal, goal_set, done}},
      {{.has_passkey = true}, {goal}, {profile, privacy, goal, done}},
      {{.has_passkey = true}, {profile}, {profile, goal, goal_set, done}},
      {{.has_profile = true, .has_passkey = true}, {profile}, {profile, privacy, goal, goal_set, done}},
      {{.seen_version = 1, .calibre_found = true}, {}, {passkey, calibre, done}},
      {{.seen_version = 2, .calibre_found = true}, {}, {calibre, done}},
      {{.seen_version = 2}, {}, {}},
      {{.seen_version = 3, .calibre_found = true}, {}, {}},
      {{.platform = phone, .calibre_found = true},
       {},
       {profile, passkey, privacy, goal, goal_set, reading_now, loved, friends, done}},
      {{.platform = phone, .can_ask_notifications = true},
       {profile},
       {profile, passkey, goal, goal_set, notifications, done}},
  };
  for (const auto& one : cases) {
    Steps shown;
    for (OnboardingFlow flow(one.context); !flow.screen().finished;) {
      // The step is noted before advance, which moves the screen on, and shown.back() is then the
      // step being answered.
      shown.push_back(flow.screen().step);
      flow.advance(std::ranges::count(one.skipped, shown.back()) ? StepOutcome::skipped : StepOutcome::done);
    }
    EXPECT_EQ(shown, one.shown) << "case " << &one - cases;
  }
}

TEST(OnboardingFlow, TheConfirmationOfTheGoalIsNeitherCountedNorGoneBackTo) {
  OnboardingFlow flow({.platform = phone, .year = 2026, .has_passkey = true});
  EXPECT_FALSE(flow.screen().can_go_back);
  // Three answers lead from profile over privacy and goal to goal_set, where back changes nothing.
  for (int i = 0; i < 3; ++i) flow.advance(StepOutcome::done);
  flow.back();
  EXPECT_EQ(flow.screen().step, goal_set);
  EXPECT_FALSE(flow.screen().position || flow.screen().secondary);
  flow.advance(StepOutcome::done);
  // Profile, privacy and goal are 1 to 3, so reading_now is 4; loved and friends make 6, which
  // leaves done uncounted as well.
  EXPECT_EQ(flow.screen().position, 4u);
  EXPECT_EQ(flow.screen().count, 6u);
  flow.back();
  EXPECT_EQ(flow.screen().title, "Set a reading goal for 2026");
}

TEST(SuggestHandle, IsAlwaysOneThatMayBeClaimed) {
  // Separators shrink to one underscore and vanish at the ends. "Mo" is too short, so the part of
  // the email before the @ is used; "xi" is too short there too and gets a suffix. The long name
  // is cut without leaving an underscore behind its 29 letters.
  const std::string cases[][3] = {{"Café Reader-2", "", "caf_reader_2"},
                                  {" _Ada..King- ", "", "ada_king"},
                                  {"Mo", "night.owl@example.org", "night_owl"},
                                  {"Xi", "xi@example.org", "xireader"},
                                  {"夏目漱石", "soseki", "soseki"},
                                  {"Help", "", "help_reads"},
                                  {"Admin", "", "new_reader"},
                                  {std::string(29, 'a') + " long name", "", std::string(29, 'a')}};
  for (const auto& [name, email, handle] : cases) EXPECT_EQ(suggest_handle(name, email), handle);
}

}  // namespace
}  // namespace model
