#pragma once
// What stands between the title of a step and its buttons.
#include "app/ui/onboarding/model.h"

namespace app {

// steps.cpp
struct ProfileStep {
  enum class Field : std::uint8_t { none, handle, name };
  OnboardingModel& model;
  State<Field> focus{Field::none};
  View body() const;
};
View PrivacyStep(OnboardingModel&);
View CalibreStep(OnboardingModel&);
View GoalStep(OnboardingModel&);
struct GoalSetBeat {  // in place of all else
  OnboardingModel& model;
  State<bool> shown{false};
  View body() const;
};
View Remark(std::string text);
View RoundButton(std::string symbol, double size, Action);

// search_steps.cpp
View BookPickStep(OnboardingModel&);
View FriendsStep(OnboardingModel&);

}  // namespace app
